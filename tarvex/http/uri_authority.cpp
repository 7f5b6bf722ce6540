#include "tarvex/http/uri_authority.h"

#include <algorithm>

namespace Tarvex::Http {

namespace {

bool IsDigit(char c) {
   return c >= '0' && c <= '9';
}

bool IsHex(char c) {
   return IsDigit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
}

bool IsPart(std::string_view text, bool colonAllowed) {
   constexpr std::string_view kMarks = "_.~-!$&'()*+,;=";
   for (size_t i = 0; i < text.size(); ++i) {
      const char c = text[i];
      if (c == '%') {
         // Both hex digits must lie inside the text: for "%4", i + 2 is 2, the size, so it fails.
         if (i + 2 >= text.size() || !IsHex(text[i + 1]) || !IsHex(text[i + 2])) {
            return false;
         }
         i += 2;
      } else if (!IsDigit(c) && !(c >= 'a' && c <= 'z') && !(c >= 'A' && c <= 'Z') &&
                 kMarks.find(c) == std::string_view::npos && !(colonAllowed && c == ':')) {
         return false;
      }
   }
   return true;
}

}  // namespace

bool SplitURIAuthority(std::string_view authority, std::string& userInfo, std::string& host,
                       std::string& port) {
   // Cut here first, since the user part may hold colons of its own. A second '@' ends up in the
   // host, where IsPart refuses it.
   const size_t at = authority.find('@');
   const bool hasUser = at != std::string_view::npos;
   const std::string_view user = hasUser ? authority.substr(0, at) : std::string_view();
   std::string_view name = hasUser ? authority.substr(at + 1) : authority;
   std::string_view digits;
   if (const size_t colon = name.find(':'); colon != std::string_view::npos) {
      digits = name.substr(colon + 1);
      name = name.substr(0, colon);
      if (digits.empty() || !std::all_of(digits.begin(), digits.end(), IsDigit)) {
         return false;
      }
   }
   if (!IsPart(user, true) || !IsPart(name, false)) {
      return false;
   }
   // Written after the last check, so a refused authority leaves the caller's strings untouched.
   userInfo = user;
   host = name;
   port = digits;
   return true;
}

}  // namespace Tarvex::Http
