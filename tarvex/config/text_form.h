#pragma once

#include <string_view>

namespace Tarvex::Service {

// The text without blanks, tabs and line ends around it.
inline std::string_view TrimBlanks(std::string_view text) {
   constexpr std::string_view kBlanks = " \t\r\n";
   const size_t begin = text.find_first_not_of(kBlanks);
   return begin == std::string_view::npos
                ? std::string_view()
                : text.substr(begin, text.find_last_not_of(kBlanks) + 1 - begin);
}

}  // namespace Tarvex::Service
