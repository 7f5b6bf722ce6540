/*
 * Feeds literal heads to Header and ResponseHeader and compares the fields, cookies, lengths and
 * exceptions that come out. Small helpers do the parsing and turn results into strings, so that
 * one comparison covers all fields of a head. Requests are tried for strictness, responses for the
 * repairs made to odd text and for the message of each refusal. The last test looks at the body's
 * framing and the reuse of the connection.
 */
#include "tarvex/http/message/header.h"

#include <gtest/gtest.h>

#include <string>

#include "tarvex/http/message/exceptions.h"

using namespace Tarvex;
using namespace Tarvex::Http;

namespace {

// Wants only the fields and their blank line, without a request line.
Header ParseRequest(const std::string& fields) {
   Header header;
   header.ParseRequestFields(fields.data(), static_cast<int32_t>(fields.size()));
   return header;
}

ResponseHeader ParseResponse(const std::string& head) {
   ResponseHeader header;
   header.Parse(head.data(), static_cast<int32_t>(head.size()));
   return header;
}

// FieldMap sorts by name without regard to case, so the order of arrival does not show in the
// text.
std::string FieldsOf(const Header& header) {
   FieldMap fields;
   header.GetFields(fields);
   std::string text;
   for (const auto& [name, value] : fields) {
      text += name + "=" + value + "|";
   }
   return text;
}

// An exception of another type passes through and fails the test. The caller names Error; Function
// is deduced.
template <typename Error, typename Function>
std::string MessageOf(Function function) {
   try {
      function();
   } catch (const Error& error) {
      return error.what();
   }
   return "nothing thrown";
}

}  // namespace

TEST(Header, ReadsTheFieldsOfARequest) {
   // The three spellings of Accept give one entry: the first spelling stays, the blanks around "a
   // b" go, and the empty one adds no comma. Cookie is missing from the expected text because it
   // became two cookies.
   const Header header = ParseRequest(
         "Host: a:80\r\nAccept: \t a b \t\r\naccept:\r\nACCEPT:c\r\nCookie: a=1; b=2\r\n"
         "Content-length: 12\r\nTransfer-Encoding: Chunked\r\nX-Empty:\r\n\r\n");
   EXPECT_EQ(FieldsOf(header),
             "Accept=a b,c|Content-length=12|Host=a:80|Transfer-Encoding=Chunked|X-Empty=|");
   EXPECT_EQ(header.GetContentLength(), 12);
   EXPECT_TRUE(header.IsChunked());
   ASSERT_EQ(header.GetCookies().size(), 2u);
   std::string value;
   EXPECT_TRUE(header.GetField("aCCept", value));
   EXPECT_EQ(value, "a b,c");
   EXPECT_EQ(ParseRequest("\r\n").GetContentLength(), -1);
}

// Whoever forwarded such a request may have seen another body than we do.
TEST(Header, RefusesRequestsThatCanBeReadInTwoWays) {
   using namespace std::string_literals;
   // The s suffix keeps the bytes from the NUL on in "A: b\0c", which a plain literal would lose
   // on its way into a string.
   for (const std::string& fields : {
              "Transfer-Encoding : chunked\r\n"s,
              "Transfer-Encoding\r\n : chunked\r\n"s,
              "A: b\r\n Content-Length: 5\r\n"s,
              " A: b\r\n"s,
              "Transfer-Encoding: \vchunked\r\n"s,
              "Transfer-Encoding: gzip, chunked\r\n"s,
              "Transfer-Encoding: chunked\r\nTransfer-Encoding: chunked\r\n"s,
              "Transfer-Encoding:\r\n"s,
              "Content-Length: +5\r\n"s,
              "Content-Length: -5\r\n"s,
              "Content-Length: 0x5\r\n"s,
              "Content-Length:\r\n"s,
              "Content-Length: 5\r\nContent-Length: 5\r\n"s,
              "Content-Length: 5\r\nContent-Length:\r\n"s,
              "Transfer-Encoding:\r\nTransfer-Encoding: chunked\r\n"s,
              "Content-Length: 9223372036854775808\r\n"s,
              "A: b\nContent-Length: 5\r\n"s,
              "A: b\rContent-Length: 5\r\n"s,
              "A: b\0c\r\n"s,
              "Foo\r\n"s,
              ": b\r\n"s,
              "A: b\r\n\r\nC: d\r\n"s,
              "A\x80: b\r\n"s,
        }) {
      // The blank line is added here, so a refusal comes from the fields and not from a missing
      // end.
      EXPECT_THROW(ParseRequest(fields + "\r\n"), MalformedHeaderException) << fields;
   }
   const std::string whole = "Host: a\r\nContent-Length: 5\r\n\r\n";
   // Every shorter piece has to be refused, the empty one and "Host: a\r\n" included.
   for (size_t length = 0; length < whole.size(); ++length) {
      EXPECT_THROW(ParseRequest(whole.substr(0, length)), MalformedHeaderException) << length;
   }
}

TEST(Header, SetFieldsReplaceWhatWasReceived) {
   Header header = ParseRequest("A: 1\r\nB: 2\r\na: 3\r\n\r\n");
   // Replaces both "A: 1" and "a: 3" under the spelling "A"; the longer value must not disturb the
   // other fields.
   header.SetField("a", "longer than before");
   header.SetField("b", "");
   header.SetField("C", "4");
   EXPECT_EQ(FieldsOf(header), "A=longer than before|B=|C=4|");
   EXPECT_EQ(header.RemoveField("c"), 1u);
   EXPECT_EQ(header.RemoveField("c"), 0u);
   header.SetField("Connection", "Close");
   EXPECT_TRUE(header.IsConnectionKeepAlive());
   header.SetField("Connection", "close");
   EXPECT_FALSE(header.IsConnectionKeepAlive());
   header.Clear();
   EXPECT_EQ(FieldsOf(header), "");
}

TEST(Header, ReadsResponsesLeniently) {
   // The fold's CR LF and the two blanks behind it make four blanks in X-A, and \x02 makes one
   // more. The literal is split behind \x02 because the escape would otherwise take in the 3.
   const ResponseHeader header = ParseResponse(
         "HTTP/1.0   451 For \x01legal reasons\r\nX-A : 1\r\n  2\x02"
         "3\r\nFoo\r\n"
         "Set-Cookie: a=1\r\nContent-Type: text/xml\r\nTransfer-Encoding: Identity\r\n\r\n");
   EXPECT_EQ(header.GetStatus().code, 451);
   EXPECT_EQ(header.GetStatus().reason, "For  legal reasons");
   EXPECT_EQ(header.GetVersion(), 0x100);
   EXPECT_EQ(FieldsOf(header),
             "Content-Type=text/xml|Foo=|Transfer-Encoding=Identity|X-A=1    2 3|");
   EXPECT_FALSE(header.IsChunked());
   EXPECT_EQ(header.GetCookies().size(), 1u);
   // The library knows 404, so its own reason replaces the one received; 451 above kept the
   // received one.
   EXPECT_EQ(ParseResponse("HTTP/1.1 404 Nothing here\r\n\r\n").GetStatus().reason, "Not Found");
}

TEST(Header, SaysWhatIsWrongWithAResponse) {
   // The message tells which check refused the head: "A: b" without a line end gives "Next CRLF
   // not found", and with one but no blank line "Last CRLF not found".
   const struct {
      const char* head;
      const char* message;
   } cases[] = {
         {"HTTP/1.1 200 OK", "First CRLF not found"},
         {"\r\n", "First SP not found"},
         {"HTTP/2.0 200 OK\r\n\r\n", "Unknown HTTP-Version: HTTP/2.0"},
         {"HTTP/1.1 204\r\n\r\n", "Second SP not found"},
         {"HTTP/1.1 2x0 OK\r\n\r\n", "Invalid status code"},
         {"HTTP/1.1 200 OK\nContent-Length: 5\r\n\r\n", "Line feed without carriage return"},
         {"HTTP/1.1 200 OK\r\nA: b\nC: d\r\n\r\n", "Line feed without carriage return"},
         {"HTTP/1.1 200 OK\r\nA: b", "Next CRLF not found"},
         {"HTTP/1.1 200 OK\r\nA: b\r\n", "Last CRLF not found"},
         {"HTTP/1.1 200 OK\r\n\r\nA: b\r\n\r\n", "Empty chunk"},
         {"HTTP/1.1 200 OK\r\n: b\r\n\r\n", "Empty field name"},
         {"HTTP/1.1 200 OK\r\nContent-Length: -1\r\n\r\n", "Content-Length is a negative value"},
   };
   for (const auto& test : cases) {
      EXPECT_EQ(MessageOf<MalformedHeaderException>([&] { ParseResponse(test.head); }),
                test.message);
   }
   // Joined as "5,6" the two are no number, hence the other exception type.
   EXPECT_THROW(ParseResponse("HTTP/1.1 200 OK\r\nContent-Length: 5\r\nContent-Length: 6\r\n\r\n"),
                NumberFormatException);
}

TEST(Header, KnowsWhereTheBodyOfAResponseEnds) {
   using Kind = BodyFraming::Kind;
   // The heads lack their blank line, which is added below. toHead marks the answer to a HEAD
   // request. Reuse is judged apart from the kind, so kUntilClose goes with true in two rows.
   const struct {
      const char* head;
      bool toHead;
      Kind kind;
      bool reuse;
   } cases[] = {
         {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n", false, Kind::kLength, true},
         {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n", true, Kind::kNone, true},
         {"HTTP/1.1 304 Not Modified\r\nContent-Length: 5\r\n", false, Kind::kNone, true},
         {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\nTransfer-Encoding: chunked\r\n", false,
          Kind::kChunked, true},
         {"HTTP/1.1 200 OK\r\nConnection: x, Close\r\n", false, Kind::kUntilClose, false},
         {"HTTP/1.1 200 OK\r\nContent-Length:\r\n", false, Kind::kUntilClose, true},
         {"HTTP/1.0 200 OK\r\nContent-Length: 0\r\n", false, Kind::kLength, false},
         {"HTTP/1.0 200 OK\r\nConnection: Keep-Alive\r\n", false, Kind::kUntilClose, true},
   };
   for (const auto& test : cases) {
      const ResponseHeader header = ParseResponse(std::string(test.head) + "\r\n");
      EXPECT_EQ(header.GetBodyFraming(test.toHead).kind, test.kind) << test.head;
      EXPECT_EQ(header.AllowsReuse(), test.reuse) << test.head;
   }
   // Both codes are below 200, but no further HTTP answer follows a 101.
   EXPECT_TRUE(ParseResponse("HTTP/1.1 103 Early Hints\r\n\r\n").IsInterim());
   EXPECT_FALSE(ParseResponse("HTTP/1.1 101 Switching Protocols\r\n\r\n").IsInterim());
}
