#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "tarvex/tarvex.h"

// The demo's web server: the files of a folder, and
//
//    /counters   all counters of the process, a line each
//    /echo       sends back what it gets
//    /ignore     answers without reading what it gets
//
// "http" in the configuration says where; the folder of documents is seen from the given one.
// Throws when a port cannot be had.
class WebService {
public:
   explicit WebService(const std::filesystem::path& folder);

   void Stop();

private:
   // Over TLS when there is a context.
   void Listen(const std::string& address, int32_t port, Tarvex::Ssl::SSLContext* context);

   Tarvex::Ref<Tarvex::Http::RequestHandler> _documents, _echo, _ignore;
   std::vector<Tarvex::Ref<Tarvex::Http::HttpSvc>> _services;
};
