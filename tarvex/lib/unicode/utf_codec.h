#pragma once

#include <string>
#include <string_view>

// Strict conversions between the Unicode forms. They append to `out`; what they have written when
// they fail is of no use.
namespace Tarvex {

bool DecodeUtf8(std::string_view in, std::u16string& out);
bool EncodeUtf8(std::u16string_view in, std::string& out);

// Appends the shortest form of one code point below 0x110000, a surrogate too.
void AppendUtf8(char32_t codePoint, std::string& out);

}  // namespace Tarvex
