#pragma once

#include <cstdint>
#include <string>

#include "tarvex/api.h"

namespace Tarvex::Platform {

// A program or shared library in this process's memory.
struct Module {
   uintptr_t base = 0;
   std::string path;
};

// The module that holds an address. False for memory that belongs to none.
TARVEX_API bool FindModule(const void* address, Module& module);

}  // namespace Tarvex::Platform
