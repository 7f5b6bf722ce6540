#pragma once

#include <chrono>

namespace Tarvex::Ssl {

// How long a peer may take for a handshake. Set by InitSSL, 20 seconds before that.
std::chrono::microseconds GetHandshakeTimeout();  // init_ssl.cpp

}  // namespace Tarvex::Ssl
