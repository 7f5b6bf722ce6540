#include "tarvex/core/utf.h"

#include <array>
#include <cstdint>
#include <string_view>

#include "tarvex/lib/unicode/codeset.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/lib/unicode/unicode.h"
#include "tarvex/lib/unicode/utf_codec.h"

namespace Tarvex::System {
namespace {

constexpr std::string_view kAlphabet =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+,";
constexpr std::string_view kDirect =
      " '(),-./0123456789:?ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz";

constexpr uint8_t kNotInAlphabet = 64;

struct ByteTables {
   std::array<bool, 256> _direct{};
   std::array<uint8_t, 256> _value{};

   constexpr ByteTables() {
      _value.fill(kNotInAlphabet);
      for (const char c : kDirect) {
         _direct[static_cast<uint8_t>(c)] = true;
      }
      for (size_t i = 0; i < kAlphabet.size(); i++) {
         _value[static_cast<uint8_t>(kAlphabet[i])] = static_cast<uint8_t>(i);
      }
   }
};

constexpr ByteTables kTables;

// The bits of a run that do not fill a whole unit yet.
struct Bits {
   uint32_t _value = 0;
   int _count = 0;

   void Add(uint32_t value, int count) {
      _value = (_value << count) | value;
      _count += count;
   }
   uint32_t Take(int count) {
      _count -= count;
      const uint32_t taken = _value >> _count;
      _value &= (1U << _count) - 1;
      return taken;
   }
};

}  // namespace

std::u16string UTF8ToUTF16(const std::string& text) {
   std::u16string out;
   out.reserve(text.size());
   for (size_t at = 0; at < text.size();) {
      const auto lead = static_cast<uint8_t>(text[at++]);
      if (lead < 0x80) {
         out += static_cast<char16_t>(lead);
         continue;
      }
      const int further = lead < 0xC0 || lead > 0xF7 ? 0 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
      char32_t codePoint = lead & (0x3F >> further);
      bool valid = further > 0;
      for (int i = 0; i < further && valid; i++) {
         valid = at < text.size() && (text[at] & 0xC0) == 0x80;
         codePoint = valid ? (codePoint << 6) | (text[at] & 0x3F) : 0;
         at += at < text.size() ? 1 : 0;
      }
      constexpr char32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};
      if (!valid || codePoint < kSmallest[further] || codePoint > 0x10FFFF) {
         out += u'?';
      } else if (codePoint < 0x10000) {
         out += static_cast<char16_t>(codePoint);
      } else {
         out += static_cast<char16_t>(0xD7C0 + (codePoint >> 10));
         out += static_cast<char16_t>(0xDC00 + (codePoint & 0x3FF));
      }
   }
   return out;
}

std::u16string ToUCS2(const std::string& text) {
   return UTF8ToUTF16(text);
}

std::string UTF16ToUTF8(const std::u16string& text) {
   std::string out;
   out.reserve(text.size());
   for (size_t at = 0; at < text.size(); at++) {
      const char32_t unit = text[at];
      if (unit < 0xD800 || unit > 0xDFFF) {
         AppendUtf8(unit, out);
         continue;
      }
      const char32_t next = ++at < text.size() ? text[at] : 0;
      if (unit > 0xDBFF || next < 0xDC00 || next > 0xDFFF) {
         out += '?';
      } else {
         AppendUtf8(0x10000 + ((unit - 0xD800) << 10) + (next - 0xDC00), out);
      }
   }
   return out;
}

std::string ToUTF8(const std::u16string& text) {
   return UTF16ToUTF8(text);
}

bool IsValidUTF8(const std::string& text) {
   return CodeSet_IsValidUTF8(text.data(), text.size());
}

bool ScrubUTF8(std::string& text) {
   if (Unicode_IsBufferValid(text.c_str(), -1, kEncodingUtf8)) {
      return false;
   }
   text = TakeText(Unicode_EscapeBuffer(text.c_str(), -1, kEncodingUtf8));
   return true;
}

std::string UTF8ToUTF7NS(const std::string& text) {
   std::string out;
   out.reserve(text.size());
   Bits bits;
   bool inRun = false;
   const auto finishRun = [&] {
      if (bits._count > 0) {
         bits.Add(0, 6 - bits._count);
         out += kAlphabet[bits.Take(6)];
      }
   };
   for (const char byte : text) {
      if (kTables._direct[static_cast<uint8_t>(byte)]) {
         if (inRun) {
            finishRun();
            out += '-';
            inRun = false;
         }
         out += byte;
         continue;
      }
      if (!inRun) {
         out += '+';
         inRun = true;
      }
      bits.Add(static_cast<uint8_t>(byte), 8);
      while (bits._count >= 6) {
         out += kAlphabet[bits.Take(6)];
      }
   }
   finishRun();
   return out;
}

std::string UTF7NSToUTF8(const std::string& text) {
   std::string out;
   out.reserve(text.size());
   Bits bits;
   bool inRun = false;
   for (size_t at = 0; at < text.size(); at++) {
      const char byte = text[at];
      const uint8_t value = kTables._value[static_cast<uint8_t>(byte)];
      if (!inRun) {
         if (byte != '+') {
            if ((byte & 0x80) == 0) {
               out += byte;
            }
         } else if (at + 1 < text.size() && text[at + 1] == '-') {
            out += '+';
            at++;
         } else {
            inRun = true;
            bits = {};
         }
      } else if (value != kNotInAlphabet) {
         bits.Add(value, 6);
         if (bits._count >= 8) {
            out += static_cast<char>(bits.Take(8));
         }
      } else {
         inRun = false;
         if (byte != '-') {
            out += byte;
         }
      }
   }
   return out;
}

}  // namespace Tarvex::System
