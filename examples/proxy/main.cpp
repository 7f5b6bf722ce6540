// Puts one port in front of many services.
// Usage: proxy LINES PORT [TLS-PORT CERT KEY [CLIENT-CA]]
//           until SIGINT or SIGTERM; all files but LINES are PEM
//
// LINES holds one endpoint a line, and lines that begin with "#":
//    KIND ACTION NAMESPACE TARGET [REMOTE-NAMESPACE or THUMBPRINT]
//
//    local    PORT                            a service on this machine
//    remote   HOST:PORT [REMOTE-NAMESPACE]    one elsewhere, which may know its paths otherwise
//    tls      HOST:PORT [THUMBPRINT]          over TLS; the thumbprint stands in for a trusted name
//    pipe     NAME                            behind a named pipe, or a socket's "/path"
//    redirect http[s]://HOST[:PORT]           with the action Redirect
//    tunnel   HOST:PORT                       bytes both ways, for CONNECT and any other request
//    ticket   TEMPLATE                        a tunnel to the pipe named so, the ticket for "%1"
//
// ACTION is Allow, Reject, Redirect (to https, but for "redirect") or RequestCertificate.

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "tarvex/tarvex.h"

using namespace Tarvex;
using namespace Tarvex::Http;

namespace {

struct Address {
   std::string host;
   int32_t port;
};

Address ParseAddress(const std::string& text) {
   const size_t colon = text.rfind(':');
   if (colon == std::string::npos) {
      throw InvalidArgumentException("No port in " + text);
   }
   return {text.substr(0, colon), atoi(text.c_str() + colon + 1)};
}

EndpointSpec::Action ParseAction(const std::string& name) {
   static const std::map<std::string, EndpointSpec::Action> actions = {
         {"Allow", EndpointSpec::Allow},
         {"Reject", EndpointSpec::Reject},
         {"Redirect", EndpointSpec::Redirect},
         {"RequestCertificate", EndpointSpec::RequestCertificate},
   };
   const auto found = actions.find(name);
   if (found == actions.end()) {
      throw InvalidArgumentException("Unknown action " + name);
   }
   return found->second;
}

Ref<EndpointSpec> ParseEndpoint(const std::string& line) {
   std::string kind, actionName, name, target, more;
   std::istringstream(line) >> kind >> actionName >> name >> target >> more;
   if (target.empty()) {
      throw InvalidArgumentException("Not an endpoint: " + line);
   }
   const EndpointSpec::Action action = ParseAction(actionName);
   if (kind == "local") {
      return new LocalServiceSpec(name, action, atoi(target.c_str()));
   }
   if (kind == "pipe") {
      return new NamedPipeServiceSpec(name, action, target);
   }
   if (kind == "ticket") {
      return new TicketTunnelSpec(name, action, target);
   }
   if (kind == "redirect") {
      bool secure;
      std::string host, path;
      int port;
      ParseHttpURL(target, secure, host, port, path);
      return new ServerRedirectSpec(name, action, host, port, 301, secure);
   }
   const Address address = ParseAddress(target);
   if (kind == "remote") {
      return new RemoteServiceSpec(name, action, address.host, address.port, more, !more.empty());
   }
   if (kind == "tls") {
      return new SSLRemoteServiceSpec(name, action, address.host, address.port, "", false, more);
   }
   if (kind == "tunnel") {
      return new RemoteTunnelSpec(name, action, address.host, address.port);
   }
   throw InvalidArgumentException("Unknown kind " + kind);
}

std::vector<Ref<EndpointSpec>> ReadEndpoints(const std::string& path) {
   std::ifstream file(path);
   if (!file) {
      throw InvalidArgumentException("Cannot read " + path);
   }
   std::vector<Ref<EndpointSpec>> endpoints;
   for (std::string line; std::getline(file, line);) {
      if (line.find_first_not_of(" \t\r") != std::string::npos && line[0] != '#') {
         endpoints.push_back(ParseEndpoint(line));
      }
   }
   return endpoints;
}

// Without files it only trusts, which is enough to reach back ends.
Ref<Ssl::SSLContext> MakeContext(const char* certificateFile, const char* keyFile) {
   Ref<Crypto::Certificate> certificate;
   Ref<Crypto::PrivateKey> key;
   if (certificateFile) {
      Crypto::CreateCertificate(certificateFile, "", certificate);
      Crypto::CreatePrivateKey(keyFile, "", key);
   }
   Ref<Crypto::KeyStore> identity;
   Crypto::CreateKeyStore(key.Get(), certificate.Get(), {}, identity);
   Ref<Ssl::SSLContext> context;
   Ssl::CreateSSLContext(identity.Get(), false, context);
   return context;
}

Ref<ProxySvc> StartProxy(int port, Ssl::SSLContext* context, int httpsPort, bool useSSL,
                         ConnectionsPerEndpoint* connections,
                         const std::vector<Ref<EndpointSpec>>& endpoints) {
   Ref<System::TCPServerSocket> socket;
   System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
   socket->Bind("", port);
   Ref<ProxySvc> proxy = CreateReverseHttpProxy(Service::GetDefaultLoggerSafe(), socket.Get(),
                                                context, httpsPort, useSSL, connections);
   proxy->SetEndpoints(endpoints);
   proxy->Start();
   return proxy;
}

}  // namespace

int main(int argc, char** argv) {
   // Before any thread starts: all inherit it, so that only sigwait below takes these signals.
   sigset_t endSignals;
   sigemptyset(&endSignals);
   sigaddset(&endSignals, SIGINT);
   sigaddset(&endSignals, SIGTERM);
   pthread_sigmask(SIG_BLOCK, &endSignals, nullptr);
   try {
      const bool secure = argc == 6 || argc == 7;
      if (argc != 3 && !secure) {
         throw InvalidArgumentException("Usage: proxy LINES PORT [TLS-PORT CERT KEY [CLIENT-CA]]");
      }
      Ref<Service::Config> config;
      Ref<Service::Config::View> settings;
      Service::CreateScratchConfig(config);
      config->GetRootView(settings);
      settings->Set("log/level", "warning");
      settings->Set("log/outputToFiles", false);
      if (argc == 7) {
         settings->Set("tarvex/http/clientCAListFile", argv[6]);
      }
      Service::InitApp(config.Get());
      Ssl::InitSSL("");

      const std::vector<Ref<EndpointSpec>> endpoints = ReadEndpoints(argv[1]);
      const Ref<ConnectionsPerEndpoint> connections = MakeConnectionsPerEndpoint();
      const Ref<Ssl::SSLContext> context =
            secure ? MakeContext(argv[4], argv[5]) : MakeContext(nullptr, nullptr);
      const int httpsPort = secure ? atoi(argv[3]) : 443;
      std::vector<Ref<ProxySvc>> proxies;
      proxies.push_back(StartProxy(atoi(argv[2]), context.Get(), httpsPort, false,
                                   connections.Get(), endpoints));
      if (secure) {
         proxies.push_back(
               StartProxy(httpsPort, context.Get(), httpsPort, true, connections.Get(), endpoints));
      }
      int signal = 0;
      sigwait(&endSignals, &signal);
      for (const Ref<ProxySvc>& proxy : proxies) {
         proxy->Stop();
      }
   } catch (const std::exception& error) {
      fprintf(stderr, "%s\n", error.what());
      System::QuickExit(1);
   }
   Service::GetApp()->Shutdown();
}
