#include "tarvex/proxy/request_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "tarvex/proxy/proxied_head.h"

using namespace Tarvex::Http;
using HeadState = RequestBuffer::HeadState;

namespace {

size_t Put(RequestBuffer& buffer, std::string_view text, bool mayGrow) {
   const auto space = buffer.GetReadSpace(mayGrow);
   const size_t count = std::min(space.size(), text.size());
   std::copy_n(text.begin(), count, space.begin());
   buffer.EndRead(count);
   return count;
}

// Sends pieces of text through a buffer as a proxy does, with each head replaced. Runs are written
// while the next piece is read, if `overlap` is set.
std::string Pass(RequestBuffer& buffer, const std::vector<std::string_view>& pieces, bool overlap,
                 bool mayGrow) {
   std::string passed;
   BodyFollower body;
   std::string_view run;
   bool inBody = false;
   const auto finishRun = [&] {
      if (!run.empty()) {
         passed += run;
         run = {};
         buffer.EndWrite();
         inBody = !body.IsComplete();
      }
   };
   const auto proceed = [&](bool leaveRun) {
      while (run.empty()) {
         if (!inBody) {
            if (buffer.ScanHead() != HeadState::kComplete) {
               return;
            }
            ProxiedHead head;
            EXPECT_FALSE(head.Parse(buffer.GetHead()));
            body.Start(head.GetBodyFraming());
            EXPECT_TRUE(buffer.ReplaceHead("longer " + head.GetText()));
            inBody = true;
         }
         run = buffer.BeginWrite(body);
         EXPECT_FALSE(body.IsBroken());
         if (run.empty() || leaveRun) {
            return;
         }
         finishRun();
      }
   };
   for (std::string_view piece : pieces) {
      while (!piece.empty()) {
         const size_t count = Put(buffer, piece, mayGrow || !inBody);
         piece.remove_prefix(count);
         if (count == 0 || !overlap) {
            finishRun();
         }
         proceed(overlap);
      }
   }
   finishRun();
   proceed(false);
   return passed;
}

constexpr std::string_view kRequests =
      "\r\nPOST /a HTTP/1.1\r\nContent-Length: 12\r\n\r\nGET / \r\n\r\n12"
      "GET /b HTTP/1.1\r\n\r\n"
      "\r\nPUT /c HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n"
      "5;x=y\r\n\r\n0\r\n\r\n1A\r\nabcdefghijklmnopqrstuvwxyz\r\n0\r\nTrailer: t\r\n\r\n"
      "HEAD /d HTTP/1.1\r\nContent-Length: 3\r\n\r\nabc";

constexpr std::string_view kPassed =
      "longer POST /a HTTP/1.1\r\nContent-Length: 12\r\n\r\nGET / \r\n\r\n12"
      "longer GET /b HTTP/1.1\r\n\r\n"
      "longer PUT /c HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n"
      "5;x=y\r\n\r\n0\r\n\r\n1A\r\nabcdefghijklmnopqrstuvwxyz\r\n0\r\nTrailer: t\r\n\r\n"
      "longer HEAD /d HTTP/1.1\r\nContent-Length: 3\r\n\r\nabc";

}  // namespace

TEST(RequestBuffer, PassesRequestsOnWhereverTheyAreCut) {
   for (const size_t size : {60u, 64u, 100u, 1000u}) {
      for (const bool overlap : {false, true}) {
         for (const bool mayGrow : {false, true}) {
            for (size_t cut = 0; cut <= kRequests.size(); ++cut) {
               RequestBuffer buffer(
                     {.frontReserve = 7, .initialSize = size, .maxSize = 1000, .growRatio = 1.1});
               ASSERT_EQ(Pass(buffer, {kRequests.substr(0, cut), kRequests.substr(cut)}, overlap,
                              mayGrow),
                         kPassed)
                     << size << ' ' << overlap << mayGrow << ' ' << cut;
               EXPECT_TRUE(buffer.GetData().empty());
            }
         }
      }
   }
}

TEST(RequestBuffer, TakesHeadsUpToItsSize) {
   for (const size_t length : {65536u, 65537u}) {
      RequestBuffer buffer({.frontReserve = 0});
      std::string text = "GET /a HTTP/1.1\r\nA: ";
      text += std::string(length - text.size() - 4, 'x') + "\r\n\r\n";
      HeadState state = HeadState::kIncomplete;
      for (std::string_view rest(text); !rest.empty() && state == HeadState::kIncomplete;) {
         const size_t count = Put(buffer, rest, true);
         ASSERT_GT(count, 0u);
         rest.remove_prefix(count);
         state = buffer.ScanHead();
      }
      EXPECT_EQ(state, length == 65536 ? HeadState::kComplete : HeadState::kTooLong);
   }
   RequestBuffer buffer({.frontReserve = 0});
   Put(buffer, "GET /a HTTP/1.1\n\n", true);
   EXPECT_EQ(buffer.ScanHead(), HeadState::kMalformed);
}

TEST(RequestBuffer, RefusesAHeadThatOutgrowsItsReserve) {
   RequestBuffer buffer({.frontReserve = 10});
   Put(buffer, "GET /a HTTP/1.1\r\n\r\nbody", true);
   ASSERT_EQ(buffer.ScanHead(), HeadState::kComplete);
   const std::string head(buffer.GetHead());
   EXPECT_FALSE(buffer.ReplaceHead(std::string(11, 'x') + head));
   EXPECT_EQ(buffer.GetHead(), head);
   EXPECT_TRUE(buffer.ReplaceHead(std::string(10, 'x') + head));
   EXPECT_EQ(buffer.GetDataBehindHead(), "body");
}

// An empty line behind a request is no part of a head whose time is limited.
TEST(RequestBuffer, KnowsWhetherAHeadHasBegun) {
   RequestBuffer buffer({.frontReserve = 0});
   Put(buffer, "\r\n\r\n", true);
   EXPECT_EQ(buffer.ScanHead(), HeadState::kIncomplete);
   EXPECT_FALSE(buffer.HasPartOfHead());
   Put(buffer, "\r\nG", true);
   EXPECT_EQ(buffer.ScanHead(), HeadState::kIncomplete);
   EXPECT_TRUE(buffer.HasPartOfHead());
}
