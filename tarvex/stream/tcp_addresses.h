#pragma once

#include <optional>
#include <string>

#include "tarvex/core/stream.h"

namespace Tarvex::System {

// Both ends of a TCP connection as texts, without ports.
struct TcpAddresses {
   std::string local;
   std::string peer;
};

// None for a stream over anything else.
std::optional<TcpAddresses> GetTcpAddresses(Stream* stream);

}  // namespace Tarvex::System
