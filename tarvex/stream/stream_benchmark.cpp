/*
 * Runs each load twice over loopback TCP, through the library's sockets and through plain
 * Boost.Asio, so that the difference shows what the library costs. The echo loads connect their
 * clients first and leave the exchange to RunEchoLoad. The connect loads keep a fixed number of
 * chains going, where each link connects, has one byte echoed, closes and starts the next. The
 * chains draw on a shared counter and report to a Finish when it is used up. Both live on the
 * benchmark thread's stack, so it has to wait for the chains before it leaves the scope.
 */
#include <benchmark/benchmark.h>

#include <atomic>
#include <boost/asio.hpp>
#include <memory>
#include <thread>
#include <vector>

#include "tarvex/core/system_factory.h"
#include "tarvex/testing/echo_load.h"
#include "tarvex/testing/few_processors.h"
#include "tarvex/testing/free_port.h"
#include "tarvex/testing/joined_pool.h"

// Connections to an echo server in this process, beside the same with the I/O service alone, both
// on the same two processors.
namespace {

using namespace Tarvex;
using namespace Tarvex::System;
using boost::asio::ip::tcp;

constexpr int kIoThreads = 2;  // as many as a pool has by default

constexpr EchoLoad kEcho{64, 100, 500};
constexpr EchoLoad kBulk{8, 65536, 200};
constexpr EchoLoad kConnect{32, 100, 100};

// Ours.

void AcceptOurs(ServerSocket* server, int size) {
   // Each accept starts the next from its callback, so one is pending at a time. An error, such as
   // the one after the server's Close, ends the loop.
   server->AsyncAccept([size](ServerSocket* socket, Exception* error, Stream* stream) {
      if (!error) {
         // This Ref lasts only for the statement; after it, what Read has started must keep the
         // echo alive.
         Ref<OurEcho>(new OurEcho(stream, size))->Read();
         AcceptOurs(socket, size);
      }
   });
}

void EchoOurs(benchmark::State& state, const EchoLoad& load) {
   JoinPool();
   Ref<TCPServerSocket> server;
   GetSystemFactorySafe()->CreateTCPServerSocket(server);
   const int port = FindFreePort();
   server->Bind("127.0.0.1", port);
   // Accepting starts before the first client connects.
   AcceptOurs(server.Get(), load.messageSize);
   std::vector<Ref<OurClient>> clients;
   for (int i = 0; i < load.connections; ++i) {
      Ref<TCPClientSocket> socket;
      GetSystemFactorySafe()->CreateTCPClientSocket(socket);
      socket->Connect("127.0.0.1", port);
      clients.emplace_back(new OurClient(socket.Get(), load.messageSize));
   }
   // The clients are all connected by now, so setting them up is not part of the measured time.
   RunEchoLoad(state, clients, load);
   server->Close();
}

void ConnectOnceOurs(int port, std::atomic<int>& left, Finish& finish) {
   // With 3200 to make and 32 chains, the first 3200 decrements give 3199 down to 0 and each makes
   // a connection. The next 32 give -1 to -32, one for each chain, so Finish gets exactly 32
   // arrivals.
   if (--left < 0) {
      finish.Arrive();
      return;
   }
   Ref<TCPClientSocket> client;
   GetSystemFactorySafe()->CreateTCPClientSocket(client);
   // The callbacks hold `client`, which keeps the socket alive from step to step, while `left` and
   // `finish` are references into the caller's frame.
   client->AsyncConnect(
         "127.0.0.1", port, [client, port, &left, &finish](TCPClientSocket* socket, Exception*) {
            socket->AsyncWrite("x", 1, [client, port, &left, &finish](Stream* stream, Exception*) {
               // Static, because the read fills it after this callback has returned. Nobody looks
               // at the value.
               static char answer;
               stream->AsyncRead(
                     &answer, 1,
                     [client, port, &left, &finish](Stream* ended, Exception*, int32_t) {
                        // Closed before the next link starts, so a chain has no more than one
                        // client socket open.
                        ended->Close();
                        ConnectOnceOurs(port, left, finish);
                     });
            });
         });
}

void ConnectOurs(benchmark::State& state) {
   JoinPool();
   Ref<TCPServerSocket> server;
   GetSystemFactorySafe()->CreateTCPServerSocket(server);
   const int port = FindFreePort();
   server->Bind("127.0.0.1", port);
   AcceptOurs(server.Get(), kConnect.messageSize);
   for (auto _ : state) {
      // A new counter and a new Finish for each iteration, as both are used up by the end of one.
      std::atomic<int> left{kConnect.connections * kConnect.rounds};
      Finish finish(kConnect.connections);
      for (int i = 0; i < kConnect.connections; ++i) {
         ConnectOnceOurs(port, left, finish);
      }
      // Callbacks refer to both objects above until the last chain has arrived.
      finish.Wait();
   }
   server->Close();
   // One item is one connection, so the reported rate is connections per second.
   state.SetItemsProcessed(state.iterations() * kConnect.connections * kConnect.rounds);
}

// The baseline.

class PlainService {
public:
   // Port 0 lets the system choose; GetEndpoint tells the clients which one it was.
   explicit PlainService(int size)
         : _acceptor(_service, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0)) {
      // Before the threads start: run() returns at once when the service has no work, and the
      // pending accept is that work.
      Accept(size);
      for (int i = 0; i < kIoThreads; ++i) {
         _threads.emplace_back([this] { _service.run(); });
      }
   }
   ~PlainService() {
      // An accept is still pending, so run() would not return by itself. The threads must be
      // joined before the acceptor and the service they use are destroyed.
      _service.stop();
      for (std::thread& thread : _threads) {
         thread.join();
      }
   }
   boost::asio::io_context& Get() { return _service; }
   tcp::endpoint GetEndpoint() const { return _acceptor.local_endpoint(); }

private:
   void Accept(int size) {
      _acceptor.async_accept(
            [this, size](const boost::system::error_code& error, tcp::socket socket) {
               if (!error) {
                  // Without this, Nagle's algorithm could hold back small messages and the
                  // baseline would measure the delay.
                  socket.set_option(tcp::no_delay(true));
                  std::make_shared<PlainEcho<tcp::socket>>(std::move(socket), size)->Read();
                  Accept(size);
               }
            });
   }

   // Declared before the acceptor, which is built on it and has to be destroyed first.
   boost::asio::io_context _service{kIoThreads};
   tcp::acceptor _acceptor;
   std::vector<std::thread> _threads;
};

void EchoBaseline(benchmark::State& state, const EchoLoad& load) {
   // Declared before the clients, so that their sockets are gone before the service they belong
   // to.
   PlainService service(load.messageSize);
   std::vector<std::shared_ptr<PlainClient<tcp::socket>>> clients;
   for (int i = 0; i < load.connections; ++i) {
      clients.push_back(std::make_shared<PlainClient<tcp::socket>>(tcp::socket(service.Get()),
                                                                   load.messageSize));
      clients.back()->GetSocket().connect(service.GetEndpoint());
      clients.back()->GetSocket().set_option(tcp::no_delay(true));
   }
   RunEchoLoad(state, clients, load);
}

// The counterpart of ConnectOnceOurs, with the same count and the same steps. The service is held
// by reference and must outlive the chains, which the caller's Wait sees to.
void ConnectOnceBaseline(PlainService& service, std::atomic<int>& left, Finish& finish) {
   if (--left < 0) {
      finish.Arrive();
      return;
   }
   const auto client = std::make_shared<PlainClient<tcp::socket>>(tcp::socket(service.Get()),
                                                                  kConnect.messageSize);
   client->GetSocket().async_connect(
         service.GetEndpoint(),
         [client, &service, &left, &finish](const boost::system::error_code&) {
            client->GetSocket().set_option(tcp::no_delay(true));
            boost::asio::async_write(
                  client->GetSocket(), boost::asio::buffer("x", 1),
                  [client, &service, &left, &finish](const boost::system::error_code&, size_t) {
                     static char answer;
                     boost::asio::async_read(client->GetSocket(), boost::asio::buffer(&answer, 1),
                                             [client, &service, &left, &finish](
                                                   const boost::system::error_code&, size_t) {
                                                client->GetSocket().close();
                                                ConnectOnceBaseline(service, left, finish);
                                             });
                  });
         });
}

void ConnectBaseline(benchmark::State& state) {
   PlainService service(kConnect.messageSize);
   for (auto _ : state) {
      std::atomic<int> left{kConnect.connections * kConnect.rounds};
      Finish finish(kConnect.connections);
      for (int i = 0; i < kConnect.connections; ++i) {
         ConnectOnceBaseline(service, left, finish);
      }
      finish.Wait();
   }
   state.SetItemsProcessed(state.iterations() * kConnect.connections * kConnect.rounds);
}

// The work is done on other threads, so real time counts here, not the processor time of the
// benchmark's own thread.
BENCHMARK_CAPTURE(EchoOurs, echo, kEcho)
      ->Name("echo/ours")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_CAPTURE(EchoBaseline, echo, kEcho)
      ->Name("echo/baseline")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_CAPTURE(EchoOurs, bulk, kBulk)
      ->Name("echo_bulk/ours")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_CAPTURE(EchoBaseline, bulk, kBulk)
      ->Name("echo_bulk/baseline")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK(ConnectOurs)->Name("echo_connect/ours")->Apply(OnFewProcessors<2>)->UseRealTime();
BENCHMARK(ConnectBaseline)->Name("echo_connect/baseline")->Apply(OnFewProcessors<2>)->UseRealTime();

}  // namespace
