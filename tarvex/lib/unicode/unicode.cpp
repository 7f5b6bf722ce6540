/*
 * Converts buffers in a given encoding to UTF-8 and back, and checks, measures and escapes them.
 * The functions first replace kEncodingDefault, then turn a pointer and a length into a view of
 * bytes, and then pick a converter by encoding. kEncodingUnknown means a locale whose character
 * set has no value here, so it goes to the platform's own conversion and must not reach
 * Unicode_EncodingEnumToName, which panics for it. Null reports a failed conversion, except in
 * Unicode_AllocWithLength, which falls back to escaped text.
 */
#include "tarvex/lib/unicode/unicode.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/unicode/codeset.h"
#include "tarvex/lib/unicode/escape.h"
#include "tarvex/lib/unicode/new_text.h"

namespace {

// The view borrows the buffer. The encoding matters only for a negative length, where it decides
// how wide the terminator is.
std::string_view BytesOf(const void* buffer, int64_t length, int32_t encoding) {
   return {static_cast<const char*>(buffer),
           length < 0 ? Unicode_LengthInBytes(buffer, encoding) : static_cast<size_t>(length)};
}

// Relies on the order of the enumeration: 1 to 3 are the UTF-16 forms and 4 to 6 the UTF-32 forms.
// Anything else, kEncodingUnknown included, counts in single bytes.
size_t CodeUnitSize(int32_t encoding) {
   if (encoding >= kEncodingUtf16le && encoding <= kEncodingUtf16) {
      return 2;
   }
   return encoding >= kEncodingUtf32le && encoding <= kEncodingUtf32 ? 4 : 1;
}

}  // namespace

bool UnicodeCheckAscii(const char* bytes, size_t length) {
   return std::all_of(bytes, bytes + length, [](char c) { return (c & 0x80) == 0; });
}

size_t Unicode_LengthInBytes(const void* buffer, int32_t encoding) {
   constexpr char kZeros[4] = {};
   const size_t unit = CodeUnitSize(Unicode_ResolveEncoding(encoding));
   const char* const start = static_cast<const char*>(buffer);
   const char* end = start;
   if (unit == 1) {
      return strlen(start);
   }
   // Steps by whole units, since a single zero byte is no end: u"h" is 68 00 00 00 in
   // little-endian order, and the result is 2, not 1.
   while (memcmp(end, kZeros, unit) != 0) {
      end += unit;
   }
   return end - start;
}

char* UnicodeAllocInternal(const void* buffer, int64_t length, int32_t encoding, bool strict) {
   if (buffer == nullptr) {
      return nullptr;
   }
   encoding = Unicode_ResolveEncoding(encoding);
   const std::string_view bytes = BytesOf(buffer, length, encoding);
   // Stays null unless a converter fills it in, and that null tells the caller of the failure.
   char* text = nullptr;
   if (encoding == kEncodingUnknown) {
      // The locale's character set has no encoding value, but the platform may still convert it.
      CodeSet_CurrentToUtf8(bytes.data(), bytes.size(), &text);
   } else if (strict && encoding == kEncodingUtf16le) {
      CodeSet_Utf16leToUtf8(bytes.data(), bytes.size(), &text);
   } else {
      CodeSet_GenericToGeneric(Unicode_EncodingEnumToName(encoding), bytes.data(), bytes.size(),
                               "UTF-8", strict ? kCodeSetStrict : kCodeSetSubstitute, &text);
   }
   return text;
}

char* Unicode_AllocWithLength(const void* buffer, int64_t length, int32_t encoding) {
   if (buffer == nullptr) {
      return nullptr;
   }
   char* text = UnicodeAllocInternal(buffer, length, encoding, false);
   if (text == nullptr) {
      // UnicodeAllocInternal resolved only its own copy of the encoding, and the choice of name
      // for the log below needs the resolved value.
      encoding = Unicode_ResolveEncoding(encoding);
      text = Unicode_EscapeBuffer(buffer, length, encoding);
      Log("%s: Couldn't convert invalid buffer [%s] from %s to Unicode.\n",
          "Unicode_AllocWithLength", text,
          encoding == kEncodingUnknown ? CodeSet_GetCurrentCodeSet()
                                       : Unicode_EncodingEnumToName(encoding));
   }
   return text;
}

char* UnicodeGetAllocBytesInternal(const char* text, int32_t encoding, int64_t length,
                                   size_t* outLength) {
   if (text == nullptr) {
      return nullptr;
   }
   encoding = Unicode_ResolveEncoding(encoding);
   // The length belongs to the UTF-8 input; `encoding` describes only the output.
   const std::string_view bytes = BytesOf(text, length, kEncodingUtf8);
   char* out = nullptr;
   switch (encoding) {
      case kEncodingUnknown:
         CodeSet_Utf8ToCurrent(bytes.data(), bytes.size(), &out, outLength);
         return out;
      case kEncodingAscii:
         // ASCII text has the same bytes in UTF-8, so after this check the plain copy below serves
         // both.
         if (!UnicodeCheckAscii(bytes.data(), bytes.size())) {
            return nullptr;
         }
         [[fallthrough]];
      case kEncodingUtf8:
         if (outLength != nullptr) {
            *outLength = bytes.size();
         }
         return NewText(bytes);
      case kEncodingUtf16le:
         if (!CodeSet_Utf8ToUtf16le(bytes.data(), bytes.size(), &out, outLength)) {
            NOT_IMPLEMENTED();
         }
         return out;
      default:
         CodeSet_GenericToGeneric("UTF-8", bytes.data(), bytes.size(),
                                  Unicode_EncodingEnumToName(encoding), kCodeSetStrict, &out,
                                  outLength);
         return out;
   }
}

char* Unicode_GetAllocBytes(const char* text, int32_t encoding) {
   return UnicodeGetAllocBytesInternal(text, encoding, -1, nullptr);
}

bool Unicode_CopyBytes(void* destination, const char* text, size_t size, size_t* outLength,
                       int32_t encoding) {
   encoding = Unicode_ResolveEncoding(encoding);
   char* const out = static_cast<char*>(destination);
   const size_t unit = encoding == kEncodingUtf16le ? 2 : 1;
   // Must start at 0, because a conversion that fails early returns without setting it.
   size_t length = 0;
   char* bytes = UnicodeGetAllocBytesInternal(text, encoding, -1, &length);
   size_t copied = 0;
   if (bytes != nullptr && size >= unit) {
      // Keeps room for the terminator and rounds down to whole units: 5 bytes of UTF-16 leave (5 -
      // 2) / 2 * 2 = 2 bytes for text.
      copied = std::min(length, (size - unit) / unit * unit);
      if (copied < length && encoding == kEncodingUtf8) {
         // Backs up while the first byte left out is a continuation byte. For "a\xC3\xA9" and a
         // size of 3, 2 bytes would fit, but byte 2 is 0xA9, so only "a" is copied.
         while (copied > 0 && (bytes[copied] & 0xC0) == 0x80) {
            copied--;
         }
      } else if (copied < length && encoding == kEncodingUtf16le && copied > 0 &&
                 (bytes[copied - 1] & 0xFC) == 0xD8) {
         copied -= unit;
      }
      memcpy(out, bytes, copied);
   }
   // Runs after a failed conversion too, so the destination then holds an empty string. With less
   // than one unit of room nothing is written.
   if (size >= unit) {
      memset(out + copied, 0, unit);
   }
   if (outLength != nullptr) {
      *outLength = copied;
   }
   // The size counts even for an empty text, which is incomplete when its terminator has no room.
   const bool complete = bytes != nullptr && copied == length && size >= unit;
   free(bytes);
   return complete;
}

bool Unicode_IsBufferValid(const void* buffer, int64_t length, int32_t encoding) {
   if (buffer == nullptr) {
      return true;
   }
   encoding = Unicode_ResolveEncoding(encoding);
   const std::string_view bytes = BytesOf(buffer, length, encoding);
   switch (encoding) {
      case kEncodingUtf8:
         return CodeSet_IsValidUTF8(bytes.data(), bytes.size());
      case kEncodingAscii:
         return UnicodeCheckAscii(bytes.data(), bytes.size());
      // Without an encoding value there is no name to validate by.
      case kEncodingUnknown:
         return false;
      default:
         return CodeSet_Validate(bytes.data(), bytes.size(), Unicode_EncodingEnumToName(encoding));
   }
}

char* Unicode_EscapeBuffer(const void* buffer, int64_t length, int32_t encoding) {
   struct Flags {
      bool _escaped[256] = {};
      constexpr Flags() {
         for (int byte = 0; byte < 256; byte++) {
            // The backslash is escaped as well, so that one in the result always begins an escape.
            _escaped[byte] = byte < 0x20 || byte == '\\' || byte >= 0x7F;
         }
      }
   };
   static constexpr Flags kFlags;
   // The encoding serves only to find the end. The escaping goes byte by byte, so u"h" in UTF-16LE
   // comes out as "h\x00".
   const std::string_view bytes = BytesOf(buffer, length, encoding);
   return Escape_DoString("\\x", kFlags._escaped, bytes.data(), bytes.size());
}
