#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/core/exception.h"

// Functions on byte strings that hold UTF-8. Case is folded for the letters A to Z only. None keeps
// state or changes its input.
namespace Tarvex {

namespace Detail {

// A piece of text for StrCat: refers to the characters without copying them.
using StrBuf = std::string_view;

}  // namespace Detail

namespace StringUtil {

// For functions that return a reference.
TARVEX_API extern const std::string& emptyString;

// Negative, zero or positive.
TARVEX_API int32_t CompareIgnoringCase(std::string_view first, std::string_view second);
TARVEX_API bool StartsWith(std::string_view text, std::string_view prefix);
// Whether `part` stands at `offset`.
TARVEX_API bool StartsWith(std::string_view text, int32_t offset, std::string_view part);
TARVEX_API bool StartsWithIgnoringCase(std::string_view text, std::string_view prefix);
TARVEX_API bool EndsWith(std::string_view text, std::string_view suffix);
TARVEX_API bool EndsWithIgnoringCase(std::string_view text, std::string_view suffix);
TARVEX_API bool IsPrintableAscii(const std::string& text);
// "*" matches any run of bytes, "?" any one byte; the whole subject must match. Takes time in
// proportion to the two lengths' product at worst.
TARVEX_API bool MatchesGlob(const char* pattern, const char* subject);
TARVEX_API bool MatchesGlobIgnoringCase(const char* pattern, const char* subject);
TARVEX_API uint64_t UTF8StringCharLength(const std::string& text);

TARVEX_API std::string ToLower(const std::string& text);
TARVEX_API std::string ToUpper(const std::string& text);
TARVEX_API std::string Trim(const std::string& text);
// Without one pair of enclosing quotes, double or single.
TARVEX_API std::string Unquote(const std::string& text);
TARVEX_API std::string StrCatPieces(std::initializer_list<Detail::StrBuf> pieces);
// Joins pieces of text in one allocation.
template <typename... Pieces>
std::string StrCat(const Pieces&... pieces) {
   return StrCatPieces({Detail::StrBuf(pieces)...});
}
// The runs of bytes that are not delimiters, in order; returns their number.
TARVEX_API uint64_t Tokenize(const std::string& text, std::vector<std::string>& out,
                             std::string_view delimiters = " \r\n\t\f");
TARVEX_API std::string HexEncode(const std::vector<uint8_t>& bytes);
TARVEX_API void ParseBytesFromHexString(const std::string& text, std::vector<uint8_t>& out);
TARVEX_API std::string EscapeBinaryString(const char* data, int32_t length);
TARVEX_API std::string Base64Encode(const std::string& data);
TARVEX_API std::string Base64Encode(const std::vector<uint8_t>& data);
TARVEX_API std::string Base64Encode(const void* data, uint64_t length);
TARVEX_API std::string Base64Decode(const std::string& text);
TARVEX_API void Base64Decode(const std::string& text, std::vector<uint8_t>& out);
// A new random UUID in the form 8-4-4-4-12.
TARVEX_API std::string GenerateUuid();
// A UUID text derived from the bytes.
TARVEX_API std::string MakeSha1Uuid(const void* data, int32_t length);
TARVEX_API std::string RegexFromGlob(const std::string& pattern);
// Removes ".", ".." and empty segments from the path of a request target, up to "?" or "#".
TARVEX_API std::string CanonicalizeHttpPath(const std::string& target);

// Whole texts to numbers. NumberFormatException for anything else, NumberRangeException for a value
// that the type does not hold. An empty text is 0.
TARVEX_API int32_t ParseInt(const std::string& text);
// Hexadecimal.
TARVEX_API int32_t ParseInt16(const std::string& text);
TARVEX_API uint32_t ParseUInt(const std::string& text);
TARVEX_API int16_t ParseShort(const std::string& text);
TARVEX_API uint16_t ParseUShort(const std::string& text);
TARVEX_API signed char ParseByte(const std::string& text);
TARVEX_API int64_t ParseLong(const std::string& text);
TARVEX_API uint64_t ParseHexToUInt64(const std::string& text);
TARVEX_API float ParseFloat(const std::string& text);
TARVEX_API double ParseDouble(const std::string& text);

}  // namespace StringUtil

}  // namespace Tarvex
