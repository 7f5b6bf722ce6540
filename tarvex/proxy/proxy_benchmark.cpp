/*
 * Times three kinds of load over loopback: small requests on open connections, a connection for
 * each request, and bulk transfer in either direction. Each benchmark starts a back end, the proxy
 * under test pointed at its port, and a service whose threads run the client coroutines; RunAll or
 * a future makes the timing thread wait for them. The clients don't parse an answer but count the
 * bytes of fixed texts, so a proxy that changed the length of an answer would leave them stuck or
 * out of step. The proxies are template arguments with the same constructor and GetPort.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <boost/asio.hpp>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "tarvex/core/system_factory.h"
#include "tarvex/proxy/proxy_svc.h"
#include "tarvex/testing/few_processors.h"
#include "tarvex/testing/free_port.h"
#include "tarvex/testing/joined_pool.h"

// Requests through the proxy, beside the same through a relay that passes bytes on unread, with the
// I/O service alone. Clients and back end are the same for both.
namespace {

using namespace Tarvex;
using namespace Tarvex::Http;
using boost::asio::awaitable;
using boost::asio::const_buffer;
using boost::asio::use_awaitable;
using boost::asio::ip::tcp;

constexpr size_t kBulk = 100'000'000;
constexpr size_t kPiece = 262'144;
const std::string kGet = "GET /a HTTP/1.1\r\nHost: a\r\n\r\n";
const std::string kGetBulk = "GET /a/bulk HTTP/1.1\r\nHost: a\r\n\r\n";
const std::string kPost =
      "POST /a HTTP/1.1\r\nHost: a\r\nContent-Length: " + std::to_string(kBulk) + "\r\n\r\n";
const std::string kAnswer = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";
const std::string kBulkHead =
      "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(kBulk) + "\r\n\r\n";

// An I/O service with threads of its own, which serves one port.
class PlainService {
public:
   // Port 0 lets the system choose a free one, which GetPort reports. The threads start in the
   // body, when the acceptor and the work guard are there already.
   explicit PlainService(int threads) : _service(threads), _acceptor(_service, {Loopback(), 0}) {
      for (int i = 0; i < threads; ++i) {
         _threads.emplace_back([this] { _service.run(); });
      }
   }
   // Stops the service instead of waiting for it to run dry, which the work guard alone would
   // prevent. The threads must be joined before they are destroyed, or the program terminates.
   virtual ~PlainService() {
      _service.stop();
      for (std::thread& thread : _threads) {
         thread.join();
      }
   }

   static boost::asio::ip::address Loopback() { return boost::asio::ip::address_v4::loopback(); }
   int GetPort() const { return _acceptor.local_endpoint().port(); }
   boost::asio::io_context& Get() { return _service; }

protected:
   template <typename Serve>
   void Accept(Serve serve) {
      // Each accepted connection starts the next accept, and an error ends the chain. serve runs
      // on a service thread and must only start work, since the next accept waits for it to
      // return.
      _acceptor.async_accept(
            [this, serve](const boost::system::error_code& error, tcp::socket peer) {
               if (!error) {
                  peer.set_option(tcp::no_delay(true));
                  serve(std::move(peer));
                  Accept(serve);
               }
            });
   }

private:
   boost::asio::io_context _service;
   tcp::acceptor _acceptor;
   // Keeps run() from returning at a moment when nothing is pending.
   const boost::asio::executor_work_guard<boost::asio::io_context::executor_type> _work{
         _service.get_executor()};
   std::vector<std::thread> _threads;
};

awaitable<void> SendBulk(tcp::socket& socket) {
   static const std::string piece(kPiece, 'b');
   for (size_t left = kBulk; left > 0;) {
      // async_write comes back with the whole piece written, so 100,000,000 bytes take 381 full
      // pieces and a last one of 123,136.
      left -= co_await boost::asio::async_write(
            socket, const_buffer(piece.data(), std::min(left, kPiece)), use_awaitable);
   }
}

awaitable<void> Receive(tcp::socket& socket, size_t length) {
   const auto buffer = std::make_unique<char[]>(kPiece);
   while (length > 0) {
      // One read may bring less than asked for. The limit by length keeps it from taking bytes
      // that belong to the next answer.
      length -= co_await socket.async_read_some(
            boost::asio::buffer(buffer.get(), std::min(length, kPiece)), use_awaitable);
   }
}

class BackEnd : public PlainService {
public:
   BackEnd() : PlainService(2) {
      Accept([this](tcp::socket peer) {
         co_spawn(Get(), Serve(std::move(peer)), boost::asio::detached);
      });
   }

private:
   static awaitable<void> Serve(tcp::socket socket) {
      std::string input;
      // Runs until a read or write throws, as when the peer closes; detached drops that exception.
      for (;;) {
         const size_t head = co_await boost::asio::async_read_until(
               socket, boost::asio::dynamic_buffer(input), "\r\n\r\n", use_awaitable);
         if (input.starts_with("POST")) {
            // The read may have gone past the head and taken the start of the body, which is
            // subtracted here. Were 1,000 bytes of it there, 99,999,000 would be left to receive.
            co_await Receive(socket, kBulk - (input.size() - head));
            // Cuts that start of the body off, or it would be read as the next request.
            input.resize(head);
         }
         const bool isBulk = input.starts_with("GET /a/bulk");
         input.erase(0, head);
         co_await boost::asio::async_write(
               socket, boost::asio::buffer(isBulk ? kBulkHead : kAnswer), use_awaitable);
         if (isBulk) {
            co_await SendBulk(socket);
         }
      }
   }
};

// The baseline.

class PlainRelay : public PlainService {
public:
   explicit PlainRelay(int backEnd) : PlainService(2) {
      Accept([this, backEnd](tcp::socket peer) {
         // The callbacks share the pair, so both sockets and buffers live until the last of them
         // has ended.
         const auto pair = std::make_shared<Pair>(std::move(peer), tcp::socket(Get()));
         pair->server.socket.async_connect({Loopback(), static_cast<uint16_t>(backEnd)},
                                           [pair](const boost::system::error_code&) {
                                              pair->server.socket.set_option(tcp::no_delay(true));
                                              Copy(pair, pair->client, pair->server);
                                              Copy(pair, pair->server, pair->client);
                                           });
      });
   }

private:
   struct End {
      tcp::socket socket;
      char buffer[16'344];
   };
   struct Pair {
      Pair(tcp::socket from, tcp::socket to)
            : client{std::move(from), {}}, server{std::move(to), {}} {}
      End client, server;
   };

   // Carries one direction: reads, writes all of it, and only then reads again, since both use the
   // same buffer. The references stay valid because the lambdas hold the pair they lead into.
   static void Copy(const std::shared_ptr<Pair>& pair, End& from, End& to) {
      from.socket.async_read_some(
            boost::asio::buffer(from.buffer),
            [pair, &from, &to](const boost::system::error_code& error, size_t length) {
               boost::system::error_code ignored;
               if (error) {
                  // Ends the other direction too, whose pending read on this socket then returns.
                  to.socket.shutdown(tcp::socket::shutdown_both, ignored);
                  return;
               }
               boost::asio::async_write(
                     to.socket, boost::asio::buffer(from.buffer, length),
                     [pair, &from, &to](const boost::system::error_code& failure, size_t) {
                        if (!failure) {
                           Copy(pair, from, to);
                        }
                     });
            });
   }
};

// Ours.

class OurProxy {
public:
   explicit OurProxy(int backEnd) : _port(FindFreePort()) {
      JoinPool();
      Ref<System::TCPServerSocket> socket;
      System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
      socket->Bind("127.0.0.1", _port);
      _proxy = CreateReverseHttpProxy(nullptr, socket.Get(), nullptr, 443, false, nullptr);
      _proxy->AddEndpoint(
            new RemoteServiceSpec("/a", EndpointSpec::Allow, "127.0.0.1", backEnd, "", false));
      _proxy->Start();
   }
   ~OurProxy() { _proxy->Stop(); }

   int GetPort() const { return _port; }

private:
   const int _port;
   Ref<ProxySvc> _proxy;
};

// The loads.

tcp::endpoint GetEndpoint(int port) {
   return {PlainService::Loopback(), static_cast<uint16_t>(port)};
}

tcp::socket Connect(PlainService& clients, int port) {
   tcp::socket socket(clients.Get());
   socket.connect(GetEndpoint(port));
   socket.set_option(tcp::no_delay(true));
   return socket;
}

// The coroutines take the socket by reference; their callers keep it until the load has ended.
awaitable<void> Get(tcp::socket& socket) {
   co_await boost::asio::async_write(socket, boost::asio::buffer(kGet), use_awaitable);
   co_await Receive(socket, kAnswer.size());
}

awaitable<void> GetOften(tcp::socket& socket, int rounds) {
   for (int i = 0; i < rounds; ++i) {
      co_await Get(socket);
   }
}

awaitable<void> ConnectOften(int port, int rounds) {
   for (int i = 0; i < rounds; ++i) {
      // The socket closes at the end of its round, so that each request pays for a connection.
      tcp::socket socket(co_await boost::asio::this_coro::executor);
      co_await socket.async_connect(GetEndpoint(port), use_awaitable);
      co_await Get(socket);
   }
}

awaitable<void> Download(tcp::socket& socket) {
   co_await boost::asio::async_write(socket, boost::asio::buffer(kGetBulk), use_awaitable);
   co_await Receive(socket, kBulkHead.size() + kBulk);
}

awaitable<void> Upload(tcp::socket& socket) {
   co_await boost::asio::async_write(socket, boost::asio::buffer(kPost), use_awaitable);
   // Sends the whole body before it looks at the answer, which the back end writes only when it
   // has all of it.
   co_await SendBulk(socket);
   co_await Receive(socket, kAnswer.size());
}

// Runs one of each and waits for all.
void RunAll(PlainService& clients, std::vector<awaitable<void>> loads) {
   std::vector<std::future<void>> ends;
   for (awaitable<void>& load : loads) {
      ends.push_back(co_spawn(clients.Get(), std::move(load), boost::asio::use_future));
   }
   for (std::future<void>& end : ends) {
      // Throws again what a load has thrown, so a broken connection doesn't pass for a fast one.
      end.get();
   }
}

template <typename Proxy>
void GetThrough(benchmark::State& state) {
   constexpr int kConnections = 64;
   constexpr int kRounds = 200;
   BackEnd backEnd;
   Proxy proxy(backEnd.GetPort());
   PlainService clients(2);
   // Opened ahead of the timed loop, which leaves the cost of connecting out. Declared behind
   // clients, the sockets go before the service they belong to.
   std::vector<tcp::socket> sockets;
   for (int i = 0; i < kConnections; ++i) {
      sockets.push_back(Connect(clients, proxy.GetPort()));
   }
   for (auto _ : state) {
      std::vector<awaitable<void>> loads;
      for (tcp::socket& socket : sockets) {
         loads.push_back(GetOften(socket, kRounds));
      }
      RunAll(clients, std::move(loads));
   }
   // One iteration makes 64 * 200 = 12,800 requests.
   state.SetItemsProcessed(state.iterations() * kConnections * kRounds);
}

template <typename Proxy>
void ConnectThrough(benchmark::State& state) {
   constexpr int kClients = 32;
   constexpr int kRounds = 50;
   BackEnd backEnd;
   Proxy proxy(backEnd.GetPort());
   PlainService clients(2);
   for (auto _ : state) {
      std::vector<awaitable<void>> loads;
      for (int i = 0; i < kClients; ++i) {
         loads.push_back(ConnectOften(proxy.GetPort(), kRounds));
      }
      RunAll(clients, std::move(loads));
   }
   // An iteration makes 32 * 50 = 1,600 connections with one request each.
   state.SetItemsProcessed(state.iterations() * kClients * kRounds);
}

template <typename Proxy, awaitable<void> (*kMove)(tcp::socket&)>
void MoveThrough(benchmark::State& state) {
   BackEnd backEnd;
   Proxy proxy(backEnd.GetPort());
   PlainService clients(2);
   tcp::socket socket = Connect(clients, proxy.GetPort());
   for (auto _ : state) {
      co_spawn(clients.Get(), kMove(socket), boost::asio::use_future).get();
   }
   // Items are bytes of the body here, without the heads.
   state.SetItemsProcessed(state.iterations() * kBulk);
}

// The work is done by other threads than the one that is timed, so real time counts and not that
// thread's CPU time.
BENCHMARK(GetThrough<OurProxy>)->Name("proxy_get/ours")->Apply(OnFewProcessors<2>)->UseRealTime();
BENCHMARK(GetThrough<PlainRelay>)
      ->Name("proxy_get/baseline")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK(ConnectThrough<OurProxy>)
      ->Name("proxy_connect/ours")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK(ConnectThrough<PlainRelay>)
      ->Name("proxy_connect/baseline")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_TEMPLATE(MoveThrough, OurProxy, Download)
      ->Name("proxy_download/ours")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_TEMPLATE(MoveThrough, PlainRelay, Download)
      ->Name("proxy_download/baseline")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_TEMPLATE(MoveThrough, OurProxy, Upload)
      ->Name("proxy_upload/ours")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_TEMPLATE(MoveThrough, PlainRelay, Upload)
      ->Name("proxy_upload/baseline")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();

}  // namespace
