/*
 * Measures handshakes per second, echo traffic and the heap that idle connections hold, first
 * through this library's TLS streams and then through Boost.Asio's. Each run starts a server on
 * the loopback address and connects clients to it, with the one certificate that GetIdentity makes
 * on first use. Handshakes run as chains of callbacks that draw on a shared counter, and a Finish
 * tells the measuring thread that the chains have ended. Echo and memory runs connect their
 * clients one by one before any load is put on them.
 */
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <boost/asio/ssl.hpp>
#include <filesystem>
#include <future>
#include <thread>

#include "tarvex/core/system_factory.h"
#include "tarvex/ssl/ssl_context.h"
#include "tarvex/testing/certificates.h"
#include "tarvex/testing/echo_load.h"
#include "tarvex/testing/few_processors.h"
#include "tarvex/testing/free_port.h"
#include "tarvex/testing/joined_pool.h"

// TLS connections to an echo server in this process, beside the same with asio's TLS streams.
// Echoes have two processors on both sides, handshakes all, with a thread for each in the baseline.
// Both sides show a P-256 certificate.
namespace {

using namespace Tarvex;
using namespace Tarvex::System;
using boost::asio::ip::tcp;
using boost::system::error_code;
namespace ssl = boost::asio::ssl;
using TlsSocket = ssl::stream<tcp::socket>;

constexpr EchoLoad kEcho{64, 100, 300};
// A message of 65536 bytes does not fit into one TLS record, which carries at most 16384 bytes, so
// each takes at least four.
constexpr EchoLoad kBulk{8, 65536, 100};
// Bounds the handshakes under way at once: 1000 handshakes on 32 chains make about 31 for each.
constexpr int kChains = 32;  // of handshakes, one after another
constexpr int kHandshakes = 1000;
constexpr int kIdle = 500;
constexpr int kThreads = 2;  // of the baseline where it has two processors

// The files stay in the folder after the key store is built, because PlainServer loads the same
// key and certificate from them.
struct Identity {
   Identity() : folder(std::filesystem::temp_directory_path() / "tls_benchmark") {
      std::filesystem::create_directories(folder);
      MakeCertificate(folder, "own");
      Ref<Crypto::PrivateKey> key;
      Crypto::CreatePrivateKey(folder + "/own.key", "", key);
      Ref<Crypto::Certificate> certificate;
      Crypto::CreateCertificate(folder + "/own.crt", "", certificate);
      thumbprint = certificate->GetThumbprint();
      Ref<Crypto::KeyStore> store;
      Crypto::CreateKeyStore(key.Get(), certificate.Get(), {}, store);
      Ssl::CreateSSLContext(store.Get(), false, context);
   }

   std::string folder;
   std::string thumbprint;
   Ref<Ssl::SSLContext> context;
};

const Identity& GetIdentity() {
   // Never destroyed, so that callbacks still running on other threads at exit find it intact.
   static const auto& identity = *new Identity;
   return identity;
}

// Ours.

class OurServer {
public:
   explicit OurServer(int size) {
      JoinPool();
      Ref<TCPServerSocket> socket;
      GetSystemFactorySafe()->CreateTCPServerSocket(socket);
      port = FindFreePort();
      socket->Bind("127.0.0.1", port);
      GetIdentity().context->CreateSSLServerSocket(socket.Get(), _socket);
      AcceptNext(_socket.Get(), size);
   }
   ~OurServer() { _socket->Close(); }

   int port;

private:
   // Static, and its callbacks capture only the size, so a pending accept does not depend on the
   // OurServer object. The first callback asks for the next connection, and an error there ends
   // the chain; the second gets the finished stream.
   static void AcceptNext(ServerSocket* server, int size) {
      server->AsyncAccept(
            [size](ServerSocket* socket, Exception* error) {
               if (!error) {
                  AcceptNext(socket, size);
               }
            },
            [size](Stream* stream, Exception* error) {
               if (!error) {
                  // The temporary reference ends with this statement, so only what Read itself
                  // holds on to keeps the echo alive.
                  Ref<OurEcho>(new OurEcho(stream, size))->Read();
               }
            });
   }

   Ref<ServerSocket> _socket;
};

// Connects with blocking calls, one client after another, so each client returned is past its
// handshake.
std::vector<Ref<OurClient>> ConnectOurs(const OurServer& server, const EchoLoad& load) {
   std::vector<Ref<OurClient>> clients;
   for (int i = 0; i < load.connections; ++i) {
      Ref<TCPClientSocket> socket;
      GetSystemFactorySafe()->CreateTCPClientSocket(socket);
      socket->Connect("127.0.0.1", server.port);
      Ref<Ssl::SSLStream> stream;
      GetIdentity().context->CreateSSLStream(socket.Get(), stream);
      stream->ClientHandshake("", GetIdentity().thumbprint);
      clients.emplace_back(new OurClient(stream.Get(), load.messageSize));
   }
   return clients;
}

void EchoOurs(benchmark::State& state, const EchoLoad& load) {
   const OurServer server(load.messageSize);
   RunEchoLoad(state, ConnectOurs(server, load), load);
}

// One link of a chain: takes a number from the counter, makes one connection and calls itself
// again once that is closed. With left at 1000, the call that brings it to 0 still connects and
// the next one, at -1, arrives. So exactly 1000 handshakes run, each of the 32 chains arrives
// once, and left ends at -32.
void ShakeHandsOurs(int port, std::atomic<int>& left, Finish& finish) {
   if (--left < 0) {
      finish.Arrive();
      return;
   }
   Ref<TCPClientSocket> socket;
   GetSystemFactorySafe()->CreateTCPClientSocket(socket);
   // The callbacks hold the socket and the stream by value, but the counter and the Finish by
   // reference. Those two live in MeasureHandshakes, which must not leave its loop body before all
   // chains have arrived.
   socket->AsyncConnect(
         "127.0.0.1", port, [socket, port, &left, &finish](TCPClientSocket*, Exception*) {
            Ref<Ssl::SSLStream> stream;
            GetIdentity().context->CreateSSLStream(socket.Get(), stream);
            stream->AsyncClientHandshake("", GetIdentity().thumbprint,
                                         [stream, port, &left, &finish](Exception* error) {
                                            if (error) {
                                               // A chain that just stopped here would never arrive,
                                               // and the measuring thread would wait forever.
                                               abort();
                                            }
                                            stream->Close();
                                            ShakeHandsOurs(port, left, finish);
                                         });
         });
}

template <typename Start>
void MeasureHandshakes(benchmark::State& state, const Start& start) {
   for (auto _ : state) {
      // Made anew for each iteration, as the last one has used up the counter.
      std::atomic<int> left{kHandshakes};
      Finish finish(kChains);
      for (int i = 0; i < kChains; ++i) {
         start(left, finish);
      }
      finish.Wait();
   }
   // Counts handshakes rather than iterations, so the reported rate is handshakes per second.
   state.SetItemsProcessed(state.iterations() * kHandshakes);
}

void HandshakesOurs(benchmark::State& state) {
   const OurServer server(100);
   MeasureHandshakes(state, [&](std::atomic<int>& left, Finish& finish) {
      ShakeHandsOurs(server.port, left, finish);
   });
}

// The baseline.

class PlainServer {
public:
   // Port 0 lets the system choose a free port, which GetEndpoint reads back. The one context
   // serves the accepted connections and the clients of MakeClient alike.
   PlainServer(int size, int threads)
         : _context(ssl::context::tlsv12),
           _acceptor(service, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0)) {
      _context.use_certificate_chain_file(GetIdentity().folder + "/own.crt");
      _context.use_private_key_file(GetIdentity().folder + "/own.key", ssl::context::pem);
      SSL_CTX_set1_groups_list(_context.native_handle(), "P-256");
      // Without tickets and without the session cache no session can be resumed, so every
      // handshake measured is a full one.
      SSL_CTX_set_options(_context.native_handle(), SSL_OP_NO_TICKET);
      SSL_CTX_set_session_cache_mode(_context.native_handle(), SSL_SESS_CACHE_OFF);
      // Clients look at the server as ours do.
      _context.load_verify_file(GetIdentity().folder + "/own.crt");
      // The first accept must be pending before the threads start, since run returns at once when
      // the service has no work.
      AcceptNext(size);
      for (int i = 0; i < threads; ++i) {
         _threads.emplace_back([this] { service.run(); });
      }
   }
   // Stopping makes run return even while accepts and reads are pending. The threads must be
   // joined before the members go, as their handlers use the context and the acceptor.
   ~PlainServer() {
      service.stop();
      for (std::thread& thread : _threads) {
         thread.join();
      }
   }
   TlsSocket MakeClient() {
      TlsSocket client(service, _context);
      client.set_verify_mode(ssl::verify_peer);
      return client;
   }
   tcp::endpoint GetEndpoint() const { return _acceptor.local_endpoint(); }

   // Declared ahead of the acceptor, which is built on it and must be destroyed before it.
   boost::asio::io_context service;

private:
   void AcceptNext(int size) {
      _acceptor.async_accept([this, size](const error_code& error, tcp::socket socket) {
         if (error) {
            return;
         }
         // Small messages leave at once instead of waiting for the acknowledgement of earlier
         // ones. The clients set the same on their end.
         socket.set_option(tcp::no_delay(true));
         const auto echo =
               std::make_shared<PlainEcho<TlsSocket>>(TlsSocket(std::move(socket), _context), size);
         // The handler keeps the echo alive during the handshake. If that fails, the last
         // reference goes with the handler, and the connection with it.
         echo->GetSocket().async_handshake(TlsSocket::server, [echo](const error_code& failure) {
            if (!failure) {
               echo->Read();
            }
         });
         // Does not wait for the handshake just begun, so a slow client does not hold up the
         // others.
         AcceptNext(size);
      });
   }

   ssl::context _context;
   tcp::acceptor _acceptor;
   std::vector<std::thread> _threads;
};

using PlainClients = std::vector<std::shared_ptr<PlainClient<TlsSocket>>>;

PlainClients ConnectBaseline(PlainServer& server, const EchoLoad& load) {
   PlainClients clients;
   for (int i = 0; i < load.connections; ++i) {
      clients.push_back(
            std::make_shared<PlainClient<TlsSocket>>(server.MakeClient(), load.messageSize));
      TlsSocket& socket = clients.back()->GetSocket();
      socket.lowest_layer().connect(server.GetEndpoint());
      socket.lowest_layer().set_option(tcp::no_delay(true));
      // Blocks this thread while the server's threads do their half. Like connect above, this
      // overload throws on failure, so a client in the result is ready for use.
      socket.handshake(TlsSocket::client);
   }
   return clients;
}

void EchoBaseline(benchmark::State& state, const EchoLoad& load) {
   PlainServer server(load.messageSize, kThreads);
   RunEchoLoad(state, ConnectBaseline(server, load), load);
}

// The same chain as ShakeHandsOurs, with the same counting, so that MeasureHandshakes can drive
// both.
void ShakeHandsBaseline(PlainServer& server, std::atomic<int>& left, Finish& finish) {
   if (--left < 0) {
      finish.Arrive();
      return;
   }
   const auto socket = std::make_shared<TlsSocket>(server.MakeClient());
   socket->lowest_layer().async_connect(
         server.GetEndpoint(), [socket, &server, &left, &finish](const error_code&) {
            socket->lowest_layer().set_option(tcp::no_delay(true));
            socket->async_handshake(TlsSocket::client,
                                    [socket, &server, &left, &finish](const error_code& error) {
                                       if (error) {
                                          abort();
                                       }
                                       socket->lowest_layer().close();
                                       ShakeHandsBaseline(server, left, finish);
                                    });
         });
}

void HandshakesBaseline(benchmark::State& state) {
   // One thread for each processor, unlike the echo runs, which have kThreads.
   PlainServer server(100, static_cast<int>(std::thread::hardware_concurrency()));
   MeasureHandshakes(state, [&](std::atomic<int>& left, Finish& finish) {
      ShakeHandsBaseline(server, left, finish);
   });
}

// Counts the connections, both ends together, that idle in a GB.
template <typename Connect>
void MeasureMemory(benchmark::State& state, const Connect& connect) {
   // Reports bytes as if they were time: a GB counts as one second, so the items per second come
   // out as connections per GB. If the 500 connections hold 32 MB, the time is 0.03125 and the
   // rate 16000.
   constexpr EchoLoad kLoad{kIdle, 100, 1};
   const auto measure = [] {
      const struct mallinfo2 info = mallinfo2();
      // Large blocks are mapped on their own and counted in hblkhd, so uordblks alone would miss
      // them.
      return info.uordblks + info.hblkhd;
   };
   for (auto _ : state) {
      // A first connection, dropped at once, brings in what is allocated only on first use, so
      // that it does not count as part of the 500.
      connect(EchoLoad{1, 100, 1});
      const size_t before = measure();
      const auto clients = connect(kLoad);
      // Each client does one run before the second reading, so the connections measured have
      // carried data and not only shaken hands.
      Finish finish(kIdle);
      for (const auto& client : clients) {
         client->Run(1, finish);
      }
      finish.Wait();
      // The clients have arrived, but the server's threads may still be finishing their handlers.
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      state.SetIterationTime(static_cast<double>(measure() - before) / (1 << 30));
   }
   state.SetItemsProcessed(state.iterations() * kIdle);
}

void MemoryOurs(benchmark::State& state) {
   const OurServer server(100);
   MeasureMemory(state, [&](const EchoLoad& load) { return ConnectOurs(server, load); });
}

void MemoryBaseline(benchmark::State& state) {
   PlainServer server(100, kThreads);
   MeasureMemory(state, [&](const EchoLoad& load) { return ConnectBaseline(server, load); });
}

// The work is done on other threads, so the processor time of the measuring thread would say
// little.
BENCHMARK(HandshakesOurs)->Name("tls_handshake/ours")->UseRealTime();
BENCHMARK(HandshakesBaseline)->Name("tls_handshake/baseline")->UseRealTime();
BENCHMARK_CAPTURE(EchoOurs, echo, kEcho)
      ->Name("tls_echo/ours")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_CAPTURE(EchoBaseline, echo, kEcho)
      ->Name("tls_echo/baseline")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_CAPTURE(EchoOurs, bulk, kBulk)
      ->Name("tls_bulk/ours")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_CAPTURE(EchoBaseline, bulk, kBulk)
      ->Name("tls_bulk/baseline")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
// Manual time makes the value given to SetIterationTime count. The number of iterations is fixed,
// because the library would otherwise repeat the run until these pretended seconds reached its
// minimum.
BENCHMARK(MemoryOurs)->Name("tls_memory/ours")->UseManualTime()->Iterations(1);
BENCHMARK(MemoryBaseline)->Name("tls_memory/baseline")->UseManualTime()->Iterations(1);

}  // namespace
