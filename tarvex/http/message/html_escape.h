#pragma once

#include <string>

#include "tarvex/api.h"

namespace Tarvex::Http {

// Text for an HTML page. An apostrophe stays, so attributes need double quotes.
TARVEX_API std::string HTMLEscape(const std::string& text);
// The same, with each line's end (LF, CR or CR LF) as "<br />".
TARVEX_API std::string HTMLEscapePreserveWhitespace(const std::string& text);

}  // namespace Tarvex::Http
