/*
 * Pins down, byte for byte, the responses that the proxy writes itself, and the helpers that its
 * redirects are built from. A fixed time goes into the builders, so that the Date field can be
 * compared as text. The URL and host helpers are checked apart, with their results and the input
 * at which they throw.
 */
#include "tarvex/proxy/own_answers.h"

#include <gtest/gtest.h>

#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::Http;

namespace {

const System::DateTime kNow(2024, 4, 5, 9, 5, 3, 0);

}  // namespace

TEST(OwnAnswers, AreWhole) {
   const std::string head =
         "HTTP/1.1 404 Not Found\r\nDate: Fri, 5 Apr 2024 09:05:03 GMT\r\nConnection: close\r\n"
         "Content-Type: text/html\r\nContent-Length: 48\r\n\r\n";
   // The length is that of the page: 16 characters before the status text, 13 for "404 Not Found"
   // and 19 behind it make 48.
   EXPECT_EQ(BuildResponse(ResponseCode::NotFound, AnswerBody::kPage, true, kNow),
             head + "<HTML><BODY><H1>404 Not Found</H1></BODY></HTML>");
   // The head stays the same, length 48 included, though no page follows, as an answer to HEAD
   // needs it.
   EXPECT_EQ(BuildResponse(ResponseCode::NotFound, AnswerBody::kAnnounced, true, kNow), head);
   EXPECT_EQ(BuildResponse(ResponseCode::Ok, AnswerBody::kNone, false, kNow),
             "HTTP/1.1 200 OK\r\nDate: Fri, 5 Apr 2024 09:05:03 GMT\r\n"
             "Content-Type: text/html\r\nContent-Length: 0\r\n\r\n");
   EXPECT_EQ(BuildRedirectResponse(307, "http://h/x", AnswerBody::kPage, kNow),
             "HTTP/1.1 302 Found\r\nDate: Fri, 5 Apr 2024 09:05:03 GMT\r\nLocation: http://h/x\r\n"
             "Connection: close\r\nContent-Type: text/html\r\nContent-Length: 44\r\n\r\n"
             "<HTML><BODY><H1>302 Found</H1></BODY></HTML>");
}

TEST(OwnAnswers, StayWholeWithAnyReason) {
   // CR and LF each turn into a blank, or the reason could add a header field. The page escapes
   // the angle brackets too, and its length is counted after that.
   const std::string answer = BuildResponse({503, "a\r\nSet-Cookie: <b>"}, AnswerBody::kPage, true,
                                            System::DateTime(2024, 4, 15, 9, 5, 3, 0));
   EXPECT_TRUE(answer.starts_with("HTTP/1.1 503 a  Set-Cookie: <b>\r\nDate: Mon, 15 Apr 2024 "));
   const std::string page = "<HTML><BODY><H1>503 a  Set-Cookie: &lt;b&gt;</H1></BODY></HTML>";
   EXPECT_TRUE(
         answer.ends_with("Content-Length: " + std::to_string(page.size()) + "\r\n\r\n" + page))
         << answer;
   EXPECT_THROW(BuildRedirectResponse(301, "http://h/\r\nA: b", AnswerBody::kPage, kNow),
                InvalidArgumentException);
}

TEST(OwnAnswers, BuildUrlsForRedirects) {
   EXPECT_EQ(BuildRedirectUrl(true, "::1", 8443, "x"), "https://[::1]:8443/x");
   // -1 leaves the port out, while 0 is written like another port.
   EXPECT_EQ(BuildRedirectUrl(true, "::1", -1, ""), "https://[::1]");
   EXPECT_EQ(BuildRedirectUrl(false, "h", 0, "/x?y"), "http://h:0/x?y");
   EXPECT_THROW(BuildRedirectUrl(true, "", -1, "/"), InvalidArgumentException);
   EXPECT_THROW(BuildRedirectUrl(true, "h", -2, "/"), InvalidArgumentException);
   EXPECT_THROW(BuildRedirectUrl(true, "h", 65536, "/"), InvalidArgumentException);

   // The host comes back in lower case, without port and brackets; a missing Host and an empty one
   // both give an empty string.
   const struct {
      const char* fields;
      const char* host;
   } cases[] = {
         {"X-Forwarded-Host: evil\r\nHost: Example.com:8080\r\n", "example.com"},
         {"host:[::1]:80\r\n", "::1"},
         {"Host:\r\n", ""},
         {"", ""},
   };
   for (const auto& test : cases) {
      ProxiedHead head;
      ASSERT_FALSE(head.Parse(std::string("GET / HTTP/1.1\r\n") + test.fields + "\r\n"));
      EXPECT_EQ(HostFromHeader(head), test.host) << test.fields;
   }
   ProxiedHead head;
   ASSERT_FALSE(head.Parse("GET / HTTP/1.1\r\nHost: a:b\r\n\r\n"));
   EXPECT_THROW(HostFromHeader(head), InvalidArgumentException);
}
