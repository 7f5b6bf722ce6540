/*
 * Takes URIs apart and encodes and decodes their parts. The parsers cut views of the input from
 * front to back and write results into the caller's strings; ParseURI only splits, while the
 * authority and query parsers decode as well. The decoders differ in what they do with a plus sign
 * and with a percent sign that starts no escape, so one can't simply replace another.
 */
#include "tarvex/http/message/uri.h"

#include <algorithm>
#include <string_view>

#include "tarvex/core/string_util.h"
#include "tarvex/http/message/constants.h"
#include "tarvex/http/message/uri_authority.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

// The byte that two hex digits spell; -1 when they are none.
int HexByte(char high, char low) {
   const int first = Ascii_HexValue(high);
   const int second = Ascii_HexValue(low);
   return first < 0 || second < 0 ? -1 : first << 4 | second;
}

std::string Encode(const std::string& text, std::string_view unescaped) {
   std::string result;
   result.reserve(text.size());
   for (const char c : text) {
      if (Ascii_IsLetter(c) || Ascii_IsDigit(c) || unescaped.find(c) != std::string_view::npos) {
         result += c;
      } else {
         // The index needs the unsigned byte: a char of 0xC3 may be negative, and its shift would
         // point before the digits. This way it gives "%c3".
         const auto byte = static_cast<unsigned char>(c);
         result += {'%', kLowerHexDigits[byte >> 4], kLowerHexDigits[byte & 15]};
      }
   }
   return result;
}

int ParsePort(std::string_view text) {
   try {
      return StringUtil::ParseUShort(std::string(text));
   } catch (const NumberFormatException&) {
      // A bad port is reported in the same way as a bad scheme in ParseHttpURL.
      throw InvalidArgumentException();
   }
}

// Splits an authority by its colons, of which an IPv6 address has many.
void SplitHostAndPort(std::string_view authority, std::string& host, int& port) {
   const size_t first = authority.find(':');
   const size_t last = authority.rfind(':');
   if (first == std::string_view::npos) {
      host = authority;
   } else if (first == last) {
      host = authority.substr(0, last);
      port = ParsePort(authority.substr(last + 1));
   } else if (authority[last - 1] == ']') {
      // From "[::1]:80", where the last colon is at 5, this takes the three letters between the
      // brackets.
      host = authority.substr(1, last - 2);
      port = ParsePort(authority.substr(last + 1));
   } else if (authority.front() == '[' && authority.back() == ']') {
      host = authority.substr(1, authority.size() - 2);
   } else {
      // An IPv6 address without brackets has no port: "::1" is all host.
      host = authority;
   }
}

}  // namespace

std::string FormatURIHostName(const std::string& host) {
   const std::string trimmed = StringUtil::Trim(host);
   // Two colons or more mean an address. Without a colon both searches give npos, so trimmed[0] is
   // not looked at in an empty text.
   const bool isAddress = trimmed.find(':') != trimmed.rfind(':') && trimmed[0] != '[';
   return isAddress ? "[" + trimmed + "]" : trimmed;
}

bool ParseURI(const std::string& uri, std::string& scheme, std::string& authority,
              std::string& path, std::string& query, std::string& fragment) {
   const std::string copy(uri);  // an output may be the input
   std::string_view rest(copy);
   // A scheme needs a colon before any of the others: "a/b:c" has none. Outputs whose part is
   // absent stay as the caller left them; only path is written each time.
   const size_t schemeEnd = rest.find_first_of(":/?#");
   if (schemeEnd != std::string_view::npos && schemeEnd > 0 && rest[schemeEnd] == ':') {
      scheme = rest.substr(0, schemeEnd);
      rest.remove_prefix(schemeEnd + 1);
   }
   if (rest.starts_with("//")) {
      rest.remove_prefix(2);
      const size_t end = std::min(rest.find_first_of("/?#"), rest.size());
      authority = rest.substr(0, end);
      rest.remove_prefix(end);
   }
   // The fragment goes first, so a "?" in it starts no query: "a#b?c" has the fragment "b?c".
   if (const size_t hash = rest.find('#'); hash != std::string_view::npos) {
      fragment = rest.substr(hash + 1);
      rest = rest.substr(0, hash);
   }
   if (const size_t mark = rest.find('?'); mark != std::string_view::npos) {
      query = rest.substr(mark + 1);
      rest = rest.substr(0, mark);
   }
   path = rest;
   return true;
}

bool ParseURIAuthority(const std::string& authority, std::string& userInfo, std::string& host,
                       std::string& port) {
   std::string rawUserInfo;
   std::string rawHost;
   if (!SplitURIAuthority(authority, rawUserInfo, rawHost, port)) {
      return false;
   }
   userInfo = URLPathDecode(rawUserInfo);
   host = URLPathDecode(rawHost);
   return true;
}

bool ParseURIAuthority(const std::string& authority, std::string& user, std::string& password,
                       std::string& host, std::string& port) {
   std::string userInfo;
   if (!ParseURIAuthority(authority, userInfo, host, port)) {
      return false;
   }
   const size_t colon = std::min(userInfo.find(':'), userInfo.size());
   user = userInfo.substr(0, colon);
   // Only the first colon parts them: "a:b:c" gives the password "b:c", and without a colon it is
   // empty.
   password = userInfo.substr(std::min(colon + 1, userInfo.size()));
   return true;
}

void ParseURIQuery(const std::string& query, std::map<std::string, std::string>& out) {
   for (std::string_view rest(query); !rest.empty();) {
      const std::string_view pair = rest.substr(0, rest.find('&'));
      const std::string_view name = pair.substr(0, pair.find('='));
      // A pair without a name, as in "=x" or "&&", is passed over. Names are kept as they stand,
      // while values are decoded; "a" alone gets an empty value, and a later pair replaces an
      // earlier one of its name.
      if (!name.empty()) {
         std::string value;
         if (name.size() < pair.size()) {
            const std::string_view encoded = pair.substr(name.size() + 1);
            URLDecode(encoded.data(), static_cast<int>(encoded.size()), value);
         }
         out[std::string(name)] = std::move(value);
      }
      rest.remove_prefix(std::min(pair.size() + 1, rest.size()));
   }
}

void ParseParams(const std::string& query, std::map<std::string, std::string>& out) {
   ParseURIQuery(query, out);
}

void ParseHttpURL(const std::string& url, bool& secure, std::string& host, int& port,
                  std::string& path) {
   constexpr std::string_view kSeparator = "://";
   std::string_view rest(url);
   bool isSecure = false;
   if (const size_t schemeEnd = rest.find(kSeparator); schemeEnd != std::string_view::npos) {
      const std::string_view scheme = rest.substr(0, schemeEnd);
      isSecure = Ascii_EqualIgnoringCase(scheme, kHttpsScheme);
      if (!isSecure && !Ascii_EqualIgnoringCase(scheme, kHttpScheme)) {
         throw InvalidArgumentException();
      }
      rest.remove_prefix(schemeEnd + kSeparator.size());
   }
   const size_t authorityEnd = std::min(rest.find_first_of("/?#"), rest.size());
   const std::string authority = StringUtil::ToLower(std::string(rest.substr(0, authorityEnd)));
   rest.remove_prefix(authorityEnd);
   // Built before host is written, as host may be the string that rest points into. The result
   // starts with a slash in either case: "?x=1" becomes "/?x=1".
   const std::string pathText = StringUtil::StrCat(rest.starts_with('/') ? "" : "/", rest);

   int portNumber = isSecure ? 443 : 80;
   SplitHostAndPort(authority, host, portNumber);
   // Written only once the port is parsed, so a bad one leaves secure, port and path as they were.
   secure = isSecure;
   port = portNumber;
   path = pathText;
}

std::string URLDecode(const std::string& text) {
   std::string result;
   URLDecode(text.data(), static_cast<int>(text.size()), result);
   return result;
}

void URLDecode(const char* data, int length, std::string& out) {
   // Appends to out and does not clear it.
   out.reserve(out.size() + length);
   for (int i = 0; i < length; ++i) {
      if (data[i] == '%' && i + 2 < length) {
         if (const int byte = HexByte(data[i + 1], data[i + 2]); byte >= 0) {
            out += static_cast<char>(byte);
            i += 2;
            continue;
         }
      }
      // A raw plus is a space, while "%2B" was handled above and stays a plus. A "%" without two
      // hex digits is kept.
      out += data[i] == '+' ? ' ' : data[i];
   }
}

std::string URLEncode(const std::string& text) {
   return Encode(text, "");
}

std::string DecodePath(std::string_view path) {
   std::string result;
   result.reserve(path.size());
   for (size_t i = 0; i < path.size(); ++i) {
      const int byte =
            path[i] == '%' && i + 2 < path.size() ? HexByte(path[i + 1], path[i + 2]) : -1;
      // Keeps a plus as it is, and a bad escape letter by letter: "%zz" stays.
      result += byte < 0 ? path[i] : static_cast<char>(byte);
      i += byte < 0 ? 0 : 2;
   }
   return result;
}

std::string URLPathDecode(const std::string& text) {
   std::string result;
   result.reserve(text.size());
   for (size_t i = 0; i < text.size(); ++i) {
      if (text[i] != '%' || i + 2 >= text.size()) {
         result += text[i];
         continue;
      }
      // A bad escape is dropped with its two letters: "a%zzb" gives "ab", while a "%" in the last
      // two places is kept above.
      if (const int byte = HexByte(text[i + 1], text[i + 2]); byte >= 0) {
         result += static_cast<char>(byte);
      }
      i += 2;
   }
   return result;
}

std::string URLPathEncode(const std::string& text) {
   // Made once and not destroyed, so calls during exit still find it.
   static const std::string* const kUnescaped =
         new std::string("/" + std::string(kUnreservedMarks));
   return Encode(text, *kUnescaped);
}

}  // namespace Tarvex::Http
