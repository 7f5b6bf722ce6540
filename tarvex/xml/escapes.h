/*
 * Replaces single characters of a text by escape strings: a 64-bit mask says which bytes have one,
 * so text without them goes out in one piece.
 */
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "tarvex/xml/output.h"

namespace Tarvex::Xml {

// What characters are replaced by, in one kind of text. All that can be are among the first 64.
class Escapes {
public:
   // The byte must be below 64, and the text at most 7 characters, the room it has.
   constexpr void Set(uint8_t byte, std::string_view text) {
      _bytes |= uint64_t{1} << byte;
      _lengths[byte] = static_cast<uint8_t>(text.size());
      for (size_t i = 0; i < text.size(); ++i) {
         _texts[byte][i] = text[i];
      }
   }

   void Put(Output& output, std::string_view text) const {
      size_t begin = 0;
      for (size_t i = 0; i < text.size(); ++i) {
         const auto byte = static_cast<uint8_t>(text[i]);
         // The test against 64 comes first, as a wider shift is undefined.
         if (byte < 64 && (_bytes >> byte & 1) != 0) [[unlikely]] {
            output.Put(text.substr(begin, i - begin));
            output.Put(std::string_view(_texts[byte].data(), _lengths[byte]));
            begin = i + 1;
         }
      }
      output.Put(text.substr(begin));
   }

private:
   uint64_t _bytes = 0;
   std::array<std::array<char, 7>, 64> _texts{};
   std::array<uint8_t, 64> _lengths{};
};

}  // namespace Tarvex::Xml
