#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// The names behind code addresses. Any thread may ask, also inside a panic, where nothing here
// blocks. Otherwise they wait while one thread reads the debug information for all.
namespace Tarvex::Platform {

// What the debug information says, in its own words. It is never unloaded.
struct RawSymbol {
   const char* function = nullptr;  // as the linker knows it; null: not known
   const char* file = nullptr;
   int32_t line = 0;  // 0: not known
};

struct Symbol {
   std::string function;
   std::string file;
   int32_t line = 0;  // 0: not known
};

// Makes the names of the module known that holds the address, if it was loaded after the others
// were read. FindSymbol does it; a panic may. Takes the loader's lock then. Each time, all debug
// information is read anew and kept, so a process does it three times at most, and a panic once
// more: functions of modules that come later have no names.
void NoticeModule(const void* address);

// Reads the debug information of the program and of the libraries loaded so far, once. The first
// search does it otherwise. False when the program has none.
bool LoadSymbols();

// The function that a frame was in, and the line of its call. False when not even the function is
// known.
bool FindSymbol(const void* returnAddress, Symbol& symbol);

// The same without the heap, which may be what has failed, and without the lock.
bool FindRawSymbol(const void* returnAddress, RawSymbol& symbol);

// Writes a function's name as a reader knows it, without its parameters and without the heap. Names
// with templates in them stay as they are.
void WriteReadableName(const char* linkerName, char* buffer, size_t size);

}  // namespace Tarvex::Platform
