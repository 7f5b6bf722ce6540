/*
 * Refuses requests whose method a handler does not serve. The handlers' methods pass their
 * method's name to one function, which runs twice unless the client holds its body back: first to
 * start discarding the body, then from the callback, with bodyDone, to log and answer.
 */
#include "tarvex/http/server/request_handler_mixin.h"

#include "tarvex/http/server/discard_body.h"

namespace Tarvex::Http {

namespace {

using Service::Logger;

constexpr const char* kFunctionName = "Tarvex::Http::UnimplementedRequestHandler";

}  // namespace

void UnimplementedRequestHandler(Request* request, Response* response, const std::string& method,
                                 Logger* logger, bool bodyDone) {
   if (!bodyDone && !request->IsExpect100Continue()) {
      // The answer comes later, so the callback keeps the response and the logger alive and has
      // its own copy of method, which the caller made from a literal for this call alone. A failed
      // read is not looked at: the 400 is tried all the same.
      DiscardBody(request, [keptResponse = Ref<Response>(response), method,
                            keptLogger = Ref<Logger>(logger)](Request* source, Exception*) {
         UnimplementedRequestHandler(source, keptResponse.Get(), method, keptLogger.Get(), true);
      });
      return;
   }
   // The address is looked up only when the message will be logged.
   if (logger && logger->IsLevel(Logger::kVerbose)) {
      std::string client;
      request->GetClientAddress(client);
      LogTo(logger, Logger::kVerbose,
            "%1: HTTP method %2 not supported for URI %3. Request from %4.", kFunctionName, method,
            request->GetURI(), client);
   }
   // An Exception from sending ends here, even without a logger. Anything else that is thrown goes
   // on to the caller.
   try {
      response->SendStatus(ResponseCode::BadRequest);
   } catch (const Exception& exception) {
      if (logger) {
         LogTo(logger, Logger::kError, "%1: error sending response '%2'", kFunctionName,
               &exception);
      }
   }
}

void RequestHandlerMixin::HandleDelete(Request* request, Response* response) {
   UnimplementedRequestHandler(request, response, "DELETE", _logger.Get(), false);
}

void RequestHandlerMixin::HandlePost(Request* request, Response* response) {
   UnimplementedRequestHandler(request, response, "POST", _logger.Get(), false);
}

void RequestHandlerMixin::HandleHead(Request* request, Response* response) {
   UnimplementedRequestHandler(request, response, "HEAD", _logger.Get(), false);
}

void RequestHandlerMixin::HandleGet(Request* request, Response* response) {
   UnimplementedRequestHandler(request, response, "GET", _logger.Get(), false);
}

void RequestHandlerMixin::HandlePut(Request* request, Response* response) {
   UnimplementedRequestHandler(request, response, "PUT", _logger.Get(), false);
}

void RequestHandlerMixinEx::HandleOptions(Request* request, Response* response) {
   UnimplementedRequestHandler(request, response, "OPTIONS", GetLogger(), false);
}

void RequestHandlerMixinEx::HandlePatch(Request* request, Response* response) {
   UnimplementedRequestHandler(request, response, "PATCH", GetLogger(), false);
}

}  // namespace Tarvex::Http
