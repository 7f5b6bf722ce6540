#pragma once

#include <string>

#include "tarvex/core/logger.h"
#include "tarvex/http/server/request_handler.h"

namespace Tarvex::Http {

// Reads the rest of the request's body, unless the client waits with it or `bodyDone`, then answers
// 400 and logs a warning. The logger may be null.
TARVEX_API void UnimplementedRequestHandler(Request* request, Response* response,
                                            const std::string& method, Service::Logger* logger,
                                            bool bodyDone);

// The base of handlers that serve some methods only: refuses all. HandleHead may call HandleGet, of
// whose answer the client gets the head alone. Define the three functions for single paths as
// empty, with false from FindUrlHandler.
class TARVEX_API RequestHandlerMixin : public virtual RequestHandler {
public:
   void HandleDelete(Request* request, Response* response) override;
   void HandlePost(Request* request, Response* response) override;
   void HandleHead(Request* request, Response* response) override;
   void HandleGet(Request* request, Response* response) override;
   void HandlePut(Request* request, Response* response) override;

protected:
   // With the default logger, if there is one already.
   RequestHandlerMixin() : RequestHandlerMixin(Service::Logger::sDefaultLogger) {}
   explicit RequestHandlerMixin(Service::Logger* logger) : _logger(logger) {}
   ~RequestHandlerMixin() = default;

   // Before the handler is registered.
   void SetLogger(Service::Logger* logger) { _logger = logger; }
   Service::Logger* GetLogger() const { return _logger.Get(); }

private:
   Ref<Service::Logger> _logger;
};

class TARVEX_API RequestHandlerMixinEx : public RequestHandlerMixin,
                                         public virtual RequestHandlerEx {
public:
   void HandleOptions(Request* request, Response* response) override;
   void HandlePatch(Request* request, Response* response) override;

protected:
   using RequestHandlerMixin::RequestHandlerMixin;
   ~RequestHandlerMixinEx() = default;
};

}  // namespace Tarvex::Http
