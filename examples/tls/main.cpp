// Sends back what it gets over TLS, and talks to such a server.
// Usage: tls serve PORT CERT KEY [--client-ca FILE]
//           until SIGINT or SIGTERM; the line "cert" asks the client who it is
//        tls connect HOST PORT [--ca FILE] [--name N] [--thumbprint T]
//           lines from standard input, answers to standard output
// All files are PEM.

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iostream>
#include <map>
#include <string>
#include <vector>

#include "tarvex/tarvex.h"

using namespace Tarvex;
using System::Stream;

namespace {

// One caller of the server: reads, writes the same, reads again. The operation in progress holds
// it, so it lives as long as there is something to do.
class Caller : public ObjectImpl {
public:
   Caller(Stream* stream, std::string clientCa)
         : _stream(dynamic_cast<Ssl::SSLStream*>(stream)), _clientCa(std::move(clientCa)) {}

   void Read() { Read(1); }

private:
   // The answer to what is read begins when this many things have happened, the read among them.
   void Read(int things) {
      _awaited = things;
      _stream->AsyncRead(_buffer, sizeof _buffer,
                         [self = Ref<Caller>(this)](Stream*, Exception* error, int32_t length) {
                            if (!error && length > 0) {
                               self->_text.assign(self->_buffer, length);
                               self->Answer();
                            } else {
                               self->_stream->Close();
                            }
                         });
   }

   void Answer() {
      if (--_awaited > 0) {
         return;
      }
      if (_text == "cert\n" || _text == "cert\r\n") {
         AskForName();
      } else {
         Write(_text, [this] { Read(); });
      }
   }

   // The client's certificate comes with what the server reads, so the next read starts at once. It
   // ends with the next line, or with the connection of a client that refuses.
   void AskForName() {
      Read(2);
      _stream->AsyncRenegotiate(_clientCa, nullptr, [self = Ref<Caller>(this)](Exception* error) {
         if (error) {
            fprintf(stderr, "%s\n", error->what());
            self->_stream->Close();
            return;
         }
         self->_name = self->GetClientName() + '\n';
         self->Write(self->_name, [self] { self->Answer(); });
      });
   }

   void Write(const std::string& text, const Functor<void>& next) {
      _stream->AsyncWrite(text.data(), static_cast<int32_t>(text.size()),
                          [self = Ref<Caller>(this), next](Stream*, Exception* error) {
                             if (!error) {
                                next();
                             } else {
                                self->_stream->Close();
                             }
                          });
   }

   std::string GetClientName() {
      Ref<System::BindingInfo> local, peer;
      _stream->GetNativeObject(typeid(System::SSLBindingInfo), local, peer);
      auto* const client = dynamic_cast<System::SSLBindingInfo*>(peer.Get());
      if (!client) {
         return "nobody";
      }
      return client->GetSubject() + (client->IsTrusted() ? " (trusted)" : " (not trusted)");
   }

   const Ref<Ssl::SSLStream> _stream;
   const std::string _clientCa;
   std::atomic<int> _awaited{0};
   std::string _text, _name;
   char _buffer[4096];
};

void AcceptNext(System::ServerSocket* server, const std::string& clientCa) {
   server->AsyncAccept(
         [clientCa](System::ServerSocket* socket, Exception* error) {
            // Without an exception, or with one that passes: the server was not closed.
            if (!dynamic_cast<CanceledException*>(error) &&
                !dynamic_cast<InvalidStateException*>(error)) {
               AcceptNext(socket, clientCa);
            }
         },
         [clientCa](Stream* stream, Exception* error) {
            if (!error) {
               Ref<Caller>(new Caller(stream, clientCa))->Read();
            } else {
               fprintf(stderr, "%s\n", error->what());
            }
         });
}

void Serve(int port, const std::string& certificateFile, const std::string& keyFile,
           const std::string& clientCa, const sigset_t& endSignals) {
   Ref<Crypto::Certificate> certificate;
   Crypto::CreateCertificate(certificateFile, "", certificate);
   Ref<Crypto::PrivateKey> key;
   Crypto::CreatePrivateKey(keyFile, "", key);
   Ref<Crypto::KeyStore> identity;
   Crypto::CreateKeyStore(key.Get(), certificate.Get(), {}, identity);
   Ref<Ssl::SSLContext> context;
   Ssl::CreateSSLContext(identity.Get(), false, context);

   Ref<System::TCPServerSocket> socket;
   System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
   socket->Bind("", port);
   Ref<System::ServerSocket> server;
   context->CreateSSLServerSocket(socket.Get(), server);
   AcceptNext(server.Get(), clientCa);
   int signal = 0;
   sigwait(&endSignals, &signal);
   server->Close();
}

void Connect(const std::string& host, int port, std::map<std::string, std::string>& options) {
   std::vector<Ref<Crypto::Certificate>> trusted;
   if (options.contains("--ca")) {
      Crypto::CreateCertificate(options["--ca"], "", trusted.emplace_back());
   }
   Ref<Crypto::KeyStore> identity;
   Crypto::CreateKeyStore(nullptr, nullptr, trusted, identity);
   Ref<Ssl::SSLContext> context;
   Ssl::CreateSSLContext(identity.Get(), false, context);

   Ref<System::TCPClientSocket> socket;
   System::GetSystemFactorySafe()->CreateTCPClientSocket(socket);
   socket->Connect(host, port);
   Ref<Ssl::SSLStream> stream;
   context->CreateSSLStream(socket.Get(), stream);
   const bool pinned = options.contains("--thumbprint") && !options.contains("--name");
   stream->ClientHandshake(options.contains("--name") ? options["--name"]
                           : pinned                   ? ""
                                                      : host,
                           options["--thumbprint"]);

   char buffer[4096];
   for (std::string line; std::getline(std::cin, line);) {
      line += '\n';
      stream->Write(line.data(), static_cast<int32_t>(line.size()));
      for (char last = 0; last != '\n';) {
         const int32_t length = stream->Read(buffer, sizeof buffer);
         if (length == 0) {
            throw IOException("The server has closed the connection");
         }
         fwrite(buffer, 1, length, stdout);
         last = buffer[length - 1];
      }
      fflush(stdout);
   }
   stream->Close();
}

}  // namespace

int main(int argc, char** argv) {
   // Before any thread starts: all inherit it, so that only sigwait above takes these signals.
   sigset_t endSignals;
   sigemptyset(&endSignals);
   sigaddset(&endSignals, SIGINT);
   sigaddset(&endSignals, SIGTERM);
   const bool serves = argc >= 5 && strcmp(argv[1], "serve") == 0;
   const bool connects = argc >= 4 && strcmp(argv[1], "connect") == 0;
   if (serves) {
      pthread_sigmask(SIG_BLOCK, &endSignals, nullptr);
   }
   try {
      const int given = serves ? 5 : 4;
      if ((!serves && !connects) || (argc - given) % 2 != 0) {
         throw InvalidArgumentException(
               "Usage: tls serve PORT CERT KEY [--client-ca FILE] |\n"
               "       tls connect HOST PORT [--ca FILE] [--name N] [--thumbprint T]");
      }
      std::map<std::string, std::string> options;
      for (int i = given; i < argc; i += 2) {
         options[argv[i]] = argv[i + 1];
      }
      Ref<Service::Config> config;
      Ref<Service::Config::View> settings;
      Service::CreateScratchConfig(config);
      config->GetRootView(settings);
      settings->Set("log/level", "warning");
      settings->Set("log/outputToFiles", false);
      settings->Set("log/outputToConsole", serves);  // a client's answers go there
      Service::InitApp(config.Get());
      Ssl::InitSSL("");
      if (serves) {
         Serve(atoi(argv[2]), argv[3], argv[4], options["--client-ca"], endSignals);
      } else {
         Connect(argv[2], atoi(argv[3]), options);
      }
   } catch (const std::exception& error) {
      fprintf(stderr, "%s\n", error.what());
      System::QuickExit(1);
   }
   Service::GetApp()->Shutdown();
}
