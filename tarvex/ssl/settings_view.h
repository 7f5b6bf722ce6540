#pragma once

#include "tarvex/core/config.h"

namespace Tarvex::Ssl {

// The application's settings below "tarvex/ssl"; null without an application.
Ref<Service::Config::View> GetSslSettings();

}  // namespace Tarvex::Ssl
