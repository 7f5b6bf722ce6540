#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "tarvex/api.h"

// Taking URIs apart and encoding their parts. Texts are bytes; only ASCII has a meaning.
namespace Tarvex::Http {

// A host name as URIs hold it: trimmed, and an IPv6 address in brackets.
TARVEX_API std::string FormatURIHostName(const std::string& host);

// Outputs whose part the URI lacks keep their content, except the path. Every text is a URI, so the
// answer is true.
TARVEX_API bool ParseURI(const std::string& uri, std::string& scheme, std::string& authority,
                         std::string& path, std::string& query, std::string& fragment);
// The decoded parts of "user:password@host:port". False, with the outputs unchanged, when the text
// is none (see SplitURIAuthority); addresses in brackets are none.
TARVEX_API bool ParseURIAuthority(const std::string& authority, std::string& userInfo,
                                  std::string& host, std::string& port);
TARVEX_API bool ParseURIAuthority(const std::string& authority, std::string& user,
                                  std::string& password, std::string& host, std::string& port);
// Adds the pairs of "a=1&b=2" to the map. Values are decoded, names are not. The last of a name
// counts.
TARVEX_API void ParseURIQuery(const std::string& query, std::map<std::string, std::string>& out);
TARVEX_API void ParseParams(const std::string& query, std::map<std::string, std::string>& out);
// The path comes with query and fragment, the host in lower case and without brackets. Throws
// InvalidArgumentException for other schemes than http and https, and for a port that is none.
TARVEX_API void ParseHttpURL(const std::string& url, bool& secure, std::string& host, int& port,
                             std::string& path);

// For queries: "+" is a blank. What is no escape stays as it is.
TARVEX_API std::string URLDecode(const std::string& text);
// Appends to the output.
TARVEX_API void URLDecode(const char* data, int length, std::string& out);
// Escapes all but letters and digits.
TARVEX_API std::string URLEncode(const std::string& text);
// For paths: "+" is no blank, and what is no escape stays as it is.
TARVEX_API std::string DecodePath(std::string_view path);
// As DecodePath, but drops a "%" with two characters that are no hex digits: never decide by such a
// text who may see what.
TARVEX_API std::string URLPathDecode(const std::string& text);
// Escapes all but letters, digits, "/" and "-._~".
TARVEX_API std::string URLPathEncode(const std::string& text);

}  // namespace Tarvex::Http
