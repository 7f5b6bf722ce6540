/*
 * Splits an authority by position first and checks the characters afterwards. The first "@" ends
 * the user information and the first ":" behind it ends the host. The pieces are views into the
 * argument, and IsPart walks each of them once.
 */
#include "tarvex/http/message/uri_authority.h"

#include <algorithm>

#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

bool IsPart(std::string_view text, bool colonAllowed) {
   constexpr std::string_view kMarks = "_.~-!$&'()*+,;=";
   for (size_t i = 0; i < text.size(); ++i) {
      const char c = text[i];
      if (c == '%') {
         // Both digits must lie inside the text: for "h%2", i + 2 is 3, the size, so it is refused
         // before anything behind the end is read.
         if (i + 2 >= text.size() || Ascii_HexValue(text[i + 1]) < 0 ||
             Ascii_HexValue(text[i + 2]) < 0) {
            return false;
         }
         i += 2;
      } else if (!Ascii_IsDigit(c) && !Ascii_IsLetter(c) &&
                 kMarks.find(c) == std::string_view::npos && !(colonAllowed && c == ':')) {
         return false;
      }
   }
   return true;
}

}  // namespace

bool SplitURIAuthority(std::string_view authority, std::string& userInfo, std::string& host,
                       std::string& port) {
   const size_t at = authority.find('@');
   const bool hasUser = at != std::string_view::npos;
   const std::string_view user = hasUser ? authority.substr(0, at) : std::string_view();
   std::string_view name = hasUser ? authority.substr(at + 1) : authority;
   std::string_view digits;
   if (const size_t colon = name.find(':'); colon != std::string_view::npos) {
      digits = name.substr(colon + 1);
      name = name.substr(0, colon);
      // Further colons end up in the digits and fail here, as in "[::1]:80".
      if (digits.empty() || !std::all_of(digits.begin(), digits.end(), Ascii_IsDigit)) {
         return false;
      }
   }
   if (!IsPart(user, true) || !IsPart(name, false)) {
      return false;
   }
   // Assigned only after the last check, so a refused text changes no output.
   userInfo = user;
   host = name;
   port = digits;
   return true;
}

}  // namespace Tarvex::Http
