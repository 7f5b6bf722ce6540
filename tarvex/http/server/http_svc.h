#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/core/stream.h"
#include "tarvex/http/server/request_handler.h"

namespace Tarvex::Http {

// An HTTP server on one listening socket, of whatever kind. Register handlers, then start it. Times
// are in microseconds; a negative time-out is none.
class TARVEX_API HttpSvc : public virtual Object {
public:
   // Returns also when the socket cannot listen yet, as a pipe whose name is taken or too long:
   // that is logged, and tried again each second.
   virtual void Start() = 0;
   // Closes the socket, for good, and returns at once. Requests that are being answered are
   // finished, if the process lives that long: App::Shutdown does not wait for them.
   virtual void Stop() = 0;
   // For all paths that no other handler serves. AlreadyInitializedException once it is started.
   virtual void SetDefaultRequestHandler(RequestHandler* handler) = 0;
   virtual RequestHandler* GetDefaultRequestHandler() = 0;
   // Serves the path and what lies below it: /sdk also /sdk/x and /sdk?y, never /sdkx. A path that
   // ends with "/" is only itself, and one that does not begin with "/" is never asked for.
   virtual void SetRequestHandler(const std::string& path, RequestHandler* handler) = 0;
   virtual int64_t GetReadTimeout() = 0;
   virtual int64_t GetWriteTimeout() = 0;
   virtual int64_t GetAuthenticatedReadTimeout() = 0;
   virtual int64_t GetAuthenticatedWriteTimeout() = 0;
};

// A field for every response, which the configuration may switch on or off, or give another value
// that the validator accepts ("tarvex/http/EnableXFrameOptionsHeader", "XFrameOptionsHeader").
struct ResponseHeaderDefinition {
   std::string headerName;
   std::string configName;
   bool enabled = false;
   std::string defaultValue;
   std::function<bool(const std::string&)> validator;
};

// The usual fields for security: all off, and all on. In server_settings.cpp.
TARVEX_API std::vector<ResponseHeaderDefinition> GetDefaultResponseHeadersDefinitions();
TARVEX_API std::vector<ResponseHeaderDefinition> EnableAllDefaultResponseHeadersDefinitions();

// Reads its settings from "tarvex/http" of the application's configuration. The logger may be null.
TARVEX_API void CreateHttpSvc(System::ServerSocket* socket, Service::Logger* logger,
                              const std::vector<ResponseHeaderDefinition>& headers,
                              Ref<HttpSvc>& out);

// How much responses collect before they write, for the whole process: the next responses use it. A
// size that leaves no room for data is refused with a warning.
TARVEX_API void SetBufferSize(size_t size);  // server_settings.cpp

// Waits for a request on a stream. Throws MalformedHeaderException and what the stream throws.
TARVEX_API void CreateRequest(System::Stream* stream, Ref<Request>& out);  // request_impl.cpp

}  // namespace Tarvex::Http
