#pragma once

#include <functional>
#include <string>

#include "tarvex/api.h"

namespace Tarvex::Service {

// How log lines look. Set these during start-up; a change shows in records begun afterwards. They
// stand in line_format.cpp.

// 1 to 48 bytes, or InvalidArgumentException.
TARVEX_API void SetLogComponentName(const std::string& name);
// Stands before "@32473" in the prefix. What is longer than 15 bytes is cut.
TARVEX_API void SetLoggerIdentifier(const std::string& identifier);
// 2024-05-06T12:00:00.000Z [01234 info 'Default'] in place of
// 2024-05-06T12:00:00.000Z info -[01234] [Originator@32473 sub=Default]
TARVEX_API void SetUseOldLogPrefix(bool use);

// On unless switched off: threads that log at the same time may share one write to a destination.
TARVEX_API void SetUsingLogFastPath(bool use);
TARVEX_API bool IsUsingLogFastPath();

// Called on the thread that changes its log context, after each change.
TARVEX_API void AddLogContextUpdateCallback(
      const std::function<void(const std::string& key, const std::string& value)>& callback);

}  // namespace Tarvex::Service
