#include "tarvex/lib/unicode/escape.h"

#include <cstdint>
#include <string>

#include "tarvex/lib/unicode/new_text.h"

namespace {

int HexDigit(char digit) {
   if (digit >= '0' && digit <= '9') {
      return digit - '0';
   }
   const char lower = digit | 0x20;
   return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

char* Deliver(const std::string& text, size_t* outLength) {
   if (outLength != nullptr) {
      *outLength = text.size();
   }
   return NewText(text);
}

}  // namespace

char* Escape_DoString(const char* escape, const bool (&flags)[256], const char* buffer,
                      size_t length, size_t* outLength) {
   constexpr char kDigits[] = "0123456789ABCDEF";
   std::string out;
   for (const char* next = buffer; next < buffer + length; next++) {
      const auto byte = static_cast<uint8_t>(*next);
      if (flags[byte]) {
         out += escape;
         out += kDigits[byte >> 4];
         out += kDigits[byte & 15];
      } else {
         out += *next;
      }
   }
   return Deliver(out, outLength);
}

char* Escape_Undo(char escape, const char* buffer, size_t length, size_t* outLength) {
   std::string out;
   for (size_t at = 0; at < length; at++) {
      if (buffer[at] == escape && length - at > 2) {
         const int high = HexDigit(buffer[at + 1]);
         const int low = HexDigit(buffer[at + 2]);
         if (high >= 0 && low >= 0) {
            out += static_cast<char>(high << 4 | low);
            at += 2;
            continue;
         }
      }
      out += buffer[at];
   }
   return Deliver(out, outLength);
}
