#pragma once

#include <string>
#include <string_view>

namespace Tarvex::Http {

// The first byte below 32 or equal to 127, or `end`.
const char* FindControl(const char* begin, const char* end);

// What goes into a head must not end its line: throws InvalidArgumentException for a text that
// holds CR, LF or NUL. For every name, value, target and reason that a caller hands in.
void CheckHeaderText(std::string_view text);

// The text in quotation marks, as fields hold it.
std::string QuoteHeaderText(std::string_view text);

// Whether a field's value, read as a list with commas, holds the word in any case.
bool ListHasWord(std::string_view list, std::string_view word);

}  // namespace Tarvex::Http
