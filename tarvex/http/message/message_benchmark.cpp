/*
 * Measures how long this library takes to read a response head and a request head, against the
 * parsers of Boost.Beast on the same bytes. Its own code works in two steps, first a HeadScanner
 * that finds the length of the head, then a header object that parses that many bytes. Parsers are
 * built anew in each iteration, so their setup is part of the time.
 */
#include <benchmark/benchmark.h>

#include <boost/asio/buffer.hpp>
#include <boost/beast/http/empty_body.hpp>
#include <boost/beast/http/parser.hpp>
#include <string>

#include "tarvex/http/message/head_scanner.h"
#include "tarvex/http/message/header.h"
#include "tarvex/http/server/request_head.h"

namespace {

using namespace Tarvex::Http;
namespace beast = boost::beast::http;

// Ends with the empty line that closes a head, so a single Feed is given all of it.
const std::string head =
      "HTTP/1.1 200 OK\r\n"
      "Server: nginx/1.22.1\r\n"
      "Date: Sun, 06 Nov 1994 08:49:37 GMT\r\n"
      "Content-Type: text/html; charset=utf-8\r\n"
      "Content-Length: 0\r\n"
      "Last-Modified: Sat, 05 Nov 1994 10:00:00 GMT\r\n"
      "Connection: keep-alive\r\n"
      "ETag: \"36644d3c-264\"\r\n"
      "Cache-Control: max-age=3600, public\r\n"
      "Vary: Accept-Encoding\r\n"
      "Accept-Ranges: bytes\r\n"
      "\r\n";

// 464 bytes, as a browser sends them.
const std::string requestHead =
      "GET /docs/guide/index.html?section=3&view=full HTTP/1.1\r\n"
      "Host: www.example.org:8080\r\n"
      "User-Agent: Mozilla/5.0 (X11; Linux x86_64; rv:102.0) Gecko/20100101 Firefox/102.0\r\n"
      "Accept: text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8\r\n"
      "Accept-Language: en-US,en;q=0.5\r\n"
      "Accept-Encoding: gzip, deflate\r\n"
      "Referer: http://www.example.org:8080/docs/guide/\r\n"
      "Connection: keep-alive\r\n"
      "Upgrade-Insecure-Requests: 1\r\n"
      "Cache-Control: max-age=0\r\n"
      "X-Requested-With: fetch\r\n"
      "\r\n";

// From received bytes to a head whose fields can be asked for.
void Ours(benchmark::State& state) {
   for (auto _ : state) {
      HeadScanner scanner(HeadScanner::Kind::kResponse, 8192);
      const size_t length = scanner.Feed(head.data(), head.size());
      ResponseHeader header;
      header.Parse(head.data(), static_cast<int32_t>(length));
      // Keeps the compiler from dropping the work, since nothing else uses the header.
      benchmark::DoNotOptimize(header);
   }
   // Lets the report show heads per second next to the time.
   state.SetItemsProcessed(state.iterations());
}

void OurRequests(benchmark::State& state) {
   for (auto _ : state) {
      HeadScanner scanner(HeadScanner::Kind::kRequest, 20'480);
      scanner.Feed(requestHead.data(), requestHead.size());
      RequestHeader header;
      // Feed's result is not used here; the scanner is asked for the length instead.
      header.Parse({requestHead.data(), scanner.GetLength()});
      benchmark::DoNotOptimize(header);
   }
   state.SetItemsProcessed(state.iterations());
}

template <typename Parser>
void Baseline(benchmark::State& state, const std::string& text) {
   for (auto _ : state) {
      Parser parser;
      boost::system::error_code error;
      // With an error_code, put reports a bad head there and does not throw.
      parser.put(boost::asio::buffer(text), error);
      if (error) {
         // Marks the run as failed, so a parser that refuses the text does not pass for a fast
         // one.
         state.SkipWithError("The baseline does not parse");
      }
      benchmark::DoNotOptimize(parser);
   }
   state.SetItemsProcessed(state.iterations());
}

void BaselineResponses(benchmark::State& state) {
   Baseline<beast::response_parser<beast::empty_body>>(state, head);
}

void BaselineRequests(benchmark::State& state) {
   Baseline<beast::request_parser<beast::empty_body>>(state, requestHead);
}

// Names pair up by their first part: http_head for the response, http_request_head for the
// request.
BENCHMARK(Ours)->Name("http_head/ours");
BENCHMARK(BaselineResponses)->Name("http_head/baseline");
BENCHMARK(OurRequests)->Name("http_request_head/ours");
BENCHMARK(BaselineRequests)->Name("http_request_head/baseline");

}  // namespace
