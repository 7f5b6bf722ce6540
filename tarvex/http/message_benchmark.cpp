/*
 * Measures how long it takes to turn the bytes of one response head into a parsed object, with
 * HeadScanner and ResponseHeader on one side and the Boost.Beast parser on the other. Both loops
 * read the same text and build their objects anew in each iteration, so construction counts in
 * both results.
 */
#include <benchmark/benchmark.h>

#include <boost/asio/buffer.hpp>
#include <boost/beast/http/empty_body.hpp>
#include <boost/beast/http/parser.hpp>
#include <string>

#include "tarvex/http/head_scanner.h"
#include "tarvex/http/header.h"

namespace {

using namespace Tarvex::Http;

// The empty line at the end completes the head, and the length of 0 fits the empty body type of
// the baseline.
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

// From received bytes to a head whose fields can be asked for.
void Ours(benchmark::State& state) {
   for (auto _ : state) {
      HeadScanner scanner(HeadScanner::Kind::kResponse, 8192);
      // The scanner has to run first, since its result is the length that Parse gets.
      const size_t length = scanner.Feed(head.data(), head.size());
      ResponseHeader header;
      header.Parse(head.data(), static_cast<int32_t>(length));
      // Keeps the compiler from dropping work whose result nobody reads.
      benchmark::DoNotOptimize(header);
   }
   state.SetItemsProcessed(state.iterations());
}

void Baseline(benchmark::State& state) {
   namespace beast = boost::beast::http;
   for (auto _ : state) {
      beast::response_parser<beast::empty_body> parser;
      boost::system::error_code error;
      parser.put(boost::asio::buffer(head), error);
      if (error) {
         state.SkipWithError("The baseline does not parse");
      }
      benchmark::DoNotOptimize(parser);
   }
   state.SetItemsProcessed(state.iterations());
}

BENCHMARK(Ours)->Name("http_head/ours");
BENCHMARK(Baseline)->Name("http_head/baseline");

}  // namespace
