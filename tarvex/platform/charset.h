#pragma once

#include <string>
#include <string_view>

// Character sets by the names that the system's own converter knows. Both conversions are strict:
// invalid input, a character that the target lacks and an unknown name all make them fail.
namespace Tarvex::Platform {

// The character set of the process's locale as the environment names it, "UTF-8" when it names
// none.
std::string CurrentCharset();

bool IsCharsetKnown(const std::string& charset);

// Both append to `out`, and leave it as it was on failure.
bool DecodeCharset(const std::string& charset, std::string_view bytes, std::u16string& out);
bool EncodeCharset(const std::string& charset, std::u16string_view text, std::string& out);

}  // namespace Tarvex::Platform
