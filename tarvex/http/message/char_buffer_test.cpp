#include "tarvex/http/message/char_buffer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <vector>

#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex;
using namespace Tarvex::Http;

namespace {

std::string Positions(const CharBuffer& buffer) {
   return std::to_string(buffer.PrependPosition()) + " " + std::to_string(buffer.Position()) + " " +
          std::to_string(buffer.Limit()) + " " + std::to_string(buffer.Capacity());
}

void AppendTo(CharBuffer& buffer, const std::string& text) {
   EXPECT_EQ(buffer.Append(text.data(), text.size()), text.size());
}

std::vector<std::string> WriteOut(CharBuffer& buffer) {
   std::vector<std::string> pieces;
   buffer.Write([&](const char* data, int length) { pieces.emplace_back(data, length); });
   return pieces;
}

}  // namespace

TEST(CharBuffer, GrowsByChunksAndTakesAHead) {
   const Ref<CharBuffer> buffer(new DynamicCharBuffer(10, 4));
   AppendTo(*buffer, "abcdefghijklmnop");
   EXPECT_EQ(Positions(*buffer), "4 20 20 20");
   EXPECT_EQ(buffer->Prepend("12", 2), 2u);
   EXPECT_EQ(buffer->Prepend("345", 3), 2u);
   buffer->Flip();
   char out[8];
   EXPECT_EQ(buffer->Get(out, 3), 3u);
   EXPECT_EQ(std::string(out, 3), "341");
   EXPECT_EQ(WriteOut(*buffer), (std::vector<std::string>{"2abcdef", "ghijklmnop"}));
   EXPECT_EQ(WriteOut(*buffer), std::vector<std::string>{});
   buffer->Clear();
   EXPECT_EQ(Positions(*buffer), "4 4 10 10");
}

TEST(CharBuffer, CompactKeepsTheReserveAndWhatIsUnread) {
   for (const bool fits : {false, true}) {
      const Ref<CharBuffer> buffer(new DynamicCharBuffer(10, 4));
      AppendTo(*buffer, std::string(16, 'x') + "tail");
      buffer->Flip();
      char out[16];
      buffer->Get(out, fits ? 10 : 9);
      buffer->Compact();
      EXPECT_EQ(Positions(*buffer), fits ? "4 14 20 20" : "13 24 30 30");
   }
   const Ref<CharBuffer> fixed(new FixedCharBuffer(10, 2));
   EXPECT_EQ(fixed->Append("0123456789", 10), 8u);
   fixed->Flip();
   char out[5];
   fixed->Get(out, 5);
   fixed->Compact();
   EXPECT_EQ(Positions(*fixed), "2 5 10 10");
   AppendTo(*fixed, "ab");
   fixed->Flip();
   EXPECT_EQ(WriteOut(*fixed), std::vector<std::string>{"567ab"});
   EXPECT_EQ(WriteOut(*fixed), std::vector<std::string>{""});
}

TEST(CharBuffer, RefusesImpossibleSizes) {
   const auto message = [](auto make) -> std::string {
      try {
         make();
      } catch (const InvalidArgumentException& error) {
         return error.what();
      }
      return "";
   };
   EXPECT_EQ(message([] { DynamicCharBuffer(0, 5); }), "Prepend reserve exceeds allocation size");
   EXPECT_EQ(message([] { DynamicCharBuffer(0, 0); }), "Allocation size must be non-zero");
   EXPECT_EQ(message([] { FixedCharBuffer(10, 11); }), "Prepend reserve exceeds capacity");
   EXPECT_EQ(message([] { FixedCharBuffer(0, 0); }), "");
}

TEST(CharBuffer, WritesPieceByPieceAndLetsGoOfTheCallback) {
   JoinPool();
   const Ref<CharBuffer> buffer(new DynamicCharBuffer(4, 0));
   AppendTo(*buffer, "0123456789");
   buffer->Flip();
   std::vector<std::string> pieces;
   CharBuffer::Completion pending;
   const auto writer = [&](const char* data, int length, const CharBuffer::Completion& done) {
      pieces.emplace_back(data, length);
      pending = done;
   };
   int calls = 0;
   {
      // As a response does, whose buffer's callback holds the response.
      const Ref<CharBuffer> cycle(buffer);
      buffer->AsyncWrite(writer, [&calls, cycle](System::Stream*, Exception* exception) {
         EXPECT_FALSE(exception);
         ++calls;
      });
   }
   for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(calls, 0);
      std::exchange(pending, nullptr)(nullptr, nullptr);
   }
   EXPECT_EQ(calls, 1);
   EXPECT_EQ(pieces, (std::vector<std::string>{"0123", "4567", "89"}));
   EXPECT_EQ(buffer->GetRefCount(), 1);
}

TEST(CharBuffer, NeverCallsBackInsideAsyncWrite) {
   JoinPool();
   const Ref<CharBuffer> buffers[] = {new DynamicCharBuffer(4, 0), new FixedCharBuffer(4, 0)};
   for (const Ref<CharBuffer>& buffer : buffers) {
      AppendTo(*buffer, "ab");
      buffer->Flip();
      std::atomic<bool> returned = false;
      std::atomic<bool> called = false;
      buffer->AsyncWrite(
            [](const char*, int, const CharBuffer::Completion&) { throw IOException(); },
            [&](System::Stream*, Exception* exception) {
               EXPECT_TRUE(WaitUntil([&] { return returned.load(); }));
               EXPECT_TRUE(dynamic_cast<IOException*>(exception));
               called = true;
            });
      returned = true;
      EXPECT_TRUE(WaitUntil([&] { return called.load(); }));
   }
}
