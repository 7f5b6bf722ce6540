/*
 * Checks that the end of a head is found, and a bare LF refused, wherever the bytes are cut in
 * two, and that a head over the limit stays incomplete.
 */
#include "tarvex/http/message/head_scanner.h"

#include <gtest/gtest.h>

#include <string>

#include "tarvex/http/message/exceptions.h"

using namespace Tarvex::Http;
using Kind = HeadScanner::Kind;

TEST(HeadScanner, FindsTheEndHoweverTheBytesArrive) {
   const struct {
      Kind kind;
      std::string leading;
      std::string head;
   } cases[] = {
         {Kind::kRequest, "", "GET / HTTP/1.1\r\nA: b\r\n\r\n"},
         {Kind::kRequest, "\r\n\r\n", "GET / HTTP/1.0\r\n\r\n"},
         {Kind::kResponse, "", "HTTP/1.1 200 OK\r\n\r\n"},
         {Kind::kResponse, "", "\r\n"},
         {Kind::kOddResponse, "", "HTTP/1.1 200 OK\nA: b\r\nB:\r\r\n\n"},
         {Kind::kOddResponse, "", "HTTP/1.1 200 OK\n\r\n"},
   };
   for (const auto& test : cases) {
      // The bytes behind the head hold an empty line too, which a scanner that ran on would take.
      const std::string text = test.leading + test.head + "\r\nbody\r\n\r\n";
      const size_t length = test.leading.size() + test.head.size();
      for (size_t cut = 0; cut <= text.size(); ++cut) {
         // The limit is exactly the length up to the head's end, which must still be enough.
         HeadScanner scanner(test.kind, length);
         const size_t first = scanner.Feed(text.data(), cut);
         EXPECT_EQ(first, std::min(cut, length));
         EXPECT_EQ(scanner.IsComplete(), cut >= length);
         // What the first call left is fed again; once the head is complete, the second call takes
         // nothing.
         EXPECT_EQ(first + scanner.Feed(text.data() + first, text.size() - first), length) << cut;
         EXPECT_TRUE(scanner.IsComplete());
         EXPECT_EQ(scanner.GetLeadingLength(), test.leading.size());
      }
   }
}

TEST(HeadScanner, StopsAtItsLimitAndAtBareLineFeeds) {
   const std::string head = "GET / HTTP/1.1\r\n\r\n";
   // One byte short, so all but the last LF is taken.
   HeadScanner scanner(Kind::kRequest, head.size() - 1);
   EXPECT_EQ(scanner.Feed(head.data(), head.size()), head.size() - 1);
   EXPECT_TRUE(scanner.IsTooLong());

   for (const std::string text : {"\n", "GET / HTTP/1.1\nA: b\r\n\r\n", "GET / HTTP/1.1\r\n\n"}) {
      for (size_t cut = 0; cut <= text.size(); ++cut) {
         HeadScanner strict(Kind::kRequest, 100);
         // Depending on the cut, either call may meet the bare LF, so both stand in one statement.
         EXPECT_THROW(strict.Feed(text.data(), cut);
                      strict.Feed(text.data() + cut, text.size() - cut), MalformedHeaderException);
      }
   }
}
