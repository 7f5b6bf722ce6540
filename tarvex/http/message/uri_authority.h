#pragma once

#include <string>
#include <string_view>

#include "tarvex/api.h"

namespace Tarvex::Http {

// Splits the authority of a URI, "user@host:port", without decoding its parts. Returns false, with
// the outputs unchanged, when the text is none: a part may hold letters, digits, "_", ".", "~",
// "-", the sub-delimiters and complete "%" escapes, the user information also colons, the port only
// digits.
TARVEX_API bool SplitURIAuthority(std::string_view authority, std::string& userInfo,
                                  std::string& host, std::string& port);

}  // namespace Tarvex::Http
