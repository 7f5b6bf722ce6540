#include "tarvex/soap/parse_memory.h"

#include <gtest/gtest.h>

#include <future>
#include <optional>

#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::Soap;

namespace {

constexpr int64_t kLimit = 1 << 20;

bool IsWaiting(const std::future<void>& result) {
   return result.wait_for(std::chrono::milliseconds(30)) == std::future_status::timeout;
}

TEST(ParseMemory, BeyondTheLimitOneGoesOnAndTheOthersWait) {
   const Ref<ParseMemory> memory(new ParseMemory(kLimit, std::chrono::minutes(1)));
   std::optional<ParseShare> first(memory.Get());
   ParseShare second(memory.Get()), third(memory.Get()), small(memory.Get());
   first->Update(kLimit / 2, false);
   second.Update(kLimit / 2, false);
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
   second.Update(kLimit / 8, false);  // room for all
   next.get();
}

TEST(ParseMemory, NobodyHoldsUpTheOthersForGood) {
   const Ref<ParseMemory> memory(new ParseMemory(kLimit, std::chrono::milliseconds(20)));
   std::optional<ParseShare> slow(memory.Get());
   slow->Update(2 * kLimit, false);
   std::this_thread::sleep_for(std::chrono::milliseconds(30));
   slow->Update(3 * kLimit, false);  // nobody waits
   ParseShare other(memory.Get());
   other.Update(kLimit, false);
   EXPECT_THROW(slow->Update(4 * kLimit, false), TimeoutException);
   slow.reset();
   ParseShare last(memory.Get());
   last.Update(kLimit, false);
   EXPECT_THROW(other.Update(2 * kLimit, false), TimeoutException);
}

}  // namespace
