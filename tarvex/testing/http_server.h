/*
 * Runs an HTTP server inside the test process and lets each test decide its answers by path. A
 * test registers functions with On, calls Start, and then talks to the port through a raw
 * connection. GET, POST and HEAD all lead to the same lookup in the handler's map, so an answer
 * that cares about the method must look at the request itself.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/core/system_factory.h"
#include "tarvex/http/server/http_svc_impl.h"
#include "tarvex/http/server/request_handler_mixin.h"
#include "tarvex/testing/free_port.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/raw_connection.h"

// An HTTP server for tests, and a client that sees every byte.
namespace HttpTesting {

using namespace Tarvex;
using namespace Tarvex::Http;

// Answers as the path says.
class TestHandler : public ObjectImpl, public RequestHandlerMixin {
public:
   using Answer = std::function<void(Request*, Response*)>;

   void HandleGet(Request* request, Response* response) override { Handle(request, response); }
   void HandlePost(Request* request, Response* response) override { Handle(request, response); }
   void HandleHead(Request* request, Response* response) override { Handle(request, response); }
   void AddUrlHandler(const std::string& path, const UrlHandler& handler) override {
      answers[path] = handler;
   }
   void RemoveUrlHandler(const std::string&) override {}
   bool FindUrlHandler(const std::string&, UrlHandler&) override { return false; }

   // Read without a lock while requests are handled, so fill it before sending any.
   std::map<std::string, Answer> answers;

private:
   void Handle(Request* request, Response* response) {
      const std::string target = request->GetRawURI();
      // The query is cut off: "/small?x=1" looks up "/small". Without a question mark, find gives
      // npos and substr keeps the whole target. A path nobody registered makes at() throw.
      answers.at(target.substr(0, target.find('?')))(request, response);
   }
};

using Client = RawConnection;

// Without the date, which changes.
inline std::string Undated(std::string text) {
   for (size_t at; (at = text.find("Date: ")) != text.npos;) {
      // The 2 takes the line's own CRLF along, so no blank line is left to look like the end of
      // the headers.
      text.erase(at, text.find("\r\n", at) + 2 - at);
   }
   return text;
}

class HttpServerTest : public testing::Test {
protected:
   HttpServerTest() { JoinPool(); }
   ~HttpServerTest() override {
      // Null when a test never called Start.
      if (_service) {
         _service->Stop();
      }
   }

   // The requests go to _handler, unless another one is given.
   void Start(Service::Config::View* settings = nullptr, RequestHandler* handler = nullptr) {
      Ref<System::TCPServerSocket> socket;
      System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
      _port = FindFreePort();
      socket->Bind("127.0.0.1", _port);
      _service = MakeRef<HttpSvcImpl>(socket.Get(), nullptr, settings,
                                      std::vector<ResponseHeaderDefinition>());
      // Set before Start, so the first request already finds its handler.
      _service->SetDefaultRequestHandler(handler ? handler : _handler.Get());
      _service->Start();
   }

   void On(const std::string& path, TestHandler::Answer answer) {
      // A second answer for the same path replaces the first.
      _handler->answers[path] = std::move(answer);
   }

   static void Write(Response* response, const std::string& text) {
      response->Write(text.data(), static_cast<int32_t>(text.size()));
   }

   // Sends it and reads to the end of the connection.
   std::string Exchange(const std::string& text) {
      // The request must lead the server to close, as with "Connection: close"; otherwise the read
      // runs into the connection's timeout and " RESET" is appended.
      Client client(_port);
      client.Send(text);
      return Undated(client.ReadAll());
   }

   // Made with the fixture, so On works before Start.
   Ref<TestHandler> _handler{new TestHandler};
   Ref<HttpSvc> _service;
   int _port = 0;
};

}  // namespace HttpTesting
