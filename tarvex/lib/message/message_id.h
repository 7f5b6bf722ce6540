#pragma once

#include <cstring>
#include <string_view>

// Opens the id of a message; ")" closes it.
inline constexpr std::string_view kMessageMarker = "@&!*@*@(";

// The text behind the message id, or the text itself when it carries none.
inline const char* SkipMessageId(const char* text) {
   if (strncmp(text, kMessageMarker.data(), kMessageMarker.size()) != 0) {
      return text;
   }
   const char* end = strchr(text + kMessageMarker.size(), ')');
   return end == nullptr ? text : end + 1;
}
