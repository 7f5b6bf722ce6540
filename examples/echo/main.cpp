// Sends back what it gets, and talks to such a server.
// Usage: echo serve PORT | PIPE     until SIGINT or SIGTERM
//        echo connect HOST PORT     lines from standard input, answers to standard output

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iostream>
#include <string>

#include "tarvex/tarvex.h"

using namespace Tarvex;
using System::Stream;

namespace {

// One caller of the server: reads, writes the same, reads again. The operation in progress holds
// it, so it lives as long as there is something to do.
class Caller : public ObjectImpl {
public:
   explicit Caller(Stream* stream) : _stream(stream) {}

   void Read() {
      _stream->AsyncRead(_buffer, sizeof _buffer,
                         [self = Ref<Caller>(this)](Stream*, Exception* error, int32_t length) {
                            if (!error && length > 0) {
                               self->Write(length);
                            } else {
                               self->_stream->Close();
                            }
                         });
   }

private:
   void Write(int32_t length) {
      _stream->AsyncWrite(_buffer, length, [self = Ref<Caller>(this)](Stream*, Exception* error) {
         if (!error) {
            self->Read();
         } else {
            self->_stream->Close();
         }
      });
   }

   const Ref<Stream> _stream;
   char _buffer[4096];
};

void AcceptNext(System::ServerSocket* server) {
   server->AsyncAccept([](System::ServerSocket* socket, Exception* error, Stream* stream) {
      if (dynamic_cast<CanceledException*>(error) || dynamic_cast<InvalidStateException*>(error)) {
         return;  // the server was closed, during this accept or before it
      }
      AcceptNext(socket);
      if (!error) {
         Ref<Caller>(new Caller(stream))->Read();
      }
   });
}

// A number is a port, all else the name of a pipe, which only this user can reach; and root, by the
// path of its socket.
Ref<System::ServerSocket> CreateServer(const std::string& place) {
   System::SystemFactory* const factory = System::GetSystemFactorySafe();
   if (place.find_first_not_of("0123456789") != place.npos) {
      Ref<System::NamedPipeServer> server;
      factory->CreateNamedPipeServer(place, 0, server);
      return server;
   }
   Ref<System::TCPServerSocket> server;
   factory->CreateTCPServerSocket(server);
   server->Bind("", atoi(place.c_str()));
   return server;
}

void Serve(const std::string& place, const sigset_t& endSignals) {
   const Ref<System::ServerSocket> server = CreateServer(place);
   AcceptNext(server.Get());
   int signal = 0;
   sigwait(&endSignals, &signal);
   server->Close();
}

void Connect(const char* host, int port) {
   Ref<System::TCPClientSocket> socket;
   System::GetSystemFactorySafe()->CreateTCPClientSocket(socket);
   socket->Connect(host, port);
   char buffer[4096];
   for (std::string line; std::getline(std::cin, line);) {
      line += '\n';
      // In pieces that fit on the way: the server reads on only when its answers are read.
      for (size_t answered = 0; answered < line.size();) {
         const size_t piece = std::min(line.size() - answered, sizeof buffer);
         socket->Write(&line[answered], static_cast<int32_t>(piece));
         for (const size_t end = answered + piece; answered < end;) {
            const int32_t length = socket->Read(buffer, sizeof buffer);
            if (length == 0) {
               throw IOException("The server has closed the connection");
            }
            fwrite(buffer, 1, length, stdout);
            answered += length;
         }
      }
      fflush(stdout);
   }
   socket->Close();
}

}  // namespace

int main(int argc, char** argv) {
   // Before any thread starts: all inherit it, so that only sigwait above takes these signals.
   sigset_t endSignals;
   sigemptyset(&endSignals);
   sigaddset(&endSignals, SIGINT);
   sigaddset(&endSignals, SIGTERM);
   const bool serves = argc == 3 && strcmp(argv[1], "serve") == 0;
   const bool connects = argc == 4 && strcmp(argv[1], "connect") == 0;
   if (serves) {
      pthread_sigmask(SIG_BLOCK, &endSignals, nullptr);
   }
   try {
      if (!serves && !connects) {
         throw InvalidArgumentException(
               "Usage: echo serve PORT | echo serve PIPE | echo connect HOST PORT");
      }
      Ref<Service::Config> config;
      Ref<Service::Config::View> settings;
      Service::CreateScratchConfig(config);
      config->GetRootView(settings);
      settings->Set("log/level", "warning");
      settings->Set("log/outputToFiles", false);
      settings->Set("log/outputToConsole", serves);  // answers go there
      Service::InitApp(config.Get());
      if (serves) {
         Serve(argv[2], endSignals);
      } else {
         Connect(argv[2], atoi(argv[3]));
      }
   } catch (const std::exception& error) {
      fprintf(stderr, "%s\n", error.what());
      System::QuickExit(1);
   }
   Service::GetApp()->Shutdown();
}
