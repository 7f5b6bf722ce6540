#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Tarvex::Platform {

// A program or shared library in this process's memory.
struct Module {
   uintptr_t base = 0;
   std::string_view path;  // valid as long as the module is loaded
};

// The module that holds an address. False for memory that belongs to none. Takes no lock and no
// memory.
bool FindModule(const void* address, Module& module);

// Loads a shared library, or gives the running program for an empty path. It stays loaded. On
// failure null, with what the system says about it.
void* LoadModule(const std::string& path, std::string& failure);
// A library that is in the process already, by the name that it gives itself ("libz.so.1"); null
// when it is not.
void* FindLoadedModule(const std::string& name);
// Gives back what one LoadModule took, for a library that nothing was called in yet.
void UnloadModule(void* module);
// The address of an exported name; null when there is none.
void* FindSymbol(void* module, const std::string& name);

}  // namespace Tarvex::Platform
