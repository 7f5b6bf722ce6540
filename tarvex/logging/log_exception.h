#pragma once

#include <string>

namespace Tarvex {

// For catch (...) around a host's code whose failure must not stop the caller: logs the error
// "WHAT failed: ..." with what is being handled.
void LogCurrentException(const std::string& what);

}  // namespace Tarvex
