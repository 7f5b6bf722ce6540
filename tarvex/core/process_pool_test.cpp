/*
 * Checks in a child process that timers and a child command set up from one pool still work after
 * that pool has stopped. A session, a ticker registration and a shell command start on a pool made
 * for this, which is then stopped. A second session and client follow from the application's pool,
 * and the test waits until both sessions have closed, a read has timed out and the command's
 * process is gone.
 */
#include "tarvex/core/process_pool.h"

#include <csignal>
#include <future>
#include <thread>

#include "tarvex/app/init_app.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/crash/exit.h"
#include "tarvex/process/sys_command.h"
#include "tarvex/session/session_mixin.h"
#include "tarvex/stream/timeout_ticker.h"
#include "tarvex/testing/child_process.h"
#include "tarvex/testing/free_port.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/wait_until.h"

namespace Tarvex::System {
namespace {

class IdleSession : public LockableObjectImpl, public SessionMixin {
public:
   explicit IdleSession(const std::string& id)
         : SessionMixin(Service::GetApp()->GetSessionPool(), id, 20'000) {}
};

// Blocks until the function has run on a thread of the pool, so the function may capture the
// caller's locals by reference. A failed ASSERT leaves only the function, and the promise is still
// kept.
void Do(ThreadPool* pool, const std::function<void()>& function) {
   std::promise<void> done;
   pool->PostLongTask([&] {
      function();
      done.set_value();
   });
   done.get_future().wait();
}

using ProcessPoolTest = ChildProcessTest;

// Timers that whoever comes first sets for all, and a child process that somebody has to collect.
TEST_F(ProcessPoolTest, WhatIsForEverybodyOutlivesTheHostsOtherPools) {
   EXPECT_EQ(Run([] {
                // On a thread that is in no pool of other tests.
                std::thread([] {
                   Service::InitApp();
                   TimeoutTicker ticker(std::chrono::milliseconds(10));
                   std::vector<Ref<Session>> sessions;
                   std::vector<Ref<TCPClientSocket>> clients(2);
                   int child = 0;
                   // The session is added first, so the size of the list picks the client: "first"
                   // fills clients[0] and "second" clients[1]. There are two slots, so a third
                   // call would need a longer list.
                   const auto useTimers = [&](const std::string& id) {
                      sessions.emplace_back(new IdleSession(id))->UpdateLastActive();
                      Ref<TCPClientSocket>& client = clients[sessions.size() - 1];
                      GetSystemFactorySafe()->CreateTCPClientSocket(client);
                      ticker.Register(dynamic_cast<StreamBase*>(client.Get()));
                   };
                   ThreadPool* const other = CreatePool(4);
                   Do(other, [&] {
                      useTimers("first");
                      Ref<SysCommand> command;
                      // The shell prints its own process ID, and exec then puts sleep into the
                      // same process. The number read below is therefore that of the process that
                      // ends after 0.1 seconds.
                      GetSystemFactorySafe()->CreateSysCommand(
                            {"/bin/sh", {"-c", "echo $$; exec sleep 0.1"}, {}, ""}, command);
                      ASSERT_TRUE(command->Invoke(false));
                      child = std::stoi(command->ReadLine(1));
                   });
                   other->StopAndWait(10'000'000);

                   ThreadPool* const pool = Service::GetApp()->GetThreadPool();
                   Ref<TCPServerSocket> server;
                   Do(pool, [&] {
                      GetSystemFactorySafe()->CreateTCPServerSocket(server);
                      useTimers("second");
                   });
                   const int32_t port = FindFreePort();
                   server->Bind("127.0.0.1", port);
                   clients[1]->SetReadTimeout(0, Service::Logger::kTrivia, nullptr);
                   clients[1]->Connect("127.0.0.1", port);
                   char byte = 0;
                   // Nothing here writes to the connection, so it is the timeout that has to end
                   // this read.
                   EXPECT_THROW(clients[1]->Read(&byte, 1), TimeoutException);
                   EXPECT_TRUE(WaitUntil([&] { return sessions[0]->IsClosed(); }));
                   EXPECT_TRUE(WaitUntil([&] { return sessions[1]->IsClosed(); }));
                   // Signal 0 only asks whether the process exists. One that has ended but was not
                   // collected still exists, so a failure of kill shows that somebody has
                   // collected it.
                   EXPECT_TRUE(WaitUntil([&] { return kill(child, 0) != 0; }));
                   // The exit status carries the result to the parent: 0 when no expectation
                   // failed in here.
                   QuickExit(HasFailure());
                }).join();
             }),
             0)
         << Output();
}

}  // namespace
}  // namespace Tarvex::System
