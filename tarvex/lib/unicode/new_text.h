#pragma once

#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

#include "tarvex/lib/report/panic.h"

// A copy of the bytes for a caller who releases it with free(), with `zeros` zero bytes behind.
inline char* NewText(std::string_view bytes, size_t zeros = 1) {
   char* copy = static_cast<char*>(malloc(bytes.size() + zeros));
   VERIFY(copy != nullptr);
   bytes.copy(copy, bytes.size());
   memset(copy + bytes.size(), 0, zeros);
   return copy;
}

// The other way round: takes over such a text. Empty for null.
inline std::string TakeText(char* text) {
   const std::unique_ptr<char, decltype(&std::free)> owner(text, &std::free);
   return text ? text : "";
}
