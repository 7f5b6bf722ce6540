/*
 * Measures two servers under the same loads of small requests, and two ways to send a large file
 * to one client. Each benchmark function starts its server on the loopback or through the test
 * fixture, passes the port to the load, and stops the server when the load returns. The servers
 * run on threads of this process, so client and server share its processors. Objects that a server
 * thread uses are declared before it and outlive it.
 */
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/sendfile.h>

#include <boost/asio.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <filesystem>
#include <fstream>
#include <memory>
#include <thread>

#include "tarvex/http/server/document_handler.h"
#include "tarvex/testing/few_processors.h"
#include "tarvex/testing/http_load.h"

// Our server with its usual settings, beside one of Boost.Beast with as many I/O threads, and a
// file beside the plainest way to send one. The same clients ask all of them, on the same
// processors.
namespace {

using namespace HttpTesting;
namespace http = boost::beast::http;
using boost::asio::ip::tcp;

constexpr int kIoThreads = 2;  // as many as a pool has by default
constexpr uint64_t kFileSize = 64 << 20;

class OurServer : public HttpServerTest {
public:
   explicit OurServer(RequestHandler* handler = nullptr) {
      // The same type and six-byte body as BeastConnection sends, so that both servers do like
      // work. The handler is registered before Start.
      On("/small", [](Request*, Response* response) {
         response->SetContentType("text/plain", "");
         Write(response, "answer");
         response->Complete();
      });
      Start(nullptr, handler);
   }
   int GetPort() const { return _port; }
   void TestBody() override {}
};

using Load = void (*)(benchmark::State& state, int port);

void AskOurs(benchmark::State& state, Load load) {
   const OurServer server;
   load(state, server.GetPort());
}

// Serves one client by alternating Read and Answer. Each handler holds a shared pointer to the
// connection, and after an error none is passed on, so the connection ends and its socket closes.
// With one operation pending at a time, the I/O threads never touch its members together.
class BeastConnection : public std::enable_shared_from_this<BeastConnection> {
public:
   explicit BeastConnection(tcp::socket socket) : _socket(std::move(socket)) {}

   void Read() {
      // The message starts empty, while _buffer stays as it is: it may already hold the beginning
      // of the next request.
      _request = {};
      http::async_read(_socket, _buffer, _request,
                       [self = shared_from_this()](const boost::system::error_code& error, size_t) {
                          if (!error) {
                             self->Answer();
                          }
                       });
   }

private:
   void Answer() {
      _response = {http::status::ok, 11};
      _response.set(http::field::date, "Sun, 06 Nov 1994 08:49:37 GMT");
      _response.set(http::field::content_type, "text/plain");
      _response.keep_alive(_request.keep_alive());
      _response.body() = "answer";
      // Derives Content-Length from the body, here 6, so it has to come after the body is set.
      // Without the length the client could not tell where the answer ends on a connection that
      // stays open.
      _response.prepare_payload();
      http::async_write(
            _socket, _response,
            [self = shared_from_this()](const boost::system::error_code& error, size_t) {
               if (!error) {
                  self->Read();
               }
            });
   }

   tcp::socket _socket;
   boost::beast::flat_buffer _buffer;
   http::request<http::string_body> _request;
   http::response<http::string_body> _response;
};

void AskBeast(benchmark::State& state, Load load) {
   // Declared first and so destroyed last: handlers still pending at the end, and the connections
   // they own, go with it.
   boost::asio::io_context service;
   // Port 0 lets the system choose a free one, which local_endpoint tells later.
   tcp::acceptor acceptor(service, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0));
   std::function<void()> accept = [&] {
      acceptor.async_accept([&](const boost::system::error_code& error, tcp::socket socket) {
         if (!error) {
            socket.set_option(tcp::no_delay(true));
            std::make_shared<BeastConnection>(std::move(socket))->Read();
            accept();
         }
      });
   };
   // Has to come before the threads start, since run returns at once when the service has no work.
   accept();
   std::vector<std::thread> threads;
   for (int i = 0; i < kIoThreads; ++i) {
      threads.emplace_back([&] { service.run(); });
   }
   load(state, acceptor.local_endpoint().port());
   // An accept is still pending, so run would not return by itself, and the joins below would wait
   // forever.
   service.stop();
   for (std::thread& thread : threads) {
      thread.join();
   }
}

// A file in memory, as far as the system keeps it there.
class LargeFile {
public:
   LargeFile() {
      std::filesystem::create_directory(_folder);
      // The temporary stream is closed at the end of the statement, so the file is complete before
      // a server opens it.
      std::ofstream(GetPath()) << std::string(kFileSize, 'f');
   }
   ~LargeFile() { std::filesystem::remove_all(_folder); }
   std::string GetFolder() const { return _folder; }
   std::string GetPath() const { return _folder + "/file"; }

private:
   // The process number keeps runs at the same time out of each other's folder, which the
   // destructor removes whole.
   const std::string _folder = testing::TempDir() + "tarvex.bench." + std::to_string(getpid());
};

void RunFile(benchmark::State& state, int port) {
   Client client(port);
   std::vector<char> buffer(262'144);
   for (auto _ : state) {
      client.Send("GET /file HTTP/1.1\r\n\r\n");
      client.ReadUntil("\r\n\r\n");
      // Counts the body alone, so ReadUntil must leave its bytes in the socket. The 67,108,864
      // bytes take at least 256 reads of 262,144, and the minimum keeps the last one within this
      // body.
      for (uint64_t left = kFileSize; left > 0;) {
         left -= read(client.GetSocket(), buffer.data(), std::min<uint64_t>(left, buffer.size()));
      }
   }
   state.SetBytesProcessed(state.iterations() * kFileSize);
}

void OurFile(benchmark::State& state) {
   const LargeFile file;
   JoinPool();
   Ref<RequestHandler> documents;
   CreateHTTPDocRequestHandler(file.GetFolder(), {}, documents);
   // Gets a plain pointer, and is destroyed before the handler and the folder that it serves from.
   const OurServer server(documents.Get());
   RunFile(state, server.GetPort());
}

void PlainFile(benchmark::State& state) {
   const LargeFile file;
   boost::asio::io_context service;
   tcp::acceptor acceptor(service, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0));
   std::thread server([&] {
      tcp::socket socket = acceptor.accept();
      const int client = socket.native_handle();
      char buffer[16'384];
      // Whatever one read returns counts as one request. The loop ends when the client closes the
      // connection and read gives 0.
      while (read(client, buffer, sizeof buffer) > 0) {
         constexpr std::string_view kHead = "HTTP/1.1 200 OK\r\n\r\n";
         bool isWritten = write(client, kHead.data(), kHead.size()) > 0;
         const int source = open(file.GetPath().c_str(), O_RDONLY);
         // sendfile may send less than asked. Without an offset it moves the position of the file
         // itself, so each call goes on where the last one stopped, until 0 at the end of the
         // file.
         while (isWritten && sendfile(client, source, nullptr, kFileSize) > 0) {
         }
         close(source);
      }
   });
   RunFile(state, acceptor.local_endpoint().port());
   // Returns because the client of RunFile has been destroyed by now, which ends the server's read
   // loop.
   server.join();
}

// Real time counts here, as much of the work is done by server threads, whose processor time the
// benchmark's own thread does not show.
BENCHMARK_CAPTURE(AskOurs, , RunRequests)
      ->Name("http_server/ours")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_CAPTURE(AskBeast, , RunRequests)
      ->Name("http_server/baseline")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_CAPTURE(AskOurs, , RunOneAmongMany)
      ->Name("http_server_wait/ours")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK_CAPTURE(AskBeast, , RunOneAmongMany)
      ->Name("http_server_wait/baseline")
      ->Apply(OnFewProcessors<2>)
      ->UseRealTime();
BENCHMARK(OurFile)->Name("http_file/ours")->Apply(OnFewProcessors<2>)->UseRealTime();
BENCHMARK(PlainFile)->Name("http_file/baseline")->Apply(OnFewProcessors<2>)->UseRealTime();

}  // namespace
