#include "tarvex/lib/unicode/utf_codec.h"

#include <array>
#include <cstdint>
#include <cstring>

#include "tarvex/lib/unicode/codeset.h"
#include "tarvex/lib/unicode/new_text.h"

namespace Tarvex {
namespace {

// The byte classes and states of Bjoern Hoehrmann's UTF-8 decoder. State 0 accepts, 1 rejects.
constexpr std::array<uint8_t, 256> kByteClass = [] {
   std::array<uint8_t, 256> classes{};
   const auto fill = [&classes](int first, int last, uint8_t value) {
      for (int byte = first; byte <= last; byte++) {
         classes[byte] = value;
      }
   };
   fill(0x80, 0x8F, 1);
   fill(0x90, 0x9F, 9);
   fill(0xA0, 0xBF, 7);
   fill(0xC0, 0xC1, 8);
   fill(0xC2, 0xDF, 2);
   fill(0xE0, 0xE0, 10);
   fill(0xE1, 0xEF, 3);
   fill(0xED, 0xED, 4);
   fill(0xF0, 0xF0, 11);
   fill(0xF1, 0xF3, 6);
   fill(0xF4, 0xF4, 5);
   fill(0xF5, 0xFF, 8);
   return classes;
}();

constexpr uint8_t kNextState[9][16] = {
      {0, 1, 2, 3, 5, 8, 7, 1, 1, 1, 4, 6, 1, 1, 1, 1},
      {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1},
      {1, 0, 1, 1, 1, 1, 1, 0, 1, 0, 1, 1, 1, 1, 1, 1},
      {1, 2, 1, 1, 1, 1, 1, 2, 1, 2, 1, 1, 1, 1, 1, 1},
      {1, 1, 1, 1, 1, 1, 1, 2, 1, 1, 1, 1, 1, 1, 1, 1},
      {1, 2, 1, 1, 1, 1, 1, 1, 1, 2, 1, 1, 1, 1, 1, 1},
      {1, 1, 1, 1, 1, 1, 1, 3, 1, 3, 1, 1, 1, 1, 1, 1},
      {1, 3, 1, 1, 1, 1, 1, 3, 1, 3, 1, 1, 1, 1, 1, 1},
      {1, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1},
};

bool IsHighSurrogate(char32_t unit) {
   return unit >= 0xD800 && unit <= 0xDBFF;
}
bool IsLowSurrogate(char32_t unit) {
   return unit >= 0xDC00 && unit <= 0xDFFF;
}

}  // namespace

void AppendUtf8(char32_t codePoint, std::string& out) {
   if (codePoint < 0x80) {
      out += static_cast<char>(codePoint);
      return;
   }
   if (codePoint < 0x800) {
      out += static_cast<char>(0xC0 | (codePoint >> 6));
   } else {
      if (codePoint < 0x10000) {
         out += static_cast<char>(0xE0 | (codePoint >> 12));
      } else {
         out += static_cast<char>(0xF0 | (codePoint >> 18));
         out += static_cast<char>(0x80 | ((codePoint >> 12) & 0x3F));
      }
      out += static_cast<char>(0x80 | ((codePoint >> 6) & 0x3F));
   }
   out += static_cast<char>(0x80 | (codePoint & 0x3F));
}

bool DecodeUtf8(std::string_view in, std::u16string& out) {
   out.reserve(out.size() + in.size());
   const char* const end = in.data() + in.size();
   for (const char* next = in.data(); next < end;) {
      char32_t codePoint = 0;
      const uint32_t length = CodeSet_GetUtf8(next, end, &codePoint);
      if (length == 0 || IsHighSurrogate(codePoint) || IsLowSurrogate(codePoint) ||
          codePoint >= 0x110000) {
         return false;
      }
      next += length;
      if (codePoint < 0x10000) {
         out += static_cast<char16_t>(codePoint);
      } else {
         out += static_cast<char16_t>(0xD800 + ((codePoint - 0x10000) >> 10));
         out += static_cast<char16_t>(0xDC00 + (codePoint & 0x3FF));
      }
   }
   return true;
}

bool EncodeUtf8(std::u16string_view in, std::string& out) {
   out.reserve(out.size() + in.size());
   for (size_t at = 0; at < in.size(); at++) {
      char32_t codePoint = in[at];
      if (IsHighSurrogate(codePoint) && at + 1 < in.size() && IsLowSurrogate(in[at + 1])) {
         at++;
         codePoint = 0x10000 + ((codePoint - 0xD800) << 10) + (in[at] - 0xDC00);
      } else if (IsHighSurrogate(codePoint) || IsLowSurrogate(codePoint)) {
         return false;
      }
      AppendUtf8(codePoint, out);
   }
   return true;
}

}  // namespace Tarvex

using namespace Tarvex;

uint32_t CodeSet_GetUtf8(const char* position, const char* end, char32_t* codePoint) {
   const auto* bytes = reinterpret_cast<const uint8_t*>(position);
   if (position >= end) {
      return 0;
   }
   const uint8_t lead = bytes[0];
   uint32_t length = 1;
   char32_t value = lead;
   if (lead >= 0x80) {
      if (lead < 0xC2 || lead > 0xF4) {
         return 0;
      }
      length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
      if (static_cast<size_t>(end - position) < length) {
         return 0;
      }
      value = lead & (0x7F >> length);
      for (uint32_t i = 1; i < length; i++) {
         if ((bytes[i] & 0xC0) != 0x80) {
            return 0;
         }
         value = (value << 6) | (bytes[i] & 0x3F);
      }
      if ((length == 3 && value < 0x800) || (length == 4 && value < 0x10000)) {
         return 0;
      }
   }
   if (codePoint != nullptr) {
      *codePoint = value;
   }
   return length;
}

bool CodeSet_IsValidUTF8(const char* buffer, size_t length) {
   uint8_t state = 0;
   for (size_t at = 0; at < length;) {
      // Most text is ASCII: step over it eight bytes at a time.
      uint64_t eight = 0;
      if (state == 0 && length - at >= sizeof eight) {
         memcpy(&eight, buffer + at, sizeof eight);
         if ((eight & 0x8080808080808080) == 0) {
            at += sizeof eight;
            continue;
         }
      }
      state = kNextState[state][kByteClass[static_cast<uint8_t>(buffer[at++])]];
      if (state == 1) {
         return false;
      }
   }
   return state == 0;
}

bool CodeSet_IsStringValidUTF8(const char* text) {
   return CodeSet_IsValidUTF8(text, strlen(text));
}

int32_t CodeSet_LengthInCodePoints(const char* text) {
   const char* const end = text + strlen(text);
   int32_t count = 0;
   while (text < end) {
      const uint32_t length = CodeSet_GetUtf8(text, end, nullptr);
      if (length == 0) {
         return -1;
      }
      text += length;
      count++;
   }
   return count;
}

bool CodeSet_UTF8ToUTF32(const char* text, char32_t** out) {
   *out = nullptr;
   if (text == nullptr) {
      return true;
   }
   const char* const end = text + strlen(text);
   std::u32string codePoints;
   codePoints.reserve(end - text);
   while (text < end) {
      char32_t codePoint = 0;
      const uint32_t length = CodeSet_GetUtf8(text, end, &codePoint);
      if (length == 0) {
         return false;
      }
      text += length;
      codePoints += codePoint;
   }
   const std::string_view bytes(reinterpret_cast<const char*>(codePoints.data()),
                                codePoints.size() * sizeof(char32_t));
   *out = reinterpret_cast<char32_t*>(NewText(bytes, sizeof(char32_t)));
   return true;
}

bool CodeSet_UTF32ToUTF8(const char32_t* codePoints, char** out) {
   *out = nullptr;
   if (codePoints == nullptr) {
      return true;
   }
   std::string text;
   for (; *codePoints != 0; codePoints++) {
      if (*codePoints >= 0x110000) {
         return false;
      }
      AppendUtf8(*codePoints, text);
   }
   *out = NewText(text);
   return true;
}
