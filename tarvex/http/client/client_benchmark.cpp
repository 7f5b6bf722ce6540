/*
 * Times this client and Boost.Beast on three loads: many requests in flight, one at a time, and
 * one long chunked body. Both sides of a pair talk to the same server, which answers from a
 * ready-made text. In the first load a countdown links the threads: each answer starts the next
 * request of its chain until none is left to send, and the benchmark's thread waits for the last
 * answer.
 */
#include <benchmark/benchmark.h>

#include <atomic>
#include <boost/asio.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/http.hpp>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "tarvex/core/system_factory.h"
#include "tarvex/http/client/user_agent.h"
#include "tarvex/testing/few_processors.h"
#include "tarvex/testing/joined_pool.h"

// The client beside Boost.Beast, against the same small server in this process.
namespace {

using namespace Tarvex;
using namespace Tarvex::Http;
using boost::asio::ip::tcp;
using boost::system::error_code;
namespace beast = boost::beast::http;

constexpr int kIoThreads = 2;
constexpr int kInFlight = 64;
constexpr int kRequests = 10'000;  // in one iteration
constexpr int kChunks = 1000;
constexpr size_t kChunkSize = 65536;

// Gives every request the same answer.
class Server {
public:
   explicit Server(const std::string& answer) : _answer(answer) {
      // Before the threads start: without work run() would return at once.
      Accept();
      for (int i = 0; i < kIoThreads; ++i) {
         _threads.emplace_back([this] { _service.run(); });
      }
   }
   ~Server() {
      // Without the stop, run() would go on for as long as an accept or a read is pending.
      _service.stop();
      for (std::thread& thread : _threads) {
         thread.join();
      }
   }
   tcp::endpoint GetEndpoint() const { return _acceptor.local_endpoint(); }

private:
   // Lives by its handlers: each holds a reference, and the next operation takes it over. After an
   // error no new operation starts, and the connection goes with the last handler. There is one
   // operation at a time, so two threads never touch it together.
   struct Connection : std::enable_shared_from_this<Connection> {
      Connection(tcp::socket accepted, const std::string& text)
            : socket(std::move(accepted)), answer(text) {}
      void Read() {
         boost::asio::async_read_until(
               socket, boost::asio::dynamic_buffer(input), "\r\n\r\n",
               [self = shared_from_this()](const error_code& error, size_t length) {
                  if (!error) {
                     // Bytes behind the blank line belong to the next request and stay.
                     self->input.erase(0, length);
                     boost::asio::async_write(self->socket, boost::asio::buffer(self->answer),
                                              [self](const error_code& failure, size_t) {
                                                 if (!failure) {
                                                    self->Read();
                                                 }
                                              });
                  }
               });
      }
      tcp::socket socket;
      const std::string& answer;
      std::string input;
   };

   void Accept() {
      _acceptor.async_accept([this](const error_code& error, tcp::socket socket) {
         if (!error) {
            // Small answers go out at once instead of waiting for an acknowledgement.
            socket.set_option(tcp::no_delay(true));
            std::make_shared<Connection>(std::move(socket), _answer)->Read();
            Accept();
         }
      });
   }

   // Declared first, so destroyed last: connections refer to it until the service drops their
   // handlers.
   const std::string _answer;
   boost::asio::io_context _service{kIoThreads};
   // Port 0 lets the system choose; GetEndpoint tells which.
   tcp::acceptor _acceptor{_service, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0)};
   std::vector<std::thread> _threads;
};

Server& GetSmallServer() {
   static Server server(
         "HTTP/1.1 200 OK\r\nServer: small\r\nContent-Type: text/plain\r\n"
         "Content-Length: 5\r\n\r\nhello");
   return server;
}

Server& GetChunkServer() {
   static Server server([] {
      std::string answer = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
      for (int i = 0; i < kChunks; ++i) {
         // 10000 is hexadecimal for 65536, kChunkSize; the two must change together. The body is
         // 1000 * 65536 = 65,536,000 bytes.
         answer += "10000\r\n" + std::string(kChunkSize, 'a') + "\r\n";
      }
      return answer + "0\r\n\r\n";
   }());
   return server;
}

// Counts requests down and ends an iteration.
class Countdown {
public:
   // Only between iterations, when no chain runs any more.
   void Start(int count) {
      _toSend = count;
      _toAnswer = count;
   }
   // Goes below zero: with 64 chains and 10,000 requests it is called 10,064 times, and the last
   // 64 calls get false and end their chains.
   bool Take() { return _toSend-- > 0; }
   void Answered() {
      if (--_toAnswer == 0) {
         _toAnswer.notify_all();
      }
   }
   void Wait() {
      // Waits on the value it has just loaded. If the last answer came in between, the value
      // differs and wait returns at once.
      for (int left; (left = _toAnswer) != 0;) {
         _toAnswer.wait(left);
      }
   }

private:
   std::atomic<int> _toSend{0};
   std::atomic<int> _toAnswer{0};
};

// Ours.

Ref<UserAgent> MakeAgent(Server& server) {
   JoinPool();
   Ref<ConnectionSpec> spec;
   CreateTCPConnectionSpec("127.0.0.1", server.GetEndpoint().port(), false, spec);
   Ref<HttpConnectionPool> pool;
   CreateHttpConnectionPool(kInFlight, 900'000'000, kInFlight, pool);
   Ref<UserAgent> agent;
   CreateHttpUserAgent(spec.Get(), nullptr, pool.Get(), agent);
   return agent;
}

Ref<ClientRequest> MakeRequest() {
   Ref<ClientRequest> request;
   CreateHttpRequest(HTTP_METHOD_GET, "/", request);
   return request;
}

int64_t ReadBody(ClientResponse* response, std::vector<char>& buffer) {
   int64_t size = 0;
   // Starts at 0, so the first pass adds nothing and reads. A negative count marks the end; 0
   // doesn't.
   for (int32_t count = 0; count >= 0;
        count = response->Read(buffer.data(), static_cast<int32_t>(buffer.size()))) {
      size += count;
   }
   response->Close();
   return size;
}

// One step of a chain: sends a request, whose answer calls this again. The countdown is held by
// reference, so its owner has to wait for all answers.
void SendNext(const Ref<UserAgent>& agent, Countdown& countdown) {
   if (!countdown.Take()) {
      return;
   }
   Ref<PendingRequestItem> item;
   agent->AsyncSendRequest(
         MakeRequest().Get(),
         [agent, &countdown](Exception* error, ClientResponse* response, PendingRequestItem*) {
            std::vector<char> buffer(100);
            if (error || ReadBody(response, buffer) != 5) {
               // With one answer lost, Wait would never return.
               abort();
            }
            // Before Answered: once the last answer is counted, the next iteration may refill the
            // countdown, and a late Take would steal from it.
            SendNext(agent, countdown);
            countdown.Answered();
         },
         item);
}

void ManyOurs(benchmark::State& state) {
   const Ref<UserAgent> agent = MakeAgent(GetSmallServer());
   Countdown countdown;
   for (auto _ : state) {
      countdown.Start(kRequests);
      // Starts 64 chains, which keep as many requests in flight until few are left.
      for (int i = 0; i < kInFlight; ++i) {
         SendNext(agent, countdown);
      }
      countdown.Wait();
   }
   state.SetItemsProcessed(state.iterations() * kRequests);
}

void OneOurs(benchmark::State& state) {
   const Ref<UserAgent> agent = MakeAgent(GetSmallServer());
   // Outside the loop, so that its allocation isn't timed.
   std::vector<char> buffer(100);
   for (auto _ : state) {
      Ref<ClientResponse> response;
      agent->SendRequest(MakeRequest().Get(), response);
      benchmark::DoNotOptimize(ReadBody(response.Get(), buffer));
   }
   state.SetItemsProcessed(state.iterations());
}

void BodyOurs(benchmark::State& state) {
   const Ref<UserAgent> agent = MakeAgent(GetChunkServer());
   std::vector<char> buffer(kChunkSize);
   for (auto _ : state) {
      Ref<ClientResponse> response;
      agent->SendRequest(MakeRequest().Get(), response);
      if (ReadBody(response.Get(), buffer) != kChunks * static_cast<int64_t>(kChunkSize)) {
         state.SkipWithError("The body is not whole");
      }
   }
   state.SetBytesProcessed(state.iterations() * kChunks * kChunkSize);
   // An item is a chunk here, not a request.
   state.SetItemsProcessed(state.iterations() * kChunks);
}

// The baseline.

beast::request<beast::empty_body> MakeBeastRequest() {
   // 11 is HTTP/1.1, whose connections stay open for the next request by default.
   beast::request<beast::empty_body> request(beast::verb::get, "/", 11);
   request.set(beast::field::host, "localhost");
   request.set(beast::field::user_agent, "benchmark");
   return request;
}

class BeastClient : public std::enable_shared_from_this<BeastClient> {
public:
   // Two threads run the service, so a strand keeps the handlers and the timeout of one stream
   // apart. Connecting blocks, and is over before the timing starts.
   BeastClient(boost::asio::io_context& service, Server& server)
         : _stream(boost::asio::make_strand(service)) {
      _stream.connect(server.GetEndpoint());
      _stream.socket().set_option(tcp::no_delay(true));
   }
   void SendNext(Countdown& countdown) {
      if (!countdown.Take()) {
         return;
      }
      // Request and response are members because the asynchronous calls use them after this
      // returns.
      _request = MakeBeastRequest();
      _response = {};
      _stream.expires_after(std::chrono::seconds(300));
      beast::async_write(_stream, _request,
                         [self = shared_from_this(), &countdown](const error_code&, size_t) {
                            beast::async_read(self->_stream, self->_buffer, self->_response,
                                              [self, &countdown](const error_code& error, size_t) {
                                                 if (error || self->_response.body().size() != 5) {
                                                    abort();
                                                 }
                                                 // Clears the response, so the check comes first. It
                                                 // stands before Answered for the same reason as in
                                                 // the other client.
                                                 self->SendNext(countdown);
                                                 countdown.Answered();
                                              });
                         });
   }

private:
   boost::beast::tcp_stream _stream;
   boost::beast::flat_buffer _buffer;
   beast::request<beast::empty_body> _request;
   beast::response<beast::string_body> _response;
};

void ManyBaseline(benchmark::State& state) {
   boost::asio::io_context service(kIoThreads);
   // Keeps run() from returning while no request is pending.
   auto work = boost::asio::make_work_guard(service);
   std::vector<std::thread> threads;
   for (int i = 0; i < kIoThreads; ++i) {
      threads.emplace_back([&] { service.run(); });
   }
   {
      std::vector<std::shared_ptr<BeastClient>> clients;
      for (int i = 0; i < kInFlight; ++i) {
         clients.push_back(std::make_shared<BeastClient>(service, GetSmallServer()));
      }
      Countdown countdown;
      for (auto _ : state) {
         countdown.Start(kRequests);
         for (const auto& client : clients) {
            // None of the client's operations is pending here, so it can be called from outside
            // its strand.
            client->SendNext(countdown);
         }
         countdown.Wait();
      }
   }
   work.reset();
   service.stop();
   for (std::thread& thread : threads) {
      thread.join();
   }
   state.SetItemsProcessed(state.iterations() * kRequests);
}

void OneBaseline(benchmark::State& state) {
   boost::asio::io_context service;
   boost::beast::tcp_stream stream(service);
   stream.connect(GetSmallServer().GetEndpoint());
   // Kept between iterations, because a read may take in bytes beyond its message.
   boost::beast::flat_buffer buffer;
   for (auto _ : state) {
      beast::write(stream, MakeBeastRequest());
      beast::response<beast::string_body> response;
      beast::read(stream, buffer, response);
      benchmark::DoNotOptimize(response);
   }
   state.SetItemsProcessed(state.iterations());
}

void BodyBaseline(benchmark::State& state) {
   boost::asio::io_context service;
   boost::beast::tcp_stream stream(service);
   stream.connect(GetChunkServer().GetEndpoint());
   boost::beast::flat_buffer buffer;
   buffer.reserve(kChunkSize);  // it reads as much at a time as there is room
   std::vector<char> data(kChunkSize);
   for (auto _ : state) {
      beast::write(stream, MakeBeastRequest());
      beast::response_parser<beast::buffer_body> parser;
      // The body of 65,536,000 bytes is beyond the parser's default limit.
      parser.body_limit(boost::none);
      beast::read_header(stream, buffer, parser);
      size_t size = 0;
      while (!parser.is_done()) {
         // Reading moves the pointer and lowers the size, so both are set again each time.
         parser.get().body().data = data.data();
         parser.get().body().size = data.size();
         error_code error;
         beast::read(stream, buffer, parser, error);
         // The size is now the room left: with 0 left, 65536 bytes came.
         size += data.size() - parser.get().body().size;
      }
      if (size != kChunks * kChunkSize) {
         state.SkipWithError("The body is not whole");
      }
   }
   state.SetBytesProcessed(state.iterations() * kChunks * kChunkSize);
   state.SetItemsProcessed(state.iterations() * kChunks);
}

// Measured by the clock, since the work is done on threads other than the benchmark's.
BENCHMARK(ManyOurs)
      ->Name("http_client/ours")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime()
      ->Unit(benchmark::kMillisecond);
BENCHMARK(ManyBaseline)
      ->Name("http_client/baseline")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime()
      ->Unit(benchmark::kMillisecond);
BENCHMARK(OneOurs)->Name("http_client_one/ours")->UseRealTime();
BENCHMARK(OneBaseline)->Name("http_client_one/baseline")->UseRealTime();
BENCHMARK(BodyOurs)->Name("http_body/ours")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(BodyBaseline)->Name("http_body/baseline")->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
