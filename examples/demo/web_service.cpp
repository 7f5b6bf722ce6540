/*
 * Serves a folder, counters and two test paths over HTTP, and over HTTPS when a certificate
 * exists. The constructor creates the handlers first and then calls Listen for each port, so both
 * servers share the handlers and may answer before the constructor returns. An echo runs as a
 * chain of asynchronous reads and writes, while /counters and /ignore are answered in one go
 * through SendText. Listen collects the services it starts, and Stop goes through that list.
 */
#include "web_service.h"

#include "bind_port.h"

using namespace Tarvex;
using Http::Request;
using Http::Response;
using Service::Logger;

namespace {

Service::StaticLogger webLog("Web");

// Counts for /counters. What a pool thread inserts is published when its task ends.
void Count(const char* name, int64_t value) {
   PerfCounter::GetPublishedAccumulatorMap()->GetTlsMapBuilder().Insert(name, value);
}

// Complete ends the response, so whatever else the caller wants to set on it must be set before
// this call.
void SendText(Response* response, const std::string& text) {
   response->SetContentType("text/plain", "utf-8");
   response->Write(text.data(), static_cast<int32_t>(text.size()));
   response->Complete();
}

// Those that are published, and those of the thread pool.
void SendCounters(Request*, Response* response) {
   Count("Demo/CounterRequests", 1);
   const Ref<StringWriter> text = CreateStringWriter();
   PerfCounter::LwStatsBuilderImpl pool;
   Service::GetApp()->GetThreadPool()->GetStats(pool);
   pool.Serialize(text.Get());
   Ref<PerfCounter::Query> query;
   PerfCounter::GetCounterRegistry()->CreateRegexQuery("", true, query);
   PerfCounter::QueryResults results;
   query->Execute(results);
   for (const auto& [name, result] : results) {
      const std::string line = name + " " + result->_value.ToString() + "\n";
      text->Write(line.data(), static_cast<int32_t>(line.size()));
   }
   // The values change all the time, so a stored answer would be out of date.
   response->SetCacheable(false);
   SendText(response, text->GetString());
}

// Sends a body back, in pieces of 16 KB, which the response collects. It may have any length if the
// client reads while it sends: for one that sends all first, nothing goes on once the buffers on
// the way are full. No thread waits: the read or write in progress holds this object, and its end,
// on whichever thread, starts the next one.
class Echo : public ObjectImpl {
public:
   Echo(Request* request, Response* response) : _request(request), _response(response) {}

   void Start() {
      std::string type;
      if (_request->GetContentType(type)) {
         _response->SetContentType(type, "");
      }
      // Such a client may hold its body back until it hears this, so it must come before the first
      // read; otherwise both sides could wait for each other.
      if (_request->IsExpect100Continue()) {
         _response->SendContinue();
      }
      Read();
   }

private:
   void Read() {
      // A length of 0 is the end of the body and completes the response; an error closes it
      // instead, so that a partial echo isn't passed off as a whole one.
      _request->AsyncRead(_buffer, sizeof _buffer,
                          [self = Ref<Echo>(this)](Request*, Exception* error, uint64_t length) {
                             if (error) {
                                self->_response->Close();
                             } else if (length == 0) {
                                self->_response->Complete();
                             } else {
                                self->Write(length);
                             }
                          });
   }

   // The same buffer serves both directions. That works because the next read starts only when the
   // write has ended, so no bytes are overwritten while they are being sent.
   void Write(uint64_t length) {
      Count("Demo/EchoedBytes", static_cast<int64_t>(length));
      _response->AsyncWrite(_buffer, static_cast<int64_t>(length),
                            [self = Ref<Echo>(this)](Response*, Exception* error) {
                               if (!error) {
                                  self->Read();
                               }
                            });
   }

   const Ref<Request> _request;
   const Ref<Response> _response;
   char _buffer[65536];
};

// Answers all requests that may have a body with one function.
class FunctionHandler : public ObjectImpl, public Http::RequestHandlerMixin {
public:
   explicit FunctionHandler(const Http::UrlHandler& function) : _function(function) {}

   void HandleGet(Request* request, Response* response) override { _function(request, response); }
   void HandlePost(Request* request, Response* response) override { _function(request, response); }
   void HandlePut(Request* request, Response* response) override { _function(request, response); }
   // One function answers whatever path arrives, so there is no table of URLs: adding and removing
   // do nothing, and a search finds nothing.
   void AddUrlHandler(const std::string&, const Http::UrlHandler&) override {}
   void RemoveUrlHandler(const std::string&) override {}
   bool FindUrlHandler(const std::string&, Http::UrlHandler&) override { return false; }

private:
   const Http::UrlHandler _function;
};

// Null, with a warning, when there is no certificate.
Ref<Ssl::SSLContext> CreateContext(const std::string& certificateFile, const std::string& keyFile) {
   Ref<Ssl::SSLContext> context;
   if (!std::filesystem::exists(certificateFile)) {
      LogTo(webLog, Logger::kWarning, "No TLS without a certificate: %1 is missing",
            certificateFile);
      return context;
   }
   Ref<Crypto::Certificate> certificate;
   Crypto::CreateCertificate(certificateFile, "", certificate);
   Ref<Crypto::PrivateKey> key;
   Crypto::CreatePrivateKey(keyFile, "", key);
   Ref<Crypto::KeyStore> identity;
   Crypto::CreateKeyStore(key.Get(), certificate.Get(), {}, identity);
   Ssl::InitSSL("");
   Ssl::CreateSSLContext(identity.Get(), false, context);
   return context;
}

}  // namespace

WebService::WebService(const std::filesystem::path& folder)
      : _echo(new FunctionHandler([](Request* request, Response* response) {
           Count("Demo/Echoes", 1);
           // The temporary reference ends with this statement; from then on the callback of the
           // operation in progress keeps the object alive.
           MakeRef<Echo>(request, response)->Start();
        })),
        _ignore(new FunctionHandler([](Request*, Response* response) {
           Count("Demo/IgnoredRequests", 1);
           SendText(response, "ignored\n");
        })) {
   Ref<Service::Config::View> settings;
   Service::GetApp()->GetConfig()->GetRootView(settings);
   std::string documents = "www", address = "127.0.0.1";
   std::string certificate = "localhost.crt", key = "localhost.key";
   int32_t port = 8080, tlsPort = 8443;
   settings->Get("http/documents", documents);
   settings->Get("http/address", address);
   settings->Get("http/port", port);
   settings->Get("http/tlsPort", tlsPort);
   settings->Get("http/certificate", certificate);
   settings->Get("http/key", key);

   // An absolute path replaces the folder, as operator/ does: from "conf", "www" becomes
   // "conf/www", but "/srv/www" stays as it is. The names of certificate and key aren't joined
   // with the folder.
   Http::CreateHTTPDocRequestHandler(folder / documents, {}, _documents);
   // Added before Listen, since requests may arrive as soon as a service starts.
   _documents->AddUrlHandler("/counters", SendCounters);
   Listen(address, port, nullptr);
   if (const Ref<Ssl::SSLContext> context = CreateContext(certificate, key)) {
      Listen(address, tlsPort, context.Get());
   }
}

void WebService::Listen(const std::string& address, int32_t port, Ssl::SSLContext* context) {
   const Ref<System::TCPServerSocket> socket = BindPort(address, port, "http");
   // Starts as the plain socket; with a context, a TLS socket on top of it takes its place, and
   // the steps after that are the same for both.
   Ref<System::ServerSocket> server(socket);
   if (context) {
      context->CreateSSLServerSocket(socket.Get(), server);
   }
   Ref<Http::HttpSvc> service;
   Http::CreateHttpSvc(server.Get(), nullptr, Http::GetDefaultResponseHeadersDefinitions(),
                       service);
   // Gets what has no handler of its own below, which includes /counters, as that path was added
   // to _documents.
   service->SetDefaultRequestHandler(_documents.Get());
   service->SetRequestHandler("/echo", _echo.Get());
   service->SetRequestHandler("/ignore", _ignore.Get());
   service->Start();
   _services.push_back(service);
   LogTo(webLog, Logger::kInfo, "Serving %1://%2:%3/", context ? "https" : "http", address, port);
}

void WebService::Stop() {
   for (const Ref<Http::HttpSvc>& service : _services) {
      service->Stop();
   }
}
