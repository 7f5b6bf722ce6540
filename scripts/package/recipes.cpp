// Runs the functions of docs/recipes.md, which check-package takes out of the page.

#include <cstdio>
#include <fstream>

#include "tarvex/tarvex.h"

using namespace Tarvex;

namespace {

Service::StaticLogger echoLog("Echo");
Service::StaticLogger webLog("Web");

// A form without a "name" field is answered with "Hello " alone, since operator[] then adds an
// empty value; that is also why the map is not const.
void AnswerForm(std::map<std::string, std::string>& fields, Http::Response* response) {
   const std::string text = "Hello " + fields["name"];
   response->Write(text.data(), static_cast<int32_t>(text.size()));
   response->Complete();
}

// Two users are accepted, so that TryHttp can replace one login by another.
bool IsPassword(const std::string& user, const std::string& password) {
   return (user == "ann" || user == "bob") && password == "secret";
}

void Echo(const Ref<System::Stream>& stream);

#include "recipes.h"

constexpr char kAnn[] = "Basic YW5uOnNlY3JldA==";
constexpr char kBob[] = "Basic Ym9iOnNlY3JldA==";
constexpr char kLog[] = "growing.log";

Ref<Http::UserAgent> self;    // asks this process's server
Ref<Http::UserAgent> nobody;  // asks a port that is closed

// Answers each path by a recipe.
class Recipes : public ObjectImpl, public Http::RequestHandlerMixin {
public:
   // The path is not looked at: each POST is taken as a form. ReadForm gets references of its own
   // instead of the raw pointers.
   void HandlePost(Http::Request* request, Http::Response* response) override {
      ReadForm(Ref<Http::Request>(request), Ref<Http::Response>(response));
   }

   void HandleGet(Http::Request* request, Http::Response* response) override {
      const std::string path = request->GetURI();
      if (path == "/log") {
         ShowLog(kLog, response);
      } else if (path == "/relay") {
         // self is also the agent that Send uses, so the inner request for /user can go out with
         // the session cookie of the latest login. TryHttp therefore expects the user's name here,
         // not "nobody".
         Relay(self.Get(), "/user", response);
      } else if (path == "/nobody") {
         Relay(nobody.Get(), "/", response);
      } else if (path == "/user") {
         SendUser(request, response);
      } else {
         // Any path without a recipe of its own ends up here, /login among them. Only /logout sets
         // the last argument.
         LogIn(request, response, path == "/logout");
      }
   }

   void AddUrlHandler(const std::string&, const Http::UrlHandler&) override {}
   void RemoveUrlHandler(const std::string&) override {}
   bool FindUrlHandler(const std::string&, Http::UrlHandler&) override { return false; }

private:
   // The user stays null both when there is no session and when the session has no login data, so
   // both are answered with "nobody".
   static void SendUser(Http::Request* request, Http::Response* response) {
      Ref<Session> session;
      Ref<SessionAuthData> user;
      if (Http::ResolveSession(request, "session", response, session) != Http::NoSession) {
         session->GetAuthData(user);
      }
      const std::string name = user ? user->GetUserName() : "nobody";
      response->Write(name.data(), static_cast<int32_t>(name.size()));
      response->Complete();
   }
};

int failures = 0;

// A mismatch is counted and the run goes on, so one run shows all failures; main turns the count
// into the exit code. Texts are cut to 200 characters because one of them has 300,000.
void Expect(const std::string& what, const std::string& expected, const std::string& found) {
   if (found != expected) {
      fprintf(stderr, "%s: \"%s\" instead of \"%s\"\n", what.c_str(), found.substr(0, 200).c_str(),
              expected.substr(0, 200).c_str());
      ++failures;
   }
}

// Returns with the body still unread, so that a caller can fetch it piece by piece, as TryHttp
// does with the log. All requests go through self and so share its cookies.
Ref<Http::ClientResponse> Send(Http::HttpMethod method, const std::string& path,
                               const std::string& body = "", const char* credentials = "") {
   Ref<Http::ClientRequest> request;
   Http::CreateHttpRequest(method, path, request);
   if (*credentials) {
      request->SetField("Authorization", credentials);
   }
   if (!body.empty()) {
      request->Write(body.data(), static_cast<int32_t>(body.size()));
   }
   Ref<Http::ClientResponse> response;
   self->SendRequest(request.Get(), response);
   return response;
}

// The status, and the first bytes of the body: all, or as many as are asked for.
std::string Read(const Ref<Http::ClientResponse>& response, size_t size = 1000) {
   std::string text = std::to_string(response->GetStatus().code) + " ";
   char buffer[1000];
   // The limit counts the status prefix too: with "200 " and a size of 6, end is 10 and the first
   // call asks for 6 bytes. Asking for no more than what is left keeps later bytes in the response
   // for the next Read. A size above 1000 could overrun the buffer; a size of 0 reads nothing and
   // gives the status alone.
   for (const size_t end = text.size() + size; text.size() < end;) {
      const int32_t length = response->Read(buffer, static_cast<int32_t>(end - text.size()));
      if (length < 0) {
         break;
      }
      text.append(buffer, length);
   }
   return text;
}

std::string Get(const std::string& path, const char* credentials = "") {
   return Read(Send(Http::HTTP_METHOD_GET, path, "", credentials));
}

std::string GetSessionCookie() {
   Ref<Http::Cookie> cookie;
   return self->GetCookieStore()->GetCookie("session", cookie) ? cookie->GetValue() : "none";
}

void AppendToLog(const char* line) {
   // The temporary stream is closed at the end of the statement, so the line is in the file before
   // the next request looks for it.
   std::ofstream(kLog, std::ios::app) << line;
}

int32_t BindFreePort(Ref<System::TCPServerSocket>& server) {
   // The process ID spreads the starting points of parallel runs over 20000 to 29999: process
   // 12345 begins at 22345. A taken port leads to the next one with a fresh socket; any other
   // exception goes to the caller.
   for (int32_t port = 20'000 + getpid() % 10'000;; ++port) {
      System::GetSystemFactorySafe()->CreateTCPServerSocket(server);
      try {
         server->Bind("127.0.0.1", port);
         return port;
      } catch (const ResourceInUseException&) {
      }
   }
}

Ref<Http::UserAgent> MakeAgent(int32_t port) {
   Ref<Http::ConnectionSpec> spec;
   Http::CreateTCPConnectionSpec("127.0.0.1", port, false, spec);
   Ref<Http::UserAgent> agent;
   Http::CreateHttpUserAgent(spec.Get(), agent);
   return agent;
}

// The order matters, because self keeps the session cookie from one request to the next: each
// /user answer depends on the logins and logouts before it.
void TryHttp() {
   Expect("A form", "200 Hello Ann Lee",
          Read(Send(Http::HTTP_METHOD_POST, "/form", "name=Ann+Lee&age=30")));
   Expect("A long form", "413 ",
          Read(Send(Http::HTTP_METHOD_POST, "/form", std::string(200'000, 'x'))));

   AppendToLog("first\n");
   // One response is read twice. The 6 bytes of "first\n" come first, then the 7 of "second\n",
   // which were appended while the response was open. Read puts the status before each piece.
   const Ref<Http::ClientResponse> log = Send(Http::HTTP_METHOD_GET, "/log");
   Expect("A log", "200 first\n", Read(log, 6));
   AppendToLog("second\n");
   Expect("A log that has grown", "200 second\n", Read(log, 7));
   log->Close();

   Expect("Before the login", "200 nobody", Get("/user"));
   Expect("A wrong password", "401 ", Get("/login"));
   Expect("The login", "200 ", Get("/login", kAnn));
   Expect("Behind the login", "200 ann", Get("/user"));
   // Logging in again as the same user must keep the session, so the cookie has to be equal before
   // and after.
   const std::string cookie = GetSessionCookie();
   Expect("A login that is repeated", "200 ", Get("/login", kAnn));
   Expect("Its cookie", cookie, GetSessionCookie());
   Expect("The login of another user", "200 ", Get("/login", kBob));
   Expect("Behind it", "200 bob", Get("/user"));
   Expect("The next login", "200 ", Get("/login", kAnn));
   Expect("Another server's answer", "200 ann", Get("/relay"));
   // Size 0 leaves the body out of the comparison, so only the status counts.
   Expect("A server that is not there", "502 ", Read(Send(Http::HTTP_METHOD_GET, "/nobody"), 0));
   Expect("The logout", "200 ", Get("/logout"));
   Expect("Behind the logout", "200 nobody", Get("/user"));
}

void TryEcho() {
   Ref<System::TCPServerSocket> server;
   const int32_t port = BindFreePort(server);
   AcceptNext(server.Get());
   Ref<System::TCPClientSocket> client;
   System::GetSystemFactorySafe()->CreateTCPClientSocket(client);
   client->Connect("127.0.0.1", port);
   client->Write("hello", 5);
   char buffer[5];
   int32_t length = 0;
   // TCP keeps no message borders, so the five bytes may arrive in several pieces.
   while (length < 5) {
      length += client->Read(buffer + length, 5 - length);
   }
   Expect("An echo", "hello", std::string(buffer, 5));
   server->Close();
}

// A server that begins before its certificate is there gets that, and then the next.
void TryCertificates() {
   // Both sides use a context with an empty key store: the server has no certificate yet, and the
   // client knows the expected one by its thumbprint alone.
   const auto makeContext = [] {
      Ref<Crypto::KeyStore> nobody;
      Crypto::CreateKeyStore(nullptr, nullptr, {}, nobody);
      Ref<Ssl::SSLContext> context;
      Ssl::CreateSSLContext(nobody.Get(), false, context);
      return context;
   };
   Ref<System::TCPServerSocket> socket;
   const int32_t port = BindFreePort(socket);
   Ref<System::ServerSocket> server;
   makeContext()->CreateSSLServerSocket(socket.Get(), server);
   Ref<Http::HttpSvc> service;
   Http::CreateHttpSvc(server.Get(), nullptr, {}, service);
   service->SetDefaultRequestHandler(MakeRef<Recipes>().Get());
   service->Start();
   // Called before own.crt and own.key are made by the loop below, so it has to cope with files
   // that appear later.
   KeepCertificate(server, "own.crt", "own.key", 50'000);
   // The second pass overwrites both files with a new key and certificate. Its thumbprint differs
   // from the first, so a server that still shows the old certificate cannot pass.
   for (const char* which : {"The first certificate", "A renewed certificate"}) {
      Expect("openssl", "0",
             std::to_string(system("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=localhost "
                                   "-keyout own.key -out own.crt 2>openssl.log")));
      Ref<Crypto::Certificate> expected;
      Crypto::CreateCertificate("own.crt", "", expected);
      std::string failure = "not tried";
      // The server may take up the new files late, so a failed handshake is only a reason to wait
      // and try again with a new connection. An empty text means success and ends the loop;
      // otherwise Expect prints the last error, after at most 200 tries.
      for (int i = 0; i < 200 && !failure.empty(); ++i) {
         Ref<System::TCPClientSocket> client;
         System::GetSystemFactorySafe()->CreateTCPClientSocket(client);
         client->Connect("127.0.0.1", port);
         Ref<Ssl::SSLStream> stream;
         makeContext()->CreateSSLStream(client.Get(), stream);
         try {
            stream->ClientHandshake("", expected->GetThumbprint());
            failure.clear();
         } catch (const Exception& error) {
            failure = error.what();
            System::GetThisThread()->Sleep(50'000);
         }
      }
      Expect(which, "", failure);
   }
}

}  // namespace

int main() {
   Ref<Service::Config> config;
   Ref<Service::Config::View> settings;
   Service::CreateScratchConfig(config);
   config->GetRootView(settings);
   settings->Set("log/level", "warning");
   settings->Set("log/outputToFiles", false);
   Service::InitApp(config.Get());
   Service::GetApp()->GetThreadPool()->EnlistThread();

   Ref<System::TCPServerSocket> socket, closed;
   self = MakeAgent(BindFreePort(socket));
   nobody = MakeAgent(BindFreePort(closed));
   // The socket was bound only to find a port that is free. Once it is closed nobody answers
   // there, which the /nobody path needs for its 502.
   closed->Close();
   Ref<Http::HttpSvc> service;
   Http::CreateHttpSvc(socket.Get(), nullptr, {}, service);
   service->SetDefaultRequestHandler(MakeRef<Recipes>().Get());
   service->Start();
   TryHttp();
   TryEcho();
   TryCertificates();
   // More than a Linux pipe holds by default (64 KiB), so Filter has to read cat's output while it
   // is still writing the input; otherwise both would wait for each other.
   const std::string text(300'000, 'x');
   Expect("A command's output", text, Filter({"/bin/cat", {}, {}, ""}, text));
   System::QuickExit(failures == 0 ? 0 : 1);
}
