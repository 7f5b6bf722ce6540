#include "tarvex/http/server/response_framing.h"

#include <gtest/gtest.h>

using namespace Tarvex;
using namespace Tarvex::Http;

namespace {

constexpr size_t kBlockSize = 8;
constexpr ClientTraits kModern{.CanKeepAlive = true, .UnderstandsChunking = true};
constexpr ClientTraits kWithoutChunks{.CanKeepAlive = true};
constexpr ClientTraits kNeedsLength{
      .CanKeepAlive = true, .UnderstandsChunking = true, .NeedsContentLength = true};

struct Answer {
   ClientTraits client;
   bool isHead = false;
   int64_t announced = -1;
   int64_t announcedLate = -1;  // behind the first piece of the body
   ResponseCode::Info status = ResponseCode::Ok;
   bool endsConnection = false;
   std::vector<std::string_view> body = {};
   // What comes of it.
   std::string wire;
   bool canGoOn;
};

// What the client gets, when the body is written as it is in the answer.
std::string Frame(ResponseFraming& framing, const Answer& answer) {
   Header fields;
   fields.Clear();
   std::string wire;
   const auto addNext = [&] {
      if (wire.empty()) {
         framing.BuildHead(answer.status, "", fields, !answer.endsConnection);
      }
      const std::string_view next = framing.Next();
      wire += next;
      return !next.empty();
   };
   framing.Announce(answer.announced);
   for (std::string_view data : answer.body) {
      while (!data.empty() && !framing.IsAnnouncedReached()) {
         if (const int64_t direct = framing.GetDirectLength(data.size())) {
            framing.Skip(direct);
            wire += data.substr(0, direct);
            data.remove_prefix(direct);
         } else {
            data.remove_prefix(framing.Take(data.data(), data.size()));
            if (!data.empty()) {
               addNext();
            }
         }
      }
      if (answer.announcedLate >= 0 && wire.empty()) {
         framing.Announce(answer.announcedLate);
      }
   }
   framing.End();
   while (addNext()) {
   }
   return wire;
}

TEST(ResponseFraming, FitsTheClientAndTheBody) {
   const std::string ok = "HTTP/1.1 200 OK\r\nConnection: ";
   const std::string keep = ok + "Keep-Alive\r\n", close = ok + "close\r\n";
   const Answer answers[] = {
         // What fits into one block.
         {.client = kModern,
          .body = {"1234", "5678"},
          .wire = keep + "Content-Length: 8\r\n\r\n12345678",
          .canGoOn = true},
         {.client = ClientTraits(),
          .body = {"1"},
          .wire = close + "Content-Length: 1\r\n\r\n1",
          .canGoOn = false},
         // And what does not.
         {.client = kModern,
          .body = {"12345", "6789abcdefghijkl"},
          .wire = keep + "Transfer-Encoding: chunked\r\n\r\n"
                         "8\r\n12345678\r\n8\r\n9abcdefg\r\n5\r\nhijkl\r\n0\r\n\r\n",
          .canGoOn = true},
         {.client = kWithoutChunks,
          .body = {"12345", "6789a"},
          .wire = close + "\r\n123456789a",
          .canGoOn = false},
         {.client = kNeedsLength,
          .body = {"12345", "6789a"},
          .wire = keep + "Content-Length: 10\r\n\r\n123456789a",
          .canGoOn = true},
         // A length that is kept, exceeded, and not reached.
         {.client = kModern,
          .announced = 10,
          .body = {"12345", "6789a"},
          .wire = keep + "Content-Length: 10\r\n\r\n123456789a",
          .canGoOn = true},
         {.client = kModern,
          .announced = 9,
          .body = {"12345", "6789a", "b"},
          .wire = keep + "Content-Length: 9\r\n\r\n123456789",
          .canGoOn = true},
         {.client = kModern,
          .announced = 11,
          .body = {"12345", "6789a"},
          .wire = keep + "Content-Length: 11\r\n\r\n123456789a",
          .canGoOn = false},
         {.client = kModern,
          .announced = 11,
          .body = {"12345"},
          .wire = close + "Content-Length: 11\r\n\r\n12345",
          .canGoOn = false},
         {.client = kNeedsLength,
          .announced = 5,
          .wire = close + "Content-Length: 5\r\n\r\n",
          .canGoOn = false},
         // Known only when more than a block is there, and too short for what is there.
         {.client = kNeedsLength,
          .announcedLate = 12,
          .body = {"123456789a", "bc"},
          .wire = keep + "Content-Length: 12\r\n\r\n123456789abc",
          .canGoOn = true},
         {.client = kModern,
          .announcedLate = 2,
          .body = {"12345", "6"},
          .wire = keep + "Content-Length: 5\r\n\r\n12345",
          .canGoOn = true},
         // The server has no more answers.
         {.client = kModern,
          .endsConnection = true,
          .body = {"123456789"},
          .wire = close + "Transfer-Encoding: chunked\r\n\r\n8\r\n12345678\r\n1\r\n9\r\n0\r\n\r\n",
          .canGoOn = false},
         // Behind these a body would be the next answer.
         {.client = kModern,
          .status = ResponseCode::NoContent,
          .body = {"12345"},
          .wire = "HTTP/1.1 204 No Content\r\nConnection: Keep-Alive\r\n\r\n",
          .canGoOn = true},
         {.client = kModern,
          .status = ResponseCode::NotModified,
          .body = {"12345", "6789a"},
          .wire = "HTTP/1.1 304 Not Modified\r\nConnection: Keep-Alive\r\n\r\n",
          .canGoOn = true},
         {.client = kWithoutChunks,
          .announced = 10,
          .status = ResponseCode::NotModified,
          .body = {"12345", "6789a"},
          .wire = "HTTP/1.1 304 Not Modified\r\nConnection: Keep-Alive\r\n"
                  "Content-Length: 10\r\n\r\n",
          .canGoOn = true},
         // An answer to HEAD says how long its body would be.
         {.client = kModern,
          .isHead = true,
          .body = {"12345", "6789a"},
          .wire = keep + "Content-Length: 10\r\n\r\n",
          .canGoOn = true},
         {.client = kModern,
          .isHead = true,
          .announced = 99,
          .wire = keep + "Content-Length: 99\r\n\r\n",
          .canGoOn = true},
   };
   for (const Answer& answer : answers) {
      ResponseFraming framing(answer.client, answer.isHead, kBlockSize);
      EXPECT_EQ(answer.wire, Frame(framing, answer));
      EXPECT_EQ(answer.canGoOn, framing.CanGoOn()) << answer.wire;
   }
}

}  // namespace
