#pragma once

#include <string>

#include "tarvex/tarvex.h"

// A socket for a server. Throws when somebody else has the port, with the section of the
// configuration that may name another one.
Tarvex::Ref<Tarvex::System::TCPServerSocket> BindPort(const std::string& address, int32_t port,
                                                      const std::string& section);
