#include <benchmark/benchmark.h>

#include <atomic>
#include <boost/asio.hpp>
#include <memory>
#include <thread>
#include <vector>

#include "tarvex/core/system_factory.h"
#include "tarvex/testing/free_port.h"
#include "tarvex/testing/joined_pool.h"

// Connections to an echo server in this process, beside the same with the I/O service alone, its
// handlers on as many threads as our I/O threads.
namespace {

using namespace Tarvex;
using namespace Tarvex::System;
using boost::asio::ip::tcp;

constexpr int kIoThreads = 2;  // as many as a pool has by default

struct Load {
   int connections;
   int messageSize;
   int rounds;  // of each connection, in one iteration
};

constexpr Load kEcho{64, 100, 500};
constexpr Load kBulk{8, 65536, 200};
constexpr Load kConnect{32, 100, 100};

// Ends an iteration when all connections have done their rounds.
class Finish {
public:
   explicit Finish(int count) : _left(count) {}
   void Arrive() {
      if (--_left == 0) {
         _left.notify_all();
      }
   }
   void Wait() {
      for (int left = _left; left != 0; left = _left) {
         _left.wait(left);
      }
   }

private:
   std::atomic<int> _left;
};

// Ours.

class OurEcho : public ObjectImpl {
public:
   OurEcho(Stream* stream, int size) : _stream(stream), _buffer(size) {}
   void Read() {
      _stream->AsyncRead(_buffer.data(), static_cast<int32_t>(_buffer.size()),
                         [self = Ref<OurEcho>(this)](Stream*, Exception* error, int32_t length) {
                            if (error || length == 0) {
                               self->_stream->Close();
                            } else {
                               self->_stream->AsyncWrite(self->_buffer.data(), length,
                                                         [self](Stream*, Exception* failure) {
                                                            failure ? self->_stream->Close()
                                                                    : self->Read();
                                                         });
                            }
                         });
   }

private:
   const Ref<Stream> _stream;
   std::vector<char> _buffer;
};

void AcceptOurs(ServerSocket* server, int size) {
   server->AsyncAccept([size](ServerSocket* socket, Exception* error, Stream* stream) {
      if (!error) {
         Ref<OurEcho>(new OurEcho(stream, size))->Read();
         AcceptOurs(socket, size);
      }
   });
}

class OurClient : public ObjectImpl {
public:
   OurClient(int size, Finish& finish) : _buffer(size), _finish(&finish) {
      GetSystemFactorySafe()->CreateTCPClientSocket(_socket);
   }
   TCPClientSocket* GetSocket() { return _socket.Get(); }
   void Run(int rounds, Finish& finish) {
      _rounds = rounds;
      _finish = &finish;
      Send();
   }

private:
   void Send() {
      _received = 0;
      _socket->AsyncWrite(_buffer.data(), static_cast<int32_t>(_buffer.size()),
                          [self = Ref<OurClient>(this)](Stream*, Exception*) { self->Receive(); });
   }
   void Receive() {
      _socket->AsyncRead(_buffer.data(), static_cast<int32_t>(_buffer.size() - _received),
                         [self = Ref<OurClient>(this)](Stream*, Exception*, int32_t length) {
                            self->_received += length;
                            if (self->_received < self->_buffer.size()) {
                               self->Receive();
                            } else if (--self->_rounds > 0) {
                               self->Send();
                            } else {
                               self->_finish->Arrive();
                            }
                         });
   }

   Ref<TCPClientSocket> _socket;
   std::vector<char> _buffer;
   Finish* _finish;
   size_t _received = 0;
   int _rounds = 0;
};

void EchoOurs(benchmark::State& state, const Load& load) {
   JoinPool();
   Ref<TCPServerSocket> server;
   GetSystemFactorySafe()->CreateTCPServerSocket(server);
   const int port = FindFreePort();
   server->Bind("127.0.0.1", port);
   AcceptOurs(server.Get(), load.messageSize);
   std::vector<Ref<OurClient>> clients;
   Finish none(0);
   for (int i = 0; i < load.connections; ++i) {
      clients.emplace_back(new OurClient(load.messageSize, none));
      clients.back()->GetSocket()->Connect("127.0.0.1", port);
   }
   for (auto _ : state) {
      Finish finish(load.connections);
      for (const auto& client : clients) {
         client->Run(load.rounds, finish);
      }
      finish.Wait();
   }
   for (const auto& client : clients) {
      client->GetSocket()->Close();
   }
   server->Close();
   state.SetItemsProcessed(state.iterations() * load.connections * load.rounds);
}

void ConnectOnceOurs(int port, std::atomic<int>& left, Finish& finish) {
   if (--left < 0) {
      finish.Arrive();
      return;
   }
   const Ref<OurClient> client(new OurClient(kConnect.messageSize, finish));
   client->GetSocket()->AsyncConnect(
         "127.0.0.1", port, [client, port, &left, &finish](TCPClientSocket* socket, Exception*) {
            socket->AsyncWrite("x", 1, [client, port, &left, &finish](Stream* stream, Exception*) {
               static char answer;
               stream->AsyncRead(
                     &answer, 1,
                     [client, port, &left, &finish](Stream* ended, Exception*, int32_t) {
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
      std::atomic<int> left{kConnect.connections * kConnect.rounds};
      Finish finish(kConnect.connections);
      for (int i = 0; i < kConnect.connections; ++i) {
         ConnectOnceOurs(port, left, finish);
      }
      finish.Wait();
   }
   server->Close();
   state.SetItemsProcessed(state.iterations() * kConnect.connections * kConnect.rounds);
}

// The baseline.

class PlainEcho : public std::enable_shared_from_this<PlainEcho> {
public:
   PlainEcho(tcp::socket socket, int size) : _socket(std::move(socket)), _buffer(size) {}
   void Read() {
      _socket.async_read_some(
            boost::asio::buffer(_buffer),
            [self = shared_from_this()](const boost::system::error_code& error, size_t length) {
               if (!error) {
                  boost::asio::async_write(
                        self->_socket, boost::asio::buffer(self->_buffer.data(), length),
                        [self](const boost::system::error_code& failure, size_t) {
                           if (!failure) {
                              self->Read();
                           }
                        });
               }
            });
   }

private:
   tcp::socket _socket;
   std::vector<char> _buffer;
};

class PlainService {
public:
   explicit PlainService(int size)
         : _acceptor(_service, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0)) {
      Accept(size);
      for (int i = 0; i < kIoThreads; ++i) {
         _threads.emplace_back([this] { _service.run(); });
      }
   }
   ~PlainService() {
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
                  socket.set_option(tcp::no_delay(true));
                  std::make_shared<PlainEcho>(std::move(socket), size)->Read();
                  Accept(size);
               }
            });
   }

   boost::asio::io_context _service{kIoThreads};
   tcp::acceptor _acceptor;
   std::vector<std::thread> _threads;
};

class PlainClient : public std::enable_shared_from_this<PlainClient> {
public:
   PlainClient(boost::asio::io_context& service, int size) : _socket(service), _buffer(size) {}
   tcp::socket& GetSocket() { return _socket; }
   void Run(int rounds, Finish& finish) {
      _rounds = rounds;
      _finish = &finish;
      Send();
   }

private:
   void Send() {
      boost::asio::async_write(
            _socket, boost::asio::buffer(_buffer),
            [self = shared_from_this()](const boost::system::error_code&, size_t) {
               boost::asio::async_read(self->_socket, boost::asio::buffer(self->_buffer),
                                       [self](const boost::system::error_code&, size_t) {
                                          if (--self->_rounds > 0) {
                                             self->Send();
                                          } else {
                                             self->_finish->Arrive();
                                          }
                                       });
            });
   }

   tcp::socket _socket;
   std::vector<char> _buffer;
   Finish* _finish = nullptr;
   int _rounds = 0;
};

void EchoBaseline(benchmark::State& state, const Load& load) {
   PlainService service(load.messageSize);
   std::vector<std::shared_ptr<PlainClient>> clients;
   for (int i = 0; i < load.connections; ++i) {
      clients.push_back(std::make_shared<PlainClient>(service.Get(), load.messageSize));
      clients.back()->GetSocket().connect(service.GetEndpoint());
      clients.back()->GetSocket().set_option(tcp::no_delay(true));
   }
   for (auto _ : state) {
      Finish finish(load.connections);
      for (const auto& client : clients) {
         client->Run(load.rounds, finish);
      }
      finish.Wait();
   }
   state.SetItemsProcessed(state.iterations() * load.connections * load.rounds);
}

void ConnectOnceBaseline(PlainService& service, std::atomic<int>& left, Finish& finish) {
   if (--left < 0) {
      finish.Arrive();
      return;
   }
   const auto client = std::make_shared<PlainClient>(service.Get(), kConnect.messageSize);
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

BENCHMARK_CAPTURE(EchoOurs, echo, kEcho)->Name("echo/ours")->UseRealTime();
BENCHMARK_CAPTURE(EchoBaseline, echo, kEcho)->Name("echo/baseline")->UseRealTime();
BENCHMARK_CAPTURE(EchoOurs, bulk, kBulk)->Name("echo_bulk/ours")->UseRealTime();
BENCHMARK_CAPTURE(EchoBaseline, bulk, kBulk)->Name("echo_bulk/baseline")->UseRealTime();
BENCHMARK(ConnectOurs)->Name("echo_connect/ours")->UseRealTime();
BENCHMARK(ConnectBaseline)->Name("echo_connect/baseline")->UseRealTime();

}  // namespace
