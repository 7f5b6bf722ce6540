#include "tarvex/channel/channel_manager.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <latch>
#include <mutex>
#include <thread>
#include <vector>

#include "tarvex/core/exception.h"
#include "tarvex/core/functor.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex;
using namespace Tarvex::Service;

namespace {

struct Number : public ObjectImpl {
   explicit Number(int number) : value(number) {}
   const int value;
};

int Value(Object* message) {
   return dynamic_cast<Number*>(message)->value;
}

class ChannelTest : public testing::Test {
protected:
   // What a reader has received.
   struct Inbox {
      Ref<ChannelReader> reader;
      std::vector<int> values;
   };

   ChannelTest() { JoinPool(); }
   ~ChannelTest() override {
      for (const auto& inbox : _inboxes) {
         inbox->reader->Close();
      }
      _inboxes.clear();
      // A closed channel holds nothing.
      EXPECT_TRUE(WaitUntil([this] { return _manager->GetRefCount() == 1; }));
   }

   Inbox& Read(const std::string& channel, bool tree = false) {
      Inbox& inbox = *_inboxes.emplace_back(std::make_unique<Inbox>());
      _manager->CreateReader(
            channel,
            [this, &inbox](ChannelReader*, Object* message) {
               const std::lock_guard lock(_mutex);
               inbox.values.push_back(Value(message));
            },
            tree, inbox.reader);
      return inbox;
   }

   Ref<ChannelWriter> OpenWriter(const std::string& channel) {
      Ref<ChannelWriter> writer;
      _manager->CreateWriter(channel, writer);
      return writer;
   }

   void Write(const std::string& channel, int value, bool recursive = false) {
      OpenWriter(channel)->Write(MakeRef<Number>(value).Get(), recursive);
   }

   // Waits until everything written has been delivered.
   void Settle() {
      ASSERT_TRUE(WaitUntil([this] { return Says("numTriggered=0"); }));
   }

   bool Says(const std::string& text) const {
      return _manager->ToString().find(text) != std::string::npos;
   }

   const Ref<ChannelManager> _manager{new ChannelManager};
   std::mutex _mutex;
   std::vector<std::unique_ptr<Inbox>> _inboxes;
};

}  // namespace

TEST_F(ChannelTest, EachMessageHasTheOperationOfItsWriter) {
   std::latch allAreWritten{1};
   std::vector<std::string> opIds;
   Ref<ChannelReader> reader;
   _manager->CreateReader(
         "/a",
         [&](ChannelReader*, Object*) {
            allAreWritten.wait();
            opIds.push_back(GetLogContext("opId"));
         },
         false, reader);
   const std::vector<std::string> expected{"first", "second", ""};
   for (const std::string& opId : expected) {
      SetLogContext("opId", opId);
      Write("/a", 1);
   }
   allAreWritten.count_down();
   Settle();
   EXPECT_EQ(opIds, expected);
   reader->Close();
}

TEST_F(ChannelTest, DeliversDownAndUpTheTree) {
   using Values = std::vector<int>;
   Inbox& root = Read("/", true);
   Inbox& a = Read("/a");
   Inbox& aTree = Read("/a/", true);
   Inbox& abc = Read("/a/b/c");
   Inbox& sibling = Read("/ab");
   Inbox& ab = Read("/a/b");  // made after the channels above and below it
   const auto write = [this](const std::string& channel, int value, bool recursive) {
      Write(channel, value, recursive);
      Settle();
   };
   write("/a/b", 1, false);
   write("/a/", 2, true);
   write("/a/none", 3, false);
   write("/a/none", 4, true);
   write("/", 5, true);
   aTree.reader->Close();
   ab.reader->Close();
   ab.reader->Close();
   write("/a/b/c/d", 6, false);
   EXPECT_EQ(root.values, (Values{1, 2, 3, 4, 5, 6}));
   EXPECT_EQ(a.values, (Values{2, 5}));
   EXPECT_EQ(aTree.values, (Values{1, 2, 3, 4, 5}));
   EXPECT_EQ(ab.values, (Values{1, 2, 5}));
   EXPECT_EQ(abc.values, (Values{2, 5}));
   EXPECT_EQ(sibling.values, Values{5});
   std::string name;
   ab.reader->GetName(name);
   EXPECT_EQ(name, "/a/b/");
}

TEST_F(ChannelTest, ChannelsExistWhileSomebodyUsesThem) {
   for (const char* name : {"", "a/b"}) {
      EXPECT_THROW(OpenWriter(name), InvalidArgumentException);
   }
   const auto message = MakeRef<Number>(1);
   Ref<ChannelWriter> writer = OpenWriter("/a");
   writer->Write(message.Get(), true);
   EXPECT_EQ(message->GetRefCount(), 1);  // dropped
   EXPECT_TRUE(
         Says(" name=/a/ parent=0x0000000000000000 numReaders=0 numTreeReaders=0 "
              "numWriters=1\n"));
   writer->Close();
   EXPECT_THROW(writer->Write(message.Get(), false), InvalidStateException);
   EXPECT_FALSE(Says("/a/"));
   OpenWriter("/b");  // released at once
   EXPECT_FALSE(Says("/b/"));
}

TEST_F(ChannelTest, ReadersMayUseChannelsAndFail) {
   const CapturedLog log;
   // Closes itself, writes again and makes a reader, which must not see what is pending.
   const Ref<ChannelWriter> writer = OpenWriter("/x");
   std::atomic<int> calls{0};
   std::atomic<bool> allWritten{false};
   Ref<ChannelReader> once, failing;
   Inbox* late = nullptr;
   _manager->CreateReader(
         "/x",
         [&](ChannelReader* reader, Object*) {
            ++calls;
            allWritten.wait(false);
            late = &Read("/x");
            writer->Write(MakeRef<Number>(100).Get(), false);
            reader->Close();
         },
         false, once);
   _manager->CreateReader(
         "/x",
         [](ChannelReader*, Object* message) {
            if (Value(message) == 0) {
               throw IOException("lost");
            }
            throw Value(message);
         },
         false, failing);
   Inbox& last = Read("/x");
   std::vector<int> expected;
   for (int i = 0; i < 10; ++i) {
      writer->Write(MakeRef<Number>(i).Get(), false);
      expected.push_back(i);
   }
   expected.push_back(100);
   allWritten = true;
   allWritten.notify_all();
   Settle();
   failing->Close();
   EXPECT_EQ(calls, 1);
   EXPECT_EQ(late->values, std::vector<int>{100});
   EXPECT_EQ(last.values, expected);
   const std::vector<std::string> lines = log.Lines();
   EXPECT_EQ(std::ranges::count_if(lines,
                                   [](const std::string& line) {
                                      return line.find("A reader of the channel /x/ failed: ") !=
                                             std::string::npos;
                                   }),
             11);
}

// Every reader gets all that each writer wrote since some moment, in order and without a gap.
TEST_F(ChannelTest, KeepsOrderWhileReadersComeAndGo) {
   constexpr int kWriters = 6, kEach = 10'000, kReaders = 3;
   struct Progress {
      int last[kWriters];
      std::atomic<int> inside{0};
   };
   std::atomic<int> gaps{0}, overlaps{0}, received{0}, running{kWriters};
   const auto subscribe = [&](Ref<ChannelReader>& reader, bool tree) {
      auto progress = std::make_shared<Progress>();
      std::ranges::fill(progress->last, -1);
      _manager->CreateReader(
            tree ? "/" : "/busy",
            [&, progress](ChannelReader*, Object* message) {
               const int value = Value(message);
               int& last = progress->last[value / kEach];
               overlaps += ++progress->inside != 1;
               gaps += last >= 0 && last != value - 1;
               last = value;
               --progress->inside;
               ++received;
            },
            tree, reader);
   };
   Ref<ChannelReader> steady;
   subscribe(steady, true);
   std::vector<std::thread> threads;
   for (int writer = 0; writer < kWriters; ++writer) {
      threads.emplace_back([&, writer] {
         JoinPool();
         for (int i = 0; i < kEach; ++i) {
            Write("/busy", writer * kEach + i);
         }
         --running;
      });
   }
   for (int i = 0; i < kReaders; ++i) {
      threads.emplace_back([&, i] {
         while (running > 0) {
            Ref<ChannelReader> reader;
            subscribe(reader, i % 2 == 0);
            std::this_thread::sleep_for(std::chrono::microseconds(200));
            reader->Close();
         }
      });
   }
   for (auto& thread : threads) {
      thread.join();
   }
   Settle();
   steady->Close();
   EXPECT_EQ(gaps, 0);
   EXPECT_EQ(overlaps, 0);
   EXPECT_GE(received, kWriters * kEach);
}

// A slow reader that answers in its own channel, so that there is always more to deliver.
TEST(ChannelEndTest, NeitherEndlessWritesNorABacklogHoldUpThePool) {
   std::thread([] {
      static auto& pool = *new Ref<System::ThreadPool>;  // lives until the process ends
      System::GetSystemFactorySafe()->CreateThreadPool(nullptr, pool);
      pool->EnlistThread();
      const auto manager = MakeRef<ChannelManager>();
      Ref<ChannelWriter> writer;
      manager->CreateWriter("/echo", writer);
      std::atomic<int> received{0};
      Ref<ChannelReader> reader;
      manager->CreateReader(
            "/echo",
            [&](ChannelReader*, Object* message) {
               ++received;
               std::this_thread::sleep_for(std::chrono::milliseconds(5));
               writer->Write(message, false);
            },
            false, reader);
      for (int i = 0; i < 5000; ++i) {
         writer->Write(MakeRef<Number>(i).Get(), false);
      }
      EXPECT_TRUE(WaitUntil([&] { return received > 10; }));
      EXPECT_TRUE(pool->StopAndWait(10'000'000));
      reader->Close();
      writer->Close();
   }).join();
}
