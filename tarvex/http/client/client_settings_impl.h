#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/config.h"

// What the clients read of their settings.
namespace Tarvex::Http {

std::string GetHttpVersion();
std::string GetUserAgentHeader();
int64_t GetClientReadTimeout();
// Every new user agent calls it: reads the setting unless the time-out is known. The view may be
// null.
void SettleClientReadTimeout(Service::Config::View* view);

}  // namespace Tarvex::Http
