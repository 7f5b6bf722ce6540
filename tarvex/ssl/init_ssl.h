#pragma once

#include <chrono>

#include "tarvex/core/config.h"

namespace Tarvex::Ssl {

// Takes the settings of the whole process from the view of "tarvex/ssl", which may be null: the
// handshake's time-out, the folder of the crypto library, and FIPS mode. That library is not loaded
// for it, but whoever needs it first gets it like this. Called at the start of the application.
void ReadProcessSettings(Service::Config::View* view);

// How long a peer may take for a handshake: 20 seconds without a setting, and negative for ever.
std::chrono::microseconds GetHandshakeTimeout();

}  // namespace Tarvex::Ssl
