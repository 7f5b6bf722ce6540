/*
 * Creates a TCP socket and binds it at once; a port in use becomes an error that names port,
 * address and configuration section, while other failures pass through unchanged.
 */
#include "bind_port.h"

using namespace Tarvex;

Ref<System::TCPServerSocket> BindPort(const std::string& address, int32_t port,
                                      const std::string& section) {
   Ref<System::TCPServerSocket> socket;
   System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
   try {
      socket->Bind(address, port);
   } catch (const ResourceInUseException&) {
      throw Exception("Port " + std::to_string(port) + " of " + address + " is taken. \"" +
                      section + "\" in the configuration may name another one.");
   }
   return socket;
}
