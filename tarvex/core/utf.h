#pragma once

#include <string>

#include "tarvex/api.h"

// Text is UTF-8 everywhere; these convert it where an interface takes UTF-16. None of them throws
// or reports an error: bad input becomes "?", is escaped or is dropped.
namespace Tarvex::System {

// Malformed, cut and overlong sequences and code points past the last one become "?". The bytes
// that were read for a bad sequence are consumed with it.
TARVEX_API std::u16string UTF8ToUTF16(const std::string& text);
TARVEX_API std::u16string ToUCS2(const std::string& text);

// A surrogate without its partner becomes "?", and takes the unit after it along.
TARVEX_API std::string UTF16ToUTF8(const std::u16string& text);
TARVEX_API std::string ToUTF8(const std::u16string& text);

// The whole string, zero bytes included.
TARVEX_API bool IsValidUTF8(const std::string& text);

// Makes a text fit to be logged: when it is not valid up to its first zero byte, all its bytes but
// printable ASCII are escaped as "\x" and two digits. True when it was changed.
TARVEX_API bool ScrubUTF8(std::string& text);

// UTF-7NS: letters, digits, blanks and a few marks stand for themselves, everything else in runs of
// Base64 that "+" opens. Any bytes come back unchanged.
TARVEX_API std::string UTF8ToUTF7NS(const std::string& text);
TARVEX_API std::string UTF7NSToUTF8(const std::string& text);

}  // namespace Tarvex::System
