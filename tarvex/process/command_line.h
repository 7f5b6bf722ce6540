#pragma once

#include <string>
#include <vector>

namespace Tarvex::System {

// The command line for a log: words with spaces, and empty ones, in double quotes. Nothing reads it
// back.
std::string FormatCommandLine(const std::string& command, const std::vector<std::string>& args);

}  // namespace Tarvex::System
