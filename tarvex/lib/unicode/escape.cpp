/*
 * Replaces flagged bytes by an escape text with two hexadecimal digits, and turns such escapes
 * back into bytes. Both directions collect their result in a string and hand it over as a new
 * buffer, with the length reported separately because decoded bytes may include zeros.
 */
#include "tarvex/lib/unicode/escape.h"

#include <cstdint>
#include <string>

#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/unicode/new_text.h"

namespace {

char* Deliver(const std::string& text, size_t* outLength) {
   if (outLength != nullptr) {
      *outLength = text.size();
   }
   return NewText(text);
}

}  // namespace

char* Escape_DoString(const char* escape, const bool (&flags)[256], const char* buffer,
                      size_t length, size_t* outLength) {
   std::string out;
   for (const char* next = buffer; next < buffer + length; next++) {
      // Where char is signed, 0xC3 would be a negative index without this cast.
      const auto byte = static_cast<uint8_t>(*next);
      if (flags[byte]) {
         out += escape;
         out += kUpperHexDigits[byte >> 4];
         out += kUpperHexDigits[byte & 15];
      } else {
         out += *next;
      }
   }
   return Deliver(out, outLength);
}

char* Escape_Undo(char escape, const char* buffer, size_t length, size_t* outLength) {
   std::string out;
   for (size_t at = 0; at < length; at++) {
      // Both digits must lie inside the buffer: in "|41" three bytes are left at the escape, which
      // is just enough.
      if (buffer[at] == escape && length - at > 2) {
         const int high = Ascii_HexValue(buffer[at + 1]);
         const int low = Ascii_HexValue(buffer[at + 2]);
         if (high >= 0 && low >= 0) {
            out += static_cast<char>(high << 4 | low);
            // The loop's own step adds the third byte. Decoded bytes are not read again, so
            // "|7c41" gives "|41" and not "A".
            at += 2;
            continue;
         }
      }
      out += buffer[at];
   }
   return Deliver(out, outLength);
}
