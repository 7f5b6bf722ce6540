#include "tarvex/lib/memory/str_util.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "tarvex/lib/memory/alloc.h"

char* StrUtil_NextToken(uint32_t* index, const char* text, const char* delimiters) {
   const char* start = text + *index;
   start += strspn(start, delimiters);
   if (*start == '\0') {
      return nullptr;
   }
   size_t length = strcspn(start, delimiters);
   *index = static_cast<uint32_t>(start + length - text);
   return Util_StrndupOrPanic(start, length);
}

bool StrUtil_GetNextUintToken(uint32_t* value, const char** cursor) {
   char* end;
   errno = 0;
   unsigned long long number = strtoull(*cursor, &end, 10);
   // A minus sign wraps the number around, in 32 bits as far as the 32-bit conversion allowed.
   bool negative = memchr(*cursor, '-', end - *cursor) != nullptr;
   uint64_t magnitude = negative ? 0 - number : number;
   if (end == *cursor || errno == ERANGE || magnitude > UINT32_MAX) {
      return false;
   }
   *value = static_cast<uint32_t>(number);
   *cursor = end;
   return true;
}

bool StrUtil_StartsWith(const char* text, const char* prefix) {
   return strncmp(text, prefix, strlen(prefix)) == 0;
}

// A UTF-8 suffix starts with the first byte of a character, so equal bytes are equal characters.
bool StrUtil_EndsWith(const char* text, const char* suffix) {
   return std::string_view(text).ends_with(suffix);
}
