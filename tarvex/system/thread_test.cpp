/*
 * Tests the thread-local values and their keys, the starting of threads and waiting for events
 * through ThreadControlWin32, and the callbacks for enlisting and delisting. Several tests let
 * each step add a letter to a string, so that one comparison shows both what ran and in which
 * order. Keys and callbacks belong to the whole process, so the tests release the keys that they
 * reserve and add their callbacks only once.
 */
#include "tarvex/system/thread.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <future>
#include <thread>

#include "tarvex/core/exception.h"
#include "tarvex/system/thread_control.h"
#include "tarvex/system/thread_record.h"
#include "tarvex/system/tls_key.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

// Writes its letter down when it goes.
class Value : public ObjectImpl {
public:
   Value(std::string& log, char letter) : _log(log), _letter(letter) {}
   ~Value() override {
      EXPECT_TRUE(ThreadIsAttached());
      _log += _letter;
   }

private:
   std::string& _log;
   const char _letter;
};

// The reference made here ends with the statement. After that only the thread holds the value, so
// replacing or clearing it destroys the value and writes the letter.
void SetValue(int32_t key, std::string& log, char letter) {
   GetThisThread()->SetTlsValue(key, MakeRef<Value>(log, letter).Get());
}

}  // namespace

TEST(ThreadLocalValues, AKeyFindsOnlyItsOwnValues) {
   std::string log;
   const int32_t first = ReserveTlsKey();
   EXPECT_EQ(GetThisThread()->GetTlsValue(first), nullptr);
   SetValue(first, log, 'a');
   EXPECT_NE(GetThisThread()->GetTlsValue(first), nullptr);
   std::thread([&] { EXPECT_EQ(GetThisThread()->GetTlsValue(first), nullptr); }).join();

   ReleaseTlsKey(first);
   ReleaseTlsKey(first);  // changes nothing
   const int32_t second = ReserveTlsKey();
   const int32_t third = ReserveTlsKey();
   // A released index goes to the head of the free list, so the next key gets it with a new
   // version. Had the second release counted as well, `third` would have got the same index.
   EXPECT_EQ(TlsIndex(second), TlsIndex(first));
   EXPECT_GT(TlsVersion(second), TlsVersion(first));
   EXPECT_NE(TlsIndex(third), TlsIndex(second));
   // The slot is the one that `first` used, but a value stored under the old version must not show
   // under the new one.
   EXPECT_EQ(GetThisThread()->GetTlsValue(second), nullptr);
   SetValue(second, log, 'b');
   EXPECT_EQ(log, "a");
   GetThisThread()->SetTlsValue(second, nullptr);
   EXPECT_EQ(log, "ab");
   ReleaseTlsKey(second);
   ReleaseTlsKey(third);
}

TEST(ThreadLocalValues, VersionsBeginAgainAndAreNeverZero) {
   int32_t key = ReserveTlsKey();
   const uint32_t version = TlsVersion(key);
   // A version has 32 - 17 = 15 bits and skips 0, which leaves 32767 values, so the last of as
   // many reservations has the first version again. The counter is shared by all indexes: a key
   // reserved elsewhere during the loop would shift the result.
   for (int i = 0; i < 32767; ++i) {
      ReleaseTlsKey(key);
      key = ReserveTlsKey();
      ASSERT_NE(TlsVersion(key), 0u);
   }
   EXPECT_EQ(TlsVersion(key), version);
   ReleaseTlsKey(key);
}

TEST(ThreadLocalValues, GoInOrderWhenTheThreadEndsAndThenItsLogState) {
   static std::string log;
   log.clear();
   const LogStateRelease usual = SetLogStateRelease([] {
      EXPECT_FALSE(ThreadIsAttached());
      log += '!';
   });
   int32_t keys[] = {ReserveTlsKey(), ReserveTlsKey(), ReserveTlsKey()};
   // Values go in the order of their indexes. Freed indexes are reused last in, first out, so keys
   // reserved one after the other need not have rising indexes.
   std::sort(std::begin(keys), std::end(keys),
             [](int32_t first, int32_t second) { return TlsIndex(first) < TlsIndex(second); });
   std::thread([&] {
      SetValue(keys[1], log, 'b');
      SetValue(keys[2], log, 'c');
      SetValue(keys[0], log, 'a');
      // Destroyed before the thread's values, and may still use them.
      struct Late {
         int32_t key = 0;
         ~Late() { EXPECT_NE(GetThisThread()->GetTlsValue(key), nullptr); }
      };
      static thread_local Late late;
      late.key = keys[0];
   }).join();
   SetLogStateRelease(usual);
   // Set as b, c, a, but destroyed by index as a, b, c. The log state follows when the thread is
   // no longer attached.
   EXPECT_EQ(log, "abc!");
   for (int32_t key : keys) {
      ReleaseTlsKey(key);
   }
}

TEST(ThreadControl, StartsThreadsThatHaveTheirObject) {
   const auto control = MakeRef<ThreadControlWin32>();
   std::promise<Thread*> started;
   Ref<Thread> thread;
   control->CreateThread(
         [&] {
            control->SetThreadName("a name that is longer than the system allows");
            started.set_value(GetThisThread());
         },
         16, thread);
   EXPECT_EQ(started.get_future().get(), thread.Get());
   // A start that fails throws and must not clear `thread`, which the loop below still needs.
   EXPECT_THROW(control->CreateThread([] {}, INT32_MAX, thread), SystemException);
   EXPECT_NE(thread, nullptr);
   while (thread->GetRefCount() > 1) {  // uses `control` until then
      std::this_thread::yield();
   }
}

TEST(ThreadControl, WaitsForEvents) {
   const auto control = MakeRef<ThreadControlWin32>();
   int32_t read[2], write[2];
   for (int i = 0; i < 2; ++i) {
      control->CreateWakeEvent(read[i], write[i]);
   }
   EXPECT_THROW(GetThisThread()->WaitForHandle(read[0], 2000), TimeoutException);
   std::thread([&] { control->SignalWakeEvent(write[1]); }).detach();
   // The 7 has to be gone after the wait. The result holds positions in the list of handles, not
   // handles: 1 stands for read[1].
   std::vector<int32_t> signalled{7};
   control->WaitForHandles({{read[0], 0}, {read[1], 0}}, signalled);
   EXPECT_EQ(signalled, std::vector<int32_t>{1});
   control->ClearWakeEvent(read[1]);
   // Nothing is pending any more, and clearing must return all the same.
   control->ClearWakeEvent(read[1]);
   EXPECT_THROW(GetThisThread()->WaitForHandle(read[1], 0), TimeoutException);
   control->WaitForHandles({{read[0], 2}}, signalled);  // can be written
   EXPECT_EQ(signalled, std::vector<int32_t>{0});
   EXPECT_THROW(control->SignalWakeEvent(-1), SystemException);
}

TEST(ThreadCallbacks, DelistInReverse) {
   static std::string log;  // callbacks stay for good
   // A static initializer runs once, so a repeated test does not add the callbacks again and
   // double the letters.
   static const bool added = [] {
      AddThreadEnlistCallbacks([] { log += 'a'; }, [] { log += 'A'; });
      AddThreadEnlistCallbacks(nullptr, nullptr);
      AddThreadEnlistCallbacks([] { log += 'b'; }, [] { log += 'B'; });
      return true;
   }();
   EXPECT_TRUE(added);
   log.clear();
   RunThreadEnlistCallbacks();
   RunThreadDelistCallbacks();
   EXPECT_EQ(log, "abBA");
}
