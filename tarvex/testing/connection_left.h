#pragma once

#include <cstdio>
#include <fstream>
#include <string>

// Whether the system still keeps a connection to that port of this host, be it for the minute after
// its end: each takes a port of the client's.
inline bool IsConnectionLeft(int port) {
   char end[8];
   snprintf(end, sizeof end, ":%04X", static_cast<unsigned>(port));
   std::ifstream connections("/proc/net/tcp");
   for (std::string number, local, peer, rest;
        connections >> number >> local >> peer && std::getline(connections, rest);) {
      if (peer.ends_with(end)) {
         return true;
      }
   }
   return false;
}
