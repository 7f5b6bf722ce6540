#pragma once

#include <cstdint>

#include "tarvex/core/config.h"

namespace Tarvex::Http {

// How the proxies of a process treat what their clients send.
struct ProxySettings {
   int32_t bufferInitSize = 8192;
   int32_t bufferMaxSize = 65536;  // a head may be this long
   double bufferGrowRatio = 2.75;
   bool extendedClientBuffering = false;  // reads on while the back end takes nothing
   bool auditLogging = false;
   int32_t uriMaxDistensionSize = 512;  // the most that rewriting may add to a request's target
};

// Of the view "proxy", which may be null. Throws InvalidArgumentException for sizes that don't fit
// each other.
ProxySettings ReadProxySettings(Service::Config::View* view);

}  // namespace Tarvex::Http
