/*
 * Runs an HTTP server behind TLS on the loopback interface and drives it with the project's own
 * client. For each test the fixture makes certificates, wraps a listening socket in TLS and starts
 * a service whose default handler echoes bodies and whose "/file" handler serves the test's
 * folder. A test then either makes an agent for a server name and passes it to Send, which returns
 * the whole response body, or connects without TLS to provoke a failure that it looks for in the
 * log.
 */
#include <gtest/gtest.h>

#include "tarvex/core/system_factory.h"
#include "tarvex/http/client/user_agent.h"
#include "tarvex/http/server/document_handler.h"
#include "tarvex/http/server/http_svc.h"
#include "tarvex/http/server/request_handler_mixin.h"
#include "tarvex/http/server/send_file.h"
#include "tarvex/ssl/ssl_context.h"
#include "tarvex/ssl/ssl_exceptions.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/certificates.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/free_port.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/raw_connection.h"
#include "tarvex/testing/tls_context.h"
#include "tarvex/testing/wait_until.h"

namespace Tarvex::Http {
namespace {

// Sends the body back behind the method's number.
class EchoHandler : public ObjectImpl, public RequestHandlerMixin {
public:
   void HandleGet(Request* request, Response* response) override { Echo(request, response); }
   void HandlePost(Request* request, Response* response) override { Echo(request, response); }
   void HandlePut(Request* request, Response* response) override { Echo(request, response); }
   void HandleDelete(Request* request, Response* response) override { Echo(request, response); }
   void AddUrlHandler(const std::string&, const UrlHandler&) override {}
   void RemoveUrlHandler(const std::string&) override {}
   bool FindUrlHandler(const std::string&, UrlHandler&) override { return false; }

private:
   static void Echo(Request* request, Response* response) {
      // This goes out before the first Read, since such a client may hold its body back until it
      // is told to continue.
      if (request->IsExpect100Continue()) {
         response->SendContinue();
      }
      std::string body = std::to_string(request->GetMethod()) + ":";
      char buffer[10'000];
      for (int32_t count; (count = request->Read(buffer, sizeof buffer)) > 0;) {
         body.append(buffer, count);
      }
      response->Write(body.data(), static_cast<int32_t>(body.size()));
      response->Complete();
   }
};

// Our client and our server, with TLS between them.
class HttpsTest : public FolderTest {
protected:
   HttpsTest() {
      JoinPool();
      // The root comes first because the server's certificate names it as issuer.
      MakeCertificate(_folder, "root", {.subject = "/CN=Root", .authority = true});
      MakeCertificate(_folder, "server",
                      {.issuer = "root", .extensions = {"subjectAltName=DNS:a.test"}});
      Ref<System::TCPServerSocket> socket;
      System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
      _port = FindFreePort();
      socket->Bind("127.0.0.1", _port);
      Ref<System::ServerSocket> secured;
      MakeTlsContext(Path("server"))->CreateSSLServerSocket(socket.Get(), secured);
      CreateHttpSvc(secured.Get(), nullptr, {}, _service);
      _service->SetDefaultRequestHandler(MakeRef<EchoHandler>().Get());
      CreateHTTPDocRequestHandler(_folder, {}, _files);
      _service->SetRequestHandler("/file", _files.Get());
      _service->Start();
   }
   // Stops the service while the members that its handlers use still exist. A test may have
   // stopped it already, so Stop has to bear a second call.
   ~HttpsTest() override { _service->Stop(); }

   Ref<UserAgent> MakeAgent(const std::string& peerName) const {
      const Ref<Ssl::SSLContext> context = MakeTlsContext("");
      context->LoadVerifyLocations(Path("root.crt"), "");
      Ref<ConnectionSpec> spec;
      CreateTCPConnectionSpec("127.0.0.1", _port, false, spec);
      // The TCP spec goes in and the TLS spec comes out through the same variable. The name to
      // verify is given apart from the address, so "a.test" needs no name lookup.
      CreateSSLConnectionSpec(spec.Get(), context.Get(), peerName, "", spec);
      Ref<HttpConnectionPool> pool;
      CreateHttpConnectionPool(20, 900'000'000, 20, pool);
      Ref<UserAgent> agent;
      CreateHttpUserAgent(spec.Get(), nullptr, pool.Get(), agent);
      return agent;
   }

   int _port = 0;
   Ref<RequestHandler> _files;
   Ref<HttpSvc> _service;
};

std::string Send(UserAgent* agent, HttpMethod method, const std::string& body, bool expects,
                 const char* path = "/") {
   Ref<ClientRequest> request;
   CreateHttpRequest(method, path, request);
   if (expects) {
      request->SetField("Expect", "100-continue");
   }
   if (!body.empty()) {
      request->Write(body.data(), static_cast<int32_t>(body.size()));
   }
   Ref<ClientResponse> response;
   agent->SendRequest(request.Get(), response);
   std::string answer;
   char buffer[10'000];
   // A count of 0 does not end this loop, unlike the one in the handler; only a negative count
   // does.
   for (int32_t count; (count = response->Read(buffer, sizeof buffer)) >= 0;) {
      answer.append(buffer, count);
   }
   response->Close();
   return answer;
}

TEST_F(HttpsTest, CarriesRequestsOfEveryKindOneAfterTheOther) {
   // One agent serves all the requests, so a later one can meet a connection that an earlier one
   // left behind.
   const Ref<UserAgent> agent = MakeAgent("a.test");
   // The 3000 bytes fit into one 10,000-byte buffer, while 2,000,000 need at least 200 reads on
   // each side.
   const struct {
      HttpMethod method;
      size_t size;
      bool expects;
   } requests[] = {{HTTP_METHOD_GET, 0, false},
                   {HTTP_METHOD_DELETE, 3000, false},
                   {HTTP_METHOD_PUT, 3000, true},
                   {HTTP_METHOD_POST, 2'000'000, false},
                   {HTTP_METHOD_GET, 0, false}};
   for (const auto& [method, size, expects] : requests) {
      const std::string body(size, 'b');
      // Comparing inside EXPECT_TRUE keeps a failure from printing two million characters.
      EXPECT_TRUE(Send(agent.Get(), method, body, expects) == std::to_string(method) + ":" + body)
            << method;
   }
   Ref<System::BindingInfo> local, peer;
   agent->GetBindingInfo(typeid(System::SSLBindingInfo), local, peer);
   ASSERT_TRUE(peer);
   EXPECT_TRUE(dynamic_cast<System::SSLBindingInfo&>(*peer).IsTrustedAndHostMatched());
}

TEST_F(HttpsTest, SendsAFileFromEndToEnd) {
   std::string text;
   // Running numbers make a lost or swapped block show. The last one added is 42221, which brings
   // the text to exactly 200,000 characters.
   for (int i = 0; text.size() < 200'000; ++i) {
      text += std::to_string(i);
   }
   Put("file", text);
   // Also when a host ends the response, as it may without TLS.
   _files->AddUrlHandler("/file/own", [this](Request*, Response* response) {
      SendFile(Path("file"), response);
      response->Complete();
   });
   for (const char* target : {"/file", "/file/own"}) {
      // A new agent for each target brings its own pool, so the two share no connection.
      EXPECT_TRUE(Send(MakeAgent("a.test").Get(), HTTP_METHOD_GET, "", false, target) == text)
            << target;
   }
}

TEST_F(HttpsTest, TellsOfAClientThatFailsInOneVerboseLineWithItsAddress) {
   const CapturedLog log;
   const auto getLines = [&log](const std::string& part) {
      std::vector<std::string> lines = log.Lines();
      std::erase_if(lines, [&](const std::string& line) { return line.find(part) == line.npos; });
      return lines;
   };
   int client = 2;
   for (const char* text : {"", "GET / HTTP/1.1\r\n\r\n"}) {
      const std::string address = "127.0.0." + std::to_string(client);
      RawConnection(_port, client++).Send(text);
      // The server logs on its own time, hence the wait; the assertion also guarantees that
      // element 0 exists below.
      ASSERT_TRUE(WaitUntil([&] { return !getLines(address).empty(); }));
      EXPECT_TRUE(getLines(address)[0].starts_with("verbose ")) << getLines(address)[0];
   }
   // Stopping first puts whatever the service logs on its way down under the check too.
   _service->Stop();
   for (const std::string& line : log.Lines()) {
      EXPECT_FALSE(line.starts_with("error ") || line.starts_with("warning ")) << line;
   }
}

TEST_F(HttpsTest, SendsNothingToAServerWithAnotherName) {
   // The certificate names only "a.test", so verification fails and the exception passes out
   // through Send.
   EXPECT_THROW(Send(MakeAgent("b.test").Get(), HTTP_METHOD_GET, "", false),
                Ssl::SSLVerifyException);
}

}  // namespace
}  // namespace Tarvex::Http
