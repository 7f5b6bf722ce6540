/*
 * Drives several shares of one memory past its limit and checks who goes on, who waits and who is
 * refused. The first test follows the total as shares grow, shrink and end; the second allows only
 * 20 milliseconds alone, to show when a share counts as late.
 */
#include "tarvex/soap/parse_memory.h"

#include <gtest/gtest.h>

#include <future>
#include <optional>

#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::Soap;

namespace {

constexpr int64_t kLimit = 1 << 20;

struct Peer : ObjectImpl, virtual System::Stream {
   void Write(const char*, int32_t) override {}
   void AsyncWrite(const char*, int32_t, const System::WriteCallback&) override {}
   int32_t Read(char*, int32_t) override { return 0; }
   void AsyncRead(char*, int32_t, const System::ReadCallback&) override {}
   void SetWriteTimeout(int64_t, int32_t, const char*) override {}
   void SetReadTimeout(int64_t, int32_t, const char*) override {}
   void Close() override { isClosed = true; }
   bool GetNativeObject(const std::type_info&, Ref<System::BindingInfo>&,
                        Ref<System::BindingInfo>&) override {
      return false;
   }
   bool isClosed = false;
};

// The futures must come from std::launch::async, since a deferred one would report another status
// than timeout.
bool IsWaiting(const std::future<void>& result) {
   return result.wait_for(std::chrono::milliseconds(30)) == std::future_status::timeout;
}

TEST(ParseMemory, BeyondTheLimitOneGoesOnAndTheOthersWait) {
   const Ref<ParseMemory> memory(new ParseMemory(kLimit, std::chrono::minutes(1)));
   std::optional<ParseShare> first(memory.Get());
   ParseShare second(memory.Get()), third(memory.Get()), small(memory.Get());
   first->Update(kLimit / 2, false);
   second.Update(kLimit / 2, false);
   // The two halves just fill the limit. This makes one and a half times as much, so first becomes
   // the one that goes on alone.
   first->Update(kLimit, false);
   auto waiting = std::async(std::launch::async, [&] { second.Update(3 * kLimit, false); });
   EXPECT_TRUE(IsWaiting(waiting));
   auto next = std::async(std::launch::async, [&] { third.Update(kLimit / 2, false); });
   first->Update(5 * kLimit, false);
   small.Update(kLimit / 8, true);
   EXPECT_TRUE(IsWaiting(waiting));
   first.reset();
   waiting.get();
   second.Update(4 * kLimit, false);
   EXPECT_TRUE(IsWaiting(next));
   // Leaves 1/8 for second, 1/2 for third and 1/8 for small, together 3/4 of the limit.
   second.Update(kLimit / 8, false);  // room for all
   next.get();
}

TEST(ParseMemory, NobodyHoldsUpTheOthersForGood) {
   const Ref<ParseMemory> memory(new ParseMemory(kLimit, std::chrono::milliseconds(20)));
   const Ref<Peer> peer(new Peer);
   std::optional<ParseShare> slow(std::in_place, memory.Get(), peer.Get());
   slow->Update(2 * kLimit, false);
   std::this_thread::sleep_for(std::chrono::milliseconds(30));
   slow->Update(3 * kLimit, false);  // nobody waits
   EXPECT_FALSE(peer->isClosed);
   ParseShare other(memory.Get());
   // Waits about 20 milliseconds on this thread, marks slow as late, takes its place and closes
   // its client before it returns.
   other.Update(kLimit, false);
   EXPECT_TRUE(peer->isClosed);  // or its reader might never come back
   EXPECT_THROW(slow->Update(4 * kLimit, false), TimeoutException);
   slow.reset();
   ParseShare last(memory.Get());
   // Now other is the one alone, so it becomes late in its turn.
   last.Update(kLimit, false);
   EXPECT_THROW(other.Update(2 * kLimit, false), TimeoutException);
}

}  // namespace
