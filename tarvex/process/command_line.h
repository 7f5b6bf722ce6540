#pragma once

#include <string>
#include <vector>

#include "tarvex/api.h"

// Command lines as text. None of this is read by a shell, or by the system.
namespace Tarvex {

namespace StringUtil {

// Splits at spaces and tabs. Double quotes hold a word together, also an empty one; those between
// the first and the last of a word stay in it. Outside quotes "^" is dropped, and "^^" is "^".
TARVEX_API void ParseShellCommand(const std::string& text, std::vector<std::string>& words);

}  // namespace StringUtil

namespace System {

// The command line for a log: words with spaces, and empty ones, in double quotes.
std::string FormatCommandLine(const std::string& command, const std::vector<std::string>& args);

}  // namespace System

}  // namespace Tarvex
