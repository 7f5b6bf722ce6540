/*
 * Feeds whole request heads to the parser and looks at what comes out. One table holds heads that
 * must be refused, with the status; the second holds heads that must pass, with the target and the
 * framing read from them; the third is about the Upgrade field. In the first and third each row
 * gets a parser of its own, while the second sends its rows through a single one, so that
 * leftovers of an earlier head would show.
 */
#include "tarvex/proxy/proxied_head.h"

#include <gtest/gtest.h>

#include <string>

using namespace Tarvex::Http;

namespace {

// Each field in the argument brings its own CR LF; the one added here is the empty line that ends
// the head.
std::string Get(const std::string& fields) {
   return "GET /a HTTP/1.1\r\n" + fields + "\r\n";
}

}  // namespace

// What a server behind the proxy may frame or read in another way must not reach it.
TEST(ProxiedHead, RefusesWhatServersReadInDifferentWays) {
   // 9223372036854775808 is 2^63, one more than an int64_t holds. The row with a zero byte gives
   // its length, 8, since a string made from the bare literal would end at that byte.
   const struct {
      std::string head;
      // The method is checked before the version and the target, so "PRI * HTTP/2.0" gets 501 and
      // not 400.
      int32_t status = 400;
   } cases[] = {
         {Get("Content-Length: 5\r\nContent-Length: 5\r\n")},
         {Get("Content-Length: 5\r\nTransfer-Encoding: chunked\r\n")},
         {Get("Transfer-Encoding:chunked\r\nContent-Length:5\r\n")},
         {Get("Content-Length: +5\r\n")},
         {Get("Content-Length: -1\r\n")},
         {Get("Content-Length: 5, 5\r\n")},
         {Get("Content-Length:\r\n")},
         {Get("Content-Length: 9223372036854775808\r\n")},
         {Get("Transfer-Encoding: chunked\r\nTransfer-Encoding: chunked\r\n")},
         {Get("Transfer-Encoding: gzip, chunked\r\n")},
         {Get("Transfer-Encoding: identity\r\n")},
         {"GET /a HTTP/1.0\r\nTransfer-Encoding: chunked\r\n\r\n"},
         {Get("Content-Length : 5\r\n")},
         {Get("Content Length: 5\r\n")},
         {Get("A: b\r\n Content-Length: 5\r\n")},
         {Get(" A: b\r\n")},
         {Get("A: b\rContent-Length: 5\r\n")},
         {Get("A: b\nContent-Length: 5\r\n")},
         {Get(std::string("A: b\0c\r\n", 8))},
         {Get("no colon\r\n")},
         {"GET /a b HTTP/1.1\r\n\r\n"},
         {"GET  /a HTTP/1.1\r\n\r\n"},
         {"GET /a\tb HTTP/1.1\r\n\r\n"},
         {"GET /a\rb HTTP/1.1\r\n\r\n"},
         {"GET /a\x7f HTTP/1.1\r\n\r\n"},
         {"GET /a HTTP/1.2\r\n\r\n"},
         {"GET /a HTTP/2.0\r\n\r\n"},
         {"GET /a HTTP/1.1 \r\n\r\n"},
         {"GET /a http/1.1\r\n\r\n"},
         {"GET /a\r\n\r\n"},
         {"GET HTTP/1.1\r\n\r\n"},
         {"GET ?x HTTP/1.1\r\n\r\n"},
         {"GET .. HTTP/1.1\r\n\r\n"},
         {"OPTIONS * HTTP/1.1\r\n\r\n"},
         {"GET http://a/x HTTP/1.1\r\nHost: b\r\n\r\n"},
         {"GET http://a/x HTTP/1.1\r\nHost: a\r\nHost: b\r\n\r\n"},
         {"GET http://a:81/x HTTP/1.1\r\nHost: a\r\n\r\n"},
         {"TRACE /a HTTP/1.1\r\n\r\n", 501},
         {"FOO /a HTTP/1.1\r\n\r\n", 501},
         {"get /a HTTP/1.1\r\n\r\n", 501},
         {"PRI * HTTP/2.0\r\n\r\n", 501},
   };
   for (const auto& test : cases) {
      ProxiedHead head;
      const auto refusal = head.Parse(test.head);
      ASSERT_TRUE(refusal) << test.head;
      EXPECT_EQ(refusal->status.code, test.status) << test.head;
      EXPECT_FALSE(refusal->reason.empty());
   }
}

TEST(ProxiedHead, ReadsTargetAndFraming) {
   using Kind = BodyFraming::Kind;
   // In the first row "/./" and the double slash shrink to one slash and "c/.." cancels out, while
   // the "/../" behind the question mark stays, being part of the query.
   const struct {
      std::string head;
      std::string target;
      Kind kind = Kind::kNone;
      int64_t length = 0;
   } cases[] = {
         {"GET /a/./b//c/../d?x=/../y HTTP/1.1\r\n\r\n", "/a/b/d?x=/../y"},
         {"GET /../.. HTTP/1.0\r\n\r\n", "/"},
         {"GET /\xc3\xa4 HTTP/1.1\r\n\r\n", "/\xc3\xa4"},
         {"OPTIONS /x HTTP/1.1\r\n\r\n", "/x"},
         {"GET http://A.test:80/x/../y?z HTTP/1.1\r\nhost:a.test\r\n\r\n", "/y?z"},
         {"GET HTTPS://a HTTP/1.1\r\nHost: a:443\r\n\r\n", "/"},
         {"GET http://a?x HTTP/1.0\r\n\r\n", "/?x"},
         {"CONNECT tun:1 HTTP/1.1\r\nHost: tun:1\r\n\r\n", "tun:1"},
         {"PUT /a HTTP/1.1\r\nX-Content-Length: 7\r\ncontent-length:\t42 \r\n\r\n", "/a",
          Kind::kLength, 42},
         {"HEAD /a HTTP/1.1\r\nContent-Length: 10\r\n\r\n", "/a", Kind::kLength, 10},
         {"POST /a HTTP/1.1\r\ntransfer-encoding:Chunked\r\n\r\n", "/a", Kind::kChunked},
   };
   ProxiedHead head;  // takes one after the other, as on a connection
   for (const auto& test : cases) {
      const auto refusal = head.Parse(test.head);
      // The reason is read just when the assertion fails, when there is a refusal to read it from.
      ASSERT_FALSE(refusal) << test.head << refusal->reason;
      EXPECT_EQ(head.GetTarget(), test.target);
      EXPECT_EQ(head.GetBodyFraming().kind, test.kind) << test.head;
      // The chunked row comes behind one with length 10 and expects 0, so a length kept from
      // before would fail.
      EXPECT_EQ(head.GetBodyFraming().length, test.length) << test.head;
   }
}

TEST(ProxiedHead, KnowsWhoAsksForAWebSocketAlone) {
   const struct {
      std::string fields;
      bool asks;
   } cases[] = {
         {"UPGRADE:WebSocket\r\n", true},        {"Upgrade: websocket \r\n", true},
         {"Upgrade: websocket, h2c\r\n", false}, {"Upgrade: websocket\r\nUpgrade: h2c\r\n", false},
         {"X-Upgrade: websocket\r\n", false},    {"Upgrade: h2c\r\n", false},
   };
   for (const auto& test : cases) {
      ProxiedHead head;
      // Rows that expect false are still accepted: asking for another protocol is no reason to
      // refuse.
      ASSERT_FALSE(head.Parse(Get(test.fields)));
      EXPECT_EQ(head.IsWebSocketUpgrade(), test.asks) << test.fields;
   }
}
