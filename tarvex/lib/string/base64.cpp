/*
 * Converts between bytes and Base64 text, either in a buffer of the caller or in a new block. The
 * allocating functions compute a size first and then run the plain ones, whose own bounds checks
 * still apply. Every failure leaves the reported length at 0.
 */
#include "tarvex/lib/string/base64.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

namespace {

constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

enum : int8_t { kBad = -1, kSpace = -2, kEnd = -3 };

// One lookup per byte tells digits (0 to 63) from the negative classes. Indexes go through uint8_t
// because char may be signed.
constexpr std::array<int8_t, 256> kValues = [] {
   std::array<int8_t, 256> values{};
   values.fill(kBad);
   for (int8_t i = 0; i < 64; ++i) {
      values[static_cast<uint8_t>(kAlphabet[i])] = i;
   }
   for (char c : {'\t', '\n', '\v', '\f', '\r', ' '}) {
      values[static_cast<uint8_t>(c)] = kSpace;
   }
   values[0] = values['='] = kEnd;
   return values;
}();

void Store(size_t* place, size_t value) {
   if (place != nullptr) {
      *place = value;
   }
}

}  // namespace

size_t Base64_EncodedLength(const void*, size_t size) {
   return (size + 2) / 3 * 4 + 1;
}

bool Base64_Encode(const void* data, size_t size, char* text, size_t textSize, size_t* length) {
   Store(length, 0);
   // The first test keeps size + 2 from wrapping, the second textSize - 1. Counting groups avoids
   // a product that could overflow: 4 bytes need 2 groups, which fit in 9 characters (8 / 4 = 2)
   // but not in 8 (7 / 4 = 1).
   if (size >= SIZE_MAX - 1 || textSize == 0 || (size + 2) / 3 > (textSize - 1) / 4) {
      return false;
   }
   auto* in = static_cast<const uint8_t*>(data);
   char* out = text;
   for (; size >= 3; size -= 3, in += 3) {
      const uint32_t group = in[0] << 16 | in[1] << 8 | in[2];
      *out++ = kAlphabet[group >> 18];
      *out++ = kAlphabet[group >> 12 & 63];
      *out++ = kAlphabet[group >> 6 & 63];
      *out++ = kAlphabet[group & 63];
   }
   if (size > 0) {
      // Missing bytes count as zero bits: the single byte "M" becomes "TQ==".
      const uint32_t group = in[0] << 16 | (size > 1 ? in[1] << 8 : 0);
      *out++ = kAlphabet[group >> 18];
      *out++ = kAlphabet[group >> 12 & 63];
      *out++ = size > 1 ? kAlphabet[group >> 6 & 63] : '=';
      *out++ = '=';
   }
   *out = '\0';
   Store(length, out - text);
   return true;
}

size_t Base64_DecodedLength(const char* text, size_t length) {
   size_t size = length / 4 * 3;
   // A size of 3 or more means at least four characters, so both reads stay inside the text.
   if (size >= 3) {
      size -= (text[length - 1] == '=') + (text[length - 2] == '=');
   }
   return size;
}

bool Base64_Decode(const char* text, void* data, size_t size, size_t* length) {
   Store(length, 0);
   auto* out = static_cast<uint8_t*>(data);
   size_t written = 0;
   uint32_t bits = 0;
   int bitCount = 0;
   for (;; ++text) {
      const int8_t value = kValues[static_cast<uint8_t>(*text)];
      if (value == kSpace) {
         continue;
      }
      if (value == kEnd) {
         Store(length, written);
         return true;
      }
      // A full buffer fails only when another digit follows; white space and the end are accepted
      // before this.
      if (value == kBad || written == size) {
         return false;
      }
      bits = bits << 6 | static_cast<uint32_t>(value);
      bitCount += 6;
      // For "TQ==", 19 and 16 make 1232 with 12 bits; shifting by 4 gives 77, "M". The 4 bits left
      // over are dropped unchecked.
      if (bitCount >= 8) {
         bitCount -= 8;
         out[written++] = static_cast<uint8_t>(bits >> bitCount);
      }
   }
}

bool Base64_EncodeAlloc(const void* data, size_t size, char** text) {
   const size_t textSize = Base64_EncodedLength(data, size);
   *text = static_cast<char*>(malloc(textSize));
   if (*text == nullptr || !Base64_Encode(data, size, *text, textSize, nullptr)) {
      free(*text);
      *text = nullptr;
      return false;
   }
   return true;
}

bool Base64_DecodeAlloc(const char* text, uint8_t** data, size_t* length) {
   // The block gets at least one byte, as malloc(0) may return null and look like a failure.
   const size_t size = Base64_DecodedLength(text, strlen(text));
   Store(length, 0);
   *data = static_cast<uint8_t*>(malloc(std::max<size_t>(size, 1)));
   if (*data == nullptr || !Base64_Decode(text, *data, size, length)) {
      free(*data);
      *data = nullptr;
      return false;
   }
   return true;
}
