#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdio>
#include <fstream>
#include <string>

// For tests: a client's connection as the system knows it, which keeps it for a minute after an
// ordinary end. The client has one port less until then.
class ConnectionLeft {
public:
   // With the server's end of it, still open.
   explicit ConnectionLeft(int server) {
      sockaddr_in address{};
      socklen_t length = sizeof address;
      getpeername(server, reinterpret_cast<sockaddr*>(&address), &length);
      _client = Format(address);
      length = sizeof address;
      getsockname(server, reinterpret_cast<sockaddr*>(&address), &length);
      _server = Format(address);
   }

   bool IsThere() const {
      std::ifstream connections("/proc/net/tcp");
      for (std::string number, local, peer, rest;
           connections >> number >> local >> peer && std::getline(connections, rest);) {
         if (local == _client && peer == _server) {
            return true;
         }
      }
      return false;
   }

private:
   static std::string Format(const sockaddr_in& address) {
      char text[16];
      snprintf(text, sizeof text, "%08X:%04X", address.sin_addr.s_addr, ntohs(address.sin_port));
      return text;
   }

   std::string _client;
   std::string _server;
};
