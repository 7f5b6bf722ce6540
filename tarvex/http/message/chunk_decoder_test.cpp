/*
 * Runs the decoder over whole bodies, each cut in two at every position, and then at the limits of
 * its sizes and lines. `Read` acts as the reader that wants the data alone, while a second decoder
 * runs `Follow` over the same pieces. Both must take the same number of bytes and end with the
 * same fault.
 */
#include "tarvex/http/message/chunk_decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

using namespace Tarvex::Http;
using Fault = ChunkDecoder::Fault;

namespace {

// Takes the data of one piece of input as a reader does; returns the number of bytes used.
size_t Read(ChunkDecoder& decoder, std::string_view input, std::string& data) {
   size_t used = 0;
   while (true) {
      used += decoder.ReadFraming(input.substr(used));
      // Zero when the input is used up, the body is complete or a fault occurred, which ends the
      // loop.
      const size_t count = std::min<uint64_t>(decoder.GetDataLeft(), input.size() - used);
      if (count == 0) {
         return used;
      }
      data += input.substr(used, count);
      decoder.SkipData(count);
      used += count;
   }
}

}  // namespace

TEST(ChunkDecoder, FollowsTheFramingHoweverTheBytesArrive) {
   // Data may itself hold CR LF, as the size alone tells where it ends. The 17 digits of
   // 10000000000000005 stand for 2^64 + 5, which would pass for 5 if the high bits were lost.
   const struct {
      std::string body;
      std::string data;
      Fault fault = Fault::kNone;
   } cases[] = {
         {"5\r\nhello\r\n0\r\n\r\n", "hello"},
         {"0005 \t;a=\"b\"\r\nhel\r\n\r\nA;x\r\n0123456789\r\n000\r\nT: x\r\nU:\r\n\r\n",
          "hel\r\n0123456789"},
         {"\r\n", "", Fault::kSize},
         {"0x5\r\nhello\r\n", "", Fault::kSize},
         {"+5\r\nhello\r\n", "", Fault::kSize},
         {" 5\r\nhello\r\n", "", Fault::kSize},
         {"5 5\r\nhello\r\n", "", Fault::kSize},
         {"5\nhello\r\n", "", Fault::kSize},
         {"5;a\nhello\r\n", "", Fault::kSize},
         {"8000000000000000\r\n", "", Fault::kSize},
         {"10000000000000005\r\nhello", "", Fault::kSize},
         {"5\r\nhello0\r\n\r\n", "hello", Fault::kTerminal},
         {"5\r\nhello\n0\r\n\r\n", "hello", Fault::kTerminal},
         {"0\r\nT: x\n\r\n", "", Fault::kTrailer},
         {"0\r\n\rx", "", Fault::kTrailer},
   };
   for (const auto& test : cases) {
      const bool complete = test.fault == Fault::kNone;
      // The start of another message behind a complete body must be left untaken.
      const std::string input = test.body + (complete ? "GET /next" : "");
      for (size_t cut = 0; cut <= input.size(); ++cut) {
         ChunkDecoder reader;
         std::string data;
         size_t used = Read(reader, input.substr(0, cut), data);
         used += Read(reader, std::string_view(input).substr(used), data);
         EXPECT_EQ(data, test.data) << test.body << cut;
         EXPECT_EQ(reader.GetFault(), test.fault) << test.body << cut;
         EXPECT_EQ(reader.IsComplete(), complete);

         ChunkDecoder follower;
         size_t passed = follower.Follow(std::string_view(input).substr(0, cut));
         passed += follower.Follow(std::string_view(input).substr(passed));
         EXPECT_EQ(passed, used);
         EXPECT_EQ(follower.GetFault(), test.fault);
         if (complete) {
            EXPECT_EQ(passed, test.body.size()) << test.body << cut;
         }
      }
   }
}

TEST(ChunkDecoder, TakesTheLargestSizeAndLimitsItsLines) {
   ChunkDecoder large;
   // One of the 2^63 - 1 bytes of data is there, so 2^63 - 2 are left.
   large.Follow("7fffffffffffffff\r\nx");
   EXPECT_EQ(large.GetDataLeft(), 0x7ffffffffffffffeu);

   // The line of `length` - 4 bytes, its CR LF and the closing CR LF add up to `length`; the size
   // line before them does not count.
   const auto trailers = [](size_t length) {
      return "0\r\n" + std::string(length - 4, 't') + "\r\n\r\n";
   };
   ChunkDecoder atLimit;
   atLimit.Follow(trailers(ChunkDecoder::kMaxTrailers));
   EXPECT_TRUE(atLimit.IsComplete());
   ChunkDecoder beyond;
   beyond.Follow(trailers(ChunkDecoder::kMaxTrailers + 1));
   EXPECT_EQ(beyond.GetFault(), Fault::kTrailer);
   ChunkDecoder endless;
   // No line end comes, so the 8193rd byte is the one that fails.
   endless.Follow("5;" + std::string(ChunkDecoder::kMaxSizeLine, 'x'));
   EXPECT_EQ(endless.GetFault(), Fault::kSize);
}
