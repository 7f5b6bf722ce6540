/*
 * Checks on which queue a bound handler runs and which operation id it sees there. The id is
 * changed between the two bindings, so each result shows the value from its own binding. The
 * handlers report through promises, whose futures the test thread waits on.
 */
#include "tarvex/pool/work_binder.h"

#include <gtest/gtest.h>

#include <boost/asio/steady_timer.hpp>
#include <future>
#include <thread>

#include "tarvex/core/logger.h"
#include "tarvex/core/system_factory.h"

using namespace Tarvex;
using namespace Tarvex::System;

TEST(WorkBinder, HandlersRunOnTheirQueueWithTheContextOfTheBindingThread) {
   // Lives until the process ends.
   static auto* const pool = new Ref<ThreadPool>;
   GetSystemFactorySafe()->CreateThreadPool(nullptr, *pool);
   // The pool exists, but this thread is not enlisted yet, so creating one is not enough to be
   // found.
   EXPECT_THROW(GetIoService(), WrongThreadException);
   (*pool)->EnlistThread();
   ThreadPoolWorkBinder* const binder = GetWorkBinder();
   WorkQueue* const queue = (*pool)->GetIoQueue();
   const auto describe = [] {
      ThreadPool* const current = GetThreadPool();
      return current->GetCurrentWorkQueue()->GetName() + " " + Service::GetLogContext("opId");
   };

   Service::SetLogContext("opId", "first");
   std::promise<std::string> expired;
   boost::asio::steady_timer timer(binder->GetIoService(), std::chrono::milliseconds(1));
   timer.async_wait(binder->BindErrorHandler(
         ThreadPoolWorkBinder::kCompletionQueue, queue,
         [&](const boost::system::error_code&) { expired.set_value(describe()); }));

   Service::SetLogContext("opId", "second");
   std::promise<std::string> moved;
   const auto transfer = binder->BindTransferHandler(
         queue, [&](const boost::system::error_code& error, uint64_t n) {
            moved.set_value(describe() + " " + std::to_string(error.value() + n));
         });
   // Calls from a thread outside the pool. The join waits only for the posting, not for the
   // handler; the result is the error's value 5 plus 37, so 42.
   std::thread([&] { transfer(make_error_code(boost::system::errc::io_error), 37); }).join();

   EXPECT_EQ(expired.get_future().get(), "tarvexDefaultIOCompletionQueue first");
   EXPECT_EQ(moved.get_future().get(), "tarvexDefaultIOQueue second 42");

   // What the service drops leaves nothing behind.
   const auto held = std::make_shared<int>();
   // The bound handler is destroyed uncalled at the end of this statement, and its copy of held
   // with it.
   binder->BindErrorHandler(queue, [held](const boost::system::error_code&) {});
   EXPECT_EQ(held.use_count(), 1);

   Service::SetLogContext("opId", "");
   (*pool)->DelistThread();
   EXPECT_TRUE((*pool)->StopAndWait(10'000'000));
}
