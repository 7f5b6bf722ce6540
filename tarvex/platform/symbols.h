#pragma once

#include <cstdint>
#include <string>

#include "tarvex/api.h"

// The names behind code addresses. Any thread may ask, also inside a panic: nothing here blocks.
namespace Tarvex::Platform {

struct Symbol {
   std::string function;
   std::string file;
   int32_t line = 0;  // 0: not known
};

// Reads the debug information of the program and of the libraries loaded so far, once. The first
// search does it otherwise. False when the program has none.
TARVEX_API bool LoadSymbols();

// The function that a frame was in, and the line of its call. False when not even the function is
// known.
TARVEX_API bool FindSymbol(const void* returnAddress, Symbol& symbol);

}  // namespace Tarvex::Platform
