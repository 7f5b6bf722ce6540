#pragma once

#include <functional>
#include <string>

#include "tarvex/core/print_formatter.h"

namespace Tarvex {

// For catch (...): hands what is being handled, whatever its type, to a function that logs it.
void WithCurrentException(const std::function<void(const PrintFormatter& error)>& log);

// For catch (...) around a host's code whose failure must not stop the caller: logs the error
// "WHAT failed: ..." with what is being handled.
void LogCurrentException(const std::string& what);

}  // namespace Tarvex
