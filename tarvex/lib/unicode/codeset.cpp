/*
 * Converts texts between encodings, with UTF-16 units in host order as the usual middle form.
 * Convert picks the route from the Kind of both sides: ASCII and Latin-1 have short direct routes,
 * UTF-8 and UTF-16 use the codec, and character sets use the platform's converter. The public
 * functions collect the result in a std::string and hand it over through Deliver, which allocates
 * only after success. Functions for the current encoding bypass the encoding table and share one
 * record of the locale's character set, made on first use.
 */
#include "tarvex/lib/unicode/codeset.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <string>

#include "tarvex/lib/memory/dyn_buf.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/unicode/encoding_table.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/lib/unicode/unicode.h"
#include "tarvex/lib/unicode/utf_codec.h"
#include "tarvex/platform/charset.h"

using namespace Tarvex;

namespace {

constexpr std::string_view kReplacementCharacter = "\xEF\xBF\xBD";
constexpr char kAsciiSubstitute = 0x1A;

// Groups encodings by the way they are converted, so many character sets share kCharset.
enum class Kind { kUtf8, kUtf16le, kUtf16be, kAscii, kCharset, kOther };

// Character sets go through the platform's converter. The other Unicode forms (UTF-32, UTF-7, SCSU
// and so on) are known and can be copied, but not converted.
Kind KindOf(int32_t encoding) {
   switch (encoding) {
      case kEncodingUtf8:
         return Kind::kUtf8;
      case kEncodingUtf16le:
         return Kind::kUtf16le;
      case kEncodingUtf16be:
         return Kind::kUtf16be;
      case kEncodingAscii:
         return Kind::kAscii;
      default:
         const bool unicodeForm = encoding < kEncodingAscii || (encoding >= 133 && encoding <= 147);
         return unicodeForm ? Kind::kOther : Kind::kCharset;
   }
}

// The name by which the platform's converter knows an encoding, or another one of the same code
// page; empty when it does not.
std::string CharsetName(int32_t encoding) {
   const EncodingRow* wanted = FindEncodingRow(encoding);
   if (wanted == nullptr) {
      return "";
   }
   const int32_t codePage = wanted->_codePage;
   std::string name = "CP" + std::to_string(codePage);
   if (codePage >= 0 && Platform::IsCharsetKnown(name)) {
      return name;
   }
   // The callback overwrites name with every alias it tries, so the accepted one remains only if
   // AnyName stops at the first success. Rows without a code page match by their own value alone,
   // since a negative code page says nothing about kinship.
   for (const EncodingRow& row : kEncodingTable) {
      if (row._value == encoding || (codePage >= 0 && row._codePage == codePage)) {
         if (row.AnyName([&name](std::string_view alias) {
                name = alias;
                return Platform::IsCharsetKnown(name);
             })) {
            return name;
         }
      }
   }
   return "";
}

// Bytes 3D D8 give the unit D83D, and with swap so do D8 3D. An odd last byte is dropped, so
// callers have to check the length themselves.
std::u16string UnitsOf(std::string_view bytes, bool swap) {
   std::u16string units(bytes.size() / 2, u'\0');
   for (size_t i = 0; i < units.size(); i++) {
      // Without the unsigned type a byte from 0x80 up could be sign-extended and spoil the other
      // half of the unit.
      const auto first = static_cast<uint8_t>(bytes[i * 2]);
      const auto second = static_cast<uint8_t>(bytes[i * 2 + 1]);
      units[i] = swap ? (first << 8) | second : (second << 8) | first;
   }
   return units;
}

// Writes the low byte first by arithmetic, so the result is little-endian on any host.
void AppendUnits(std::u16string_view units, std::string& out) {
   out.reserve(out.size() + units.size() * 2);
   for (const char16_t unit : units) {
      out += static_cast<char>(unit & 0xFF);
      out += static_cast<char>(unit >> 8);
   }
}

// Unpaired UTF-16 surrogates get through here; the encoder that takes the units next has to reject
// them.
bool ToUnits(int32_t from, std::string_view in, std::u16string& units) {
   switch (KindOf(from)) {
      case Kind::kUtf8:
         return DecodeUtf8(in, units);
      case Kind::kUtf16le:
      case Kind::kUtf16be:
         units = UnitsOf(in, KindOf(from) == Kind::kUtf16be);
         return in.size() % 2 == 0;
      case Kind::kCharset:
         return Platform::DecodeCharset(CharsetName(from), in, units);
      default:
         return false;
   }
}

bool AsciiToUtf8(std::string_view in, uint32_t flags, std::string& out) {
   for (const char byte : in) {
      if ((byte & 0x80) == 0) {
         out += byte;
      } else if (flags == kCodeSetStrict) {
         // Strict is the value 0, so it can only be compared, not tested as a bit. When both other
         // flags are set, replacing wins over dropping.
         return false;
      } else if (flags & kCodeSetSubstitute) {
         out += kReplacementCharacter;
      }
   }
   return true;
}

bool Utf8ToAscii(std::string_view in, uint32_t flags, std::string& out) {
   const char* const end = in.data() + in.size();
   for (const char* next = in.data(); next < end;) {
      if ((*next & 0x80) == 0) {
         out += *next++;
         continue;
      }
      if (flags == kCodeSetStrict) {
         return false;
      }
      if (flags & kCodeSetSubstitute) {
         out += kAsciiSubstitute;
      }
      // An invalid sequence has length 0; stepping at least one byte keeps the loop moving. A
      // valid character is skipped whole and so leaves one substitute, not one for each byte.
      next += std::max(CodeSet_GetUtf8(next, end, nullptr), 1U);
   }
   return true;
}

bool IsValidIn(int32_t encoding, std::string_view in) {
   std::u16string units;
   std::string scratch;
   switch (KindOf(encoding)) {
      case Kind::kAscii:
         return UnicodeCheckAscii(in.data(), in.size());
      case Kind::kOther:
         // There is no decoder for these forms, so a copy is passed on unchecked.
         return true;
      case Kind::kUtf8:
         return DecodeUtf8(in, units);
      default:
         // Encoding to UTF-8 is done only for its verdict: it finds the unpaired surrogates that
         // ToUnits lets through.
         return ToUnits(encoding, in, units) && EncodeUtf8(units, scratch);
   }
}

bool Convert(int32_t from, std::string_view in, int32_t to, uint32_t flags, std::string& out) {
   // Must come before the comparison below, or two different unknown names would count as the same
   // encoding and be copied.
   if (from == kEncodingUnknown || to == kEncodingUnknown) {
      return false;
   }
   if (from == to) {
      // The output is filled before the check, so after a failure it may hold data that the caller
      // must ignore. The same holds for the loops that append as they go.
      out = in;
      return IsValidIn(from, in);
   }
   const Kind source = KindOf(from);
   const Kind target = KindOf(to);
   if (source == Kind::kAscii) {
      return target == Kind::kUtf8 && AsciiToUtf8(in, flags, out);
   }
   if (target == Kind::kAscii) {
      return source == Kind::kUtf8 && Utf8ToAscii(in, flags, out);
   }
   // Latin-1 bytes equal their code points, so no converter is needed: E9 is U+00E9 and becomes C3
   // A9.
   if (from == kEncodingLatin1 && target == Kind::kUtf8) {
      for (const char byte : in) {
         AppendUtf8(static_cast<uint8_t>(byte), out);
      }
      return true;
   }
   std::u16string units;
   switch (target) {
      case Kind::kUtf8:
         return ToUnits(from, in, units) && EncodeUtf8(units, out);
      case Kind::kUtf16le:
         // Big-endian input is refused here, and two different character sets are refused below;
         // such a change needs two calls by way of UTF-8.
         if (source == Kind::kUtf16be || !ToUnits(from, in, units)) {
            return false;
         }
         AppendUnits(units, out);
         return true;
      case Kind::kCharset:
         return source != Kind::kCharset && ToUnits(from, in, units) &&
                Platform::EncodeCharset(CharsetName(to), units, out);
      default:
         return false;
   }
}

// The output pointer is set either way, but the length is left alone on failure.
bool Deliver(bool converted, const std::string& result, size_t zeros, char** out,
             size_t* outLength) {
   *out = converted ? NewText(result, zeros) : nullptr;
   if (converted && outLength != nullptr) {
      *outLength = result.size();
   }
   return converted;
}

// The current character set may be one that the encoding table does not support, so it is converted
// by the platform's own name for it.
struct Current {
   // Must stay declared before _isUtf8, whose initializer reads it.
   std::string _charset = Platform::CurrentCharset();
   bool _isUtf8 = Unicode_EncodingNameToEnum(_charset.c_str()) == kEncodingUtf8;
};

const Current& GetCurrent() {
   // Made once and never destroyed, so it stays usable while the process exits. A later change of
   // locale has no effect on it.
   static const Current& current = *new Current;
   return current;
}

bool UnitsToCurrent(std::u16string_view units, std::string& out) {
   return GetCurrent()._isUtf8 ? EncodeUtf8(units, out)
                               : Platform::EncodeCharset(GetCurrent()._charset, units, out);
}

}  // namespace

bool CodeSet_GenericToGeneric(const char* from, const char* buffer, size_t length, const char* to,
                              uint32_t flags, char** out, size_t* outLength) {
   std::string result;
   // Empty input succeeds before the names are looked up, so even unknown encodings give an empty
   // text.
   const bool converted = buffer == nullptr || length == 0 ||
                          Convert(Unicode_EncodingNameToEnum(from), {buffer, length},
                                  Unicode_EncodingNameToEnum(to), flags, result);
   // Four zeros also terminate a UTF-32 text, which can be copied from itself to itself.
   return Deliver(converted, result, 4, out, outLength);
}

bool CodeSet_GenericToGenericDb(const char* from, const char* buffer, size_t length, const char* to,
                                uint32_t flags, DynBuf* out) {
   char* result = nullptr;
   size_t resultLength = 0;
   const bool converted =
         CodeSet_GenericToGeneric(from, buffer, length, to, flags, &result, &resultLength) &&
         DynBuf_Append(out, result, resultLength);
   // Needed on each path: the result is null after a failed conversion, which free() accepts, and
   // still owned here after a failed append.
   free(result);
   return converted;
}

bool CodeSet_CurrentToUtf8(const char* buffer, size_t length, char** out, size_t* outLength) {
   std::u16string units;
   std::string result;
   const std::string_view in(buffer, length);
   const bool converted =
         (GetCurrent()._isUtf8 ? DecodeUtf8(in, units)
                               : Platform::DecodeCharset(GetCurrent()._charset, in, units)) &&
         EncodeUtf8(units, result);
   return Deliver(converted, result, 2, out, outLength);
}

bool CodeSet_Utf8ToCurrent(const char* buffer, size_t length, char** out, size_t* outLength) {
   std::u16string units;
   std::string result;
   const bool converted = DecodeUtf8({buffer, length}, units) && UnitsToCurrent(units, result);
   return Deliver(converted, result, 2, out, outLength);
}

bool CodeSet_Utf8ToUtf16le(const char* buffer, size_t length, char** out, size_t* outLength) {
   std::string result;
   const bool converted =
         Convert(kEncodingUtf8, {buffer, length}, kEncodingUtf16le, kCodeSetStrict, result);
   return Deliver(converted, result, 2, out, outLength);
}

bool CodeSet_Utf16leToUtf8(const char* buffer, size_t length, char** out, size_t* outLength) {
   std::string result;
   const bool converted =
         Convert(kEncodingUtf16le, {buffer, length}, kEncodingUtf8, kCodeSetStrict, result);
   return Deliver(converted, result, 2, out, outLength);
}

bool CodeSet_Utf16leToCurrent(const char* buffer, size_t length, char** out, size_t* outLength) {
   std::string result;
   const bool converted =
         length % 2 == 0 && UnitsToCurrent(UnitsOf({buffer, length}, false), result);
   return Deliver(converted, result, 2, out, outLength);
}

const char* CodeSet_GetCurrentCodeSet() {
   static const std::string& name = *new std::string([] {
      const std::string& charset = GetCurrent()._charset;
      const int32_t row = UnicodeIANALookup(charset.c_str());
      // The lookup gives a row index, not an encoding value. Without a row or a code page the
      // platform's own name is returned.
      const int32_t codePage = row < 0 ? -1 : kEncodingTable[row]._codePage;
      return codePage < 0 ? charset : "windows-" + std::to_string(codePage);
   }());
   return name.c_str();
}

bool CodeSet_Validate(const char* buffer, size_t length, const char* encoding) {
   VERIFY(length <= static_cast<size_t>(std::numeric_limits<int32_t>::max()));
   std::string scratch;
   // Valid means convertible to UTF-8, so a form that can only be copied, such as UTF-32, does not
   // pass. An empty text passes under any name.
   return length == 0 || Convert(Unicode_EncodingNameToEnum(encoding), {buffer, length},
                                 kEncodingUtf8, kCodeSetStrict, scratch);
}
