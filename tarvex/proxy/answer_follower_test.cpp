#include "tarvex/proxy/answer_follower.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

using namespace Tarvex::Http;
using Request = AnswerFollower::Request;

namespace {

constexpr Request kPlain = Request::kPlain;
constexpr Request kHead = Request::kHead;
constexpr Request kWebSocket = Request::kWebSocket;

}  // namespace

TEST(AnswerFollower, FindsTheEndOfAnswersWhereverTheyAreCut) {
   enum End { kIdle, kOpen, kLost, kUpgraded };
   const struct {
      std::vector<Request> requests;
      std::string answers;
      End end = kIdle;
   } cases[] = {
         {{kPlain}, "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello"},
         {{kPlain}, "HTTP/1.1 404\r\ncontent-length:0\r\n\r\n"},
         {{kPlain},
          "HTTP/1.1 200 OK\r\nTransfer-Encoding: gzip, chunked\r\nContent-Length: 1\r\n\r\n"
          "5;x\r\n0\r\n\r\n\r\n0\r\nT: x\r\n\r\n"},
         {{kPlain},
          "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 Early\r\nContent-Length: 9\r\n\r\n"
          "HTTP/1.1 204 None\r\nContent-Length: 9\r\n\r\n"},
         {{kHead, kPlain, kHead},
          "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nHTTP/1.1 304 N\r\n\r\n"
          "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n"},
         {{kPlain}, "HTTP/1.0 200 OK\r\n\r\nHTTP/1.1 200 OK\r\n\r\n", kOpen},
         {{kPlain}, "HTTP/1.1 200 OK\r\nContent-Length: +5\r\n\r\nhello", kLost},
         {{kPlain},
          "HTTP/1.1 200 OK\r\nContent-Length: 5\r\nContent-Length: 6\r\n\r\nhello",
          kLost},
         {{kPlain}, "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nhello", kLost},
         {{kPlain}, "HTTP/1.1 200 OK\r\nTransfer-Encoding: gzip\r\n\r\nhello", kOpen},
         {{kPlain, kPlain},
          "HTTP/1.1 200 OK\nContent-Length: 5\n\nhelloHTTP/1.1 200 OK\r\nA: b\n"
          "Transfer-Encoding:\r\n chunked\n\r\n0\r\n\r\n"},
         {{kPlain}, "220 mail.test ready\r\n\r\nmore", kLost},
         {{kWebSocket}, "HTTP/1.1 101 Switching\r\n\r\n\x81\x05hello", kUpgraded},
         {{kWebSocket},
          "HTTP/1.1 426 Upgrade Required\r\nUpgrade: websocket\r\nContent-Length: 20\r\n\r\n"
          "upgrade: websocket\r\n"},
         // Nobody asked for a tunnel, so there is none.
         {{kPlain}, "HTTP/1.1 101 Switching\r\nUpgrade: websocket\r\n\r\nhello", kLost},
   };
   for (const auto& test : cases) {
      // What comes behind the last answer belongs to nobody.
      const std::string received = test.answers + "HTTP/1.1 200";
      for (size_t cut = 0; cut <= received.size(); ++cut) {
         AnswerFollower follower;
         for (const Request request : test.requests) {
            follower.Expect(request);
         }
         size_t taken = follower.Follow(std::string_view(received).substr(0, cut));
         taken += follower.Follow(std::string_view(received).substr(taken));
         EXPECT_EQ(taken, test.end == kIdle ? test.answers.size() : received.size())
               << test.answers << cut;
         EXPECT_EQ(follower.IsIdle(), test.end == kIdle) << test.answers << cut;
         EXPECT_EQ(follower.EndsWithConnection(), test.end == kOpen || test.end == kLost)
               << test.answers;
         EXPECT_EQ(follower.IsLost(), test.end == kLost) << test.answers;
         EXPECT_EQ(follower.IsUpgraded(), test.end == kUpgraded) << test.answers;
      }
   }
}

TEST(AnswerFollower, IsIdleOnlyBetweenAnswers) {
   AnswerFollower follower;
   EXPECT_TRUE(follower.IsIdle());
   follower.Expect(kPlain);
   const std::string answer =
         "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n1\r\na\r\n0\r\n\r\n";
   for (const char c : answer) {
      EXPECT_FALSE(follower.IsIdle());
      EXPECT_EQ(follower.Follow({&c, 1}), 1u);
   }
   EXPECT_TRUE(follower.IsIdle());
   EXPECT_EQ(follower.Follow("x"), 0u);
}
