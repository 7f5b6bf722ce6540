#pragma once

#include <cstdlib>
#include <cstring>
#include <string_view>

#include "tarvex/lib/log/panic.h"

// A copy of the bytes for a caller who releases it with free(), with `zeros` zero bytes behind.
inline char* NewText(std::string_view bytes, size_t zeros = 1) {
   char* copy = static_cast<char*>(malloc(bytes.size() + zeros));
   VERIFY(copy != nullptr);
   bytes.copy(copy, bytes.size());
   memset(copy + bytes.size(), 0, zeros);
   return copy;
}
