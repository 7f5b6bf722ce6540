/*
 * Keeps the text of heads in order: finds control bytes, refuses text that would end a line, and
 * quotes and searches field values. FindControl passes over eight bytes at a time and leaves the
 * exact place to a search byte by byte.
 */
#include "tarvex/http/message/header_text.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "tarvex/core/exception.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

constexpr bool IsControl(char c) {
   return static_cast<unsigned char>(c) < 32 || c == 127;
}

// Whether one of the eight bytes may be a control byte; never misses one.
bool MayHoldControl(uint64_t word) {
   constexpr uint64_t kOnes = 0x0101010101010101;
   constexpr uint64_t kHighBits = 0x80 * kOnes;
   // A byte below 32 borrows and gets its high bit, as 9 - 32 gives 0xE9. The "& ~word" drops
   // bytes from 128 up, so 0xC3 is no control.
   const uint64_t belowBlank = (word - 32 * kOnes) & ~word;
   // The exclusive or turns 127 into 0, and the next line tests for a zero byte.
   const uint64_t deletes = word ^ (127 * kOnes);
   return ((belowBlank | ((deletes - kOnes) & ~deletes)) & kHighBits) != 0;
}

std::string_view TrimBlanks(std::string_view text) {
   const size_t first = text.find_first_not_of(" \t");
   return first == std::string_view::npos
                ? std::string_view()
                : text.substr(first, text.find_last_not_of(" \t") + 1 - first);
}

}  // namespace

const char* FindControl(const char* begin, const char* end) {
   for (; end - begin >= 8; begin += 8) {
      uint64_t word;
      memcpy(&word, begin, sizeof word);
      if (MayHoldControl(word)) {
         break;
      }
   }
   // Finds the byte within the word that stopped the loop, or searches the last seven or fewer.
   return std::find_if(begin, end, IsControl);
}

void CheckHeaderText(std::string_view text) {
   // The length is given because the literal holds a NUL, at which the view would otherwise end.
   if (text.find_first_of(std::string_view("\r\n\0", 3)) != std::string_view::npos) {
      throw InvalidArgumentException("Line end or NUL in the text of a header");
   }
}

std::string QuoteHeaderText(std::string_view text) {
   std::string quoted = "\"";
   for (const char c : text) {
      quoted.append(c == '"' || c == '\\' ? "\\" : "").append(1, c);
   }
   return quoted += '"';
}

bool ListHasWord(std::string_view list, std::string_view word) {
   while (true) {
      const size_t comma = list.find(',');
      if (Ascii_EqualIgnoringCase(TrimBlanks(list.substr(0, comma)), word)) {
         return true;
      }
      if (comma == std::string_view::npos) {
         return false;
      }
      list.remove_prefix(comma + 1);
   }
}

}  // namespace Tarvex::Http
