#pragma once

#include <cstdint>

#include "tarvex/api.h"

// The name of a function of the service model that is looked up at run time, by its number from 0
// to 50; null for any other.
TARVEX_API const char* Win32Dyn_LookupEntry(int32_t id);
