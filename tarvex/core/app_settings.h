#pragma once

#include <string>

#include "tarvex/core/config.h"

namespace Tarvex::Service {

// The application's settings below a path, or all of them. Null until the application is
// initialised. What is set later can be read through the view, too.
Ref<Config::View> GetAppSettings(const std::string& path = "");

}  // namespace Tarvex::Service
