/*
 * Fills pools of 13 workers with far more items than that, all waiting in calls of the library,
 * and checks that what ends the waits still gets a worker. Host starts HTTP servers on a pool and
 * lets 64 callers wait at once, from an item, a callback, a handler, a timer, a long task or under
 * a lock; WaitingCallbacks runs it in two pools side by side. The WaitingWorkers tests look at
 * numbers instead: how many items run at once, how many workers remain afterwards, and how a
 * process fares that may have only 60 threads.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <latch>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "tarvex/core/read_stream_sink.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/http/client/user_agent.h"
#include "tarvex/http/server/http_svc.h"
#include "tarvex/pool/completion_waiter.h"
#include "tarvex/pool/step_queue.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/process/sys_command.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/certificates.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/http_server.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/scripted_server.h"
#include "tarvex/testing/tls_context.h"
#include "tarvex/testing/wait_until.h"

// Callbacks and handlers that wait in calls of the library for what needs a worker itself.
namespace Tarvex::System {
namespace {

// Nearly five times the 13 workers of a pool. If callers kept their workers while they wait, 13 of
// them would hold all there are, and an item that has to end their waits would never run.
constexpr int kCallers = 64;

using Function = std::function<void()>;

// Where the code runs that waits.
enum class Place { kItem, kSocketCallback, kHttpHandler, kTimer, kLongTask, kUnderLock };

// A pool with as many workers as by default, and servers that run on it.
class Host {
public:
   // Others answer on the port `elsewhere`, after a while.
   Host(ThreadPool* pool, const std::string& folder, int elsewhere)
         : _elsewhere(elsewhere), _pool(pool) {
      _pool->EnlistThread();
      Ref<TCPServerSocket> secured = Listen(_securePort);
      Ref<ServerSocket> tls;
      MakeTlsContext(folder + "/server")->CreateSSLServerSocket(secured.Get(), tls);
      _services.push_back(Serve(Listen(_port).Get()));
      _services.push_back(Serve(tls.Get()));
      const Ref<Ssl::SSLContext> context = _clientContext = MakeTlsContext("");
      context->LoadVerifyLocations(folder + "/server.crt", "");
      Ref<Http::ConnectionSpec> spec, secureSpec, ownSpec;
      Http::CreateTCPConnectionSpec("127.0.0.1", elsewhere, false, spec);
      Http::CreateTCPConnectionSpec("127.0.0.1", _port, false, ownSpec);
      Http::CreateTCPConnectionSpec("127.0.0.1", _securePort, false, secureSpec);
      Http::CreateSSLConnectionSpec(secureSpec.Get(), context.Get(), "a.test", "", secureSpec);
      Ref<Http::HttpConnectionPool> connections;
      Http::CreateHttpConnectionPool(20, 900'000'000, 20, connections);
      Http::CreateHttpUserAgent(spec.Get(), nullptr, connections.Get(), _agent);
      Http::CreateHttpUserAgent(ownSpec.Get(), nullptr, connections.Get(), _ownAgent);
      Http::CreateHttpUserAgent(secureSpec.Get(), nullptr, connections.Get(), _secureAgent);
      // cat gives back what it is told, so a read from it ends only after some item has written to
      // it.
      GetSystemFactorySafe()->CreateSysCommand(_command);
      _command->SetCommand("/bin/cat");
      EXPECT_TRUE(_command->Invoke(false));
   }
   ~Host() {
      // The services run on the pool, so they stop before it does. A worker that is still stuck in
      // a wait shows up below, when the pool does not end in time.
      for (const auto& service : _services) {
         service->Stop();
      }
      _pool->DelistThread();
      EXPECT_TRUE(_pool->StopAndWait(10'000'000));
   }

   // For each kind of wait, all callers at once.
   void CheckThatAllFinish(Place place) {
      const struct {
         const char* name;
         Function wait;
         bool maySerialise = false;  // ends also when all others wait for the caller's lock
      } waits[] = {
            {"Connect", [this] { Connect(_elsewhere); }, true},
            {"Accept", [] { Accept(); }, true},
            {"ClientHandshake", [this] { Handshake(); }},
            {"WaitForEnd", [this] { Drain(); }},
            {"Condition", [this] { WaitForItem(); }},
            {"Read of one command by all", [this] { ReadFromCommand(); }},
            {"SendRequest", [this] { Ask(_agent.Get()); }, true},
            {"WaitForResponse", [this] { AskAndWait(); }, true},
            {"SendRequest to an own server", [this] { Ask(_ownAgent.Get()); }},
            {"SendRequest to an own server with TLS", [this] { Ask(_secureAgent.Get()); }},
      };
      for (const auto& [name, wait, maySerialise] : waits) {
         // Under the lock one caller waits in the library while the others block in std::mutex,
         // which does not tell the dispatcher that they wait. Their workers stay taken, so kinds
         // that may need a further worker of this pool, such as an answer from its own server, are
         // left out.
         if (place == Place::kUnderLock && !maySerialise) {
            continue;
         }
         // Counts the calls that have come back from their wait. Each kind gets its own count and
         // is awaited before the next one starts, so the name in the failure message is that of
         // the wait that got stuck.
         std::atomic<int> done{0};
         for (int i = 0; i < kCallers; ++i) {
            Call(place, [&done, &wait] {
               wait();
               ++done;
            });
         }
         ASSERT_TRUE(WaitUntil([&] { return done == kCallers; })) << name << ": " << done;
      }
   }

   // Some clients do not take what they get, others do not send what they have announced.
   void CheckThatSlowClientsHoldUpNobody() {
      // Each round leaves two handlers waiting: one writes 30 MB to a client that reads nothing,
      // the other has got the 4 bytes of "half" and waits for the remaining 5 of 9. That makes 128
      // handlers in a pool of 13 workers.
      for (int i = 0; i < kCallers; ++i) {
         _clients.emplace_back(_port).Send("GET /large HTTP/1.1\r\n\r\n");
         _clients.emplace_back(_port).Send("POST /form HTTP/1.1\r\nContent-Length: 9\r\n\r\nhalf");
      }
      EXPECT_TRUE(WaitUntil([&] { return _slow == 2 * kCallers; })) << _slow;
      // An ordinary request has to get through while all 128 still wait. The first 15 characters
      // are exactly the status line without its line end.
      RawConnection client(_port);
      client.Send("GET / HTTP/1.1\r\n\r\n");
      EXPECT_EQ(client.ReadUntil("ok").substr(0, 15), "HTTP/1.1 200 OK");
      // Closes the connections, which ends the writes and reads of the handlers. Their guards then
      // bring _slow back to 0.
      _clients.clear();
      EXPECT_TRUE(WaitUntil([&] { return _slow == 0; }));
   }

private:
   static Ref<TCPServerSocket> Listen(int& port) {
      // A port that was found free is not reserved: until Bind() another caller may take it, as
      // two hosts start at once and 64 callers come here from Accept(). Each try takes a new
      // socket and a new port, and on return `port` is the one that was bound.
      for (;;) {
         Ref<TCPServerSocket> socket;
         GetSystemFactorySafe()->CreateTCPServerSocket(socket);
         try {
            port = FindFreePort();
            socket->Bind("127.0.0.1", port);
            return socket;
         } catch (const ResourceInUseException&) {
            // Another caller was faster.
         }
      }
   }
   Ref<Http::HttpSvc> Serve(ServerSocket* socket) {
      const auto handler = MakeRef<HttpTesting::TestHandler>();
      handler->answers["/"] = [](Http::Request*, Http::Response* response) {
         response->Write("ok", 2);
         response->Complete();
      };
      handler->answers["/large"] = [this](Http::Request*, Http::Response* response) {
         // One text for all handlers: a copy for each of the 64 would take almost 2 GB in one pool
         // alone.
         static const std::string large(30'000'000, 'l');
         ++_slow;
         // A guard, because the handler may also be left by an exception when its client goes
         // away; _slow has to fall then too.
         const ScopeGuard leave([this] { --_slow; });
         response->Write(large.data(), static_cast<int32_t>(large.size()));
      };
      handler->answers["/form"] = [this](Http::Request* request, Http::Response*) {
         char form[9];
         ++_slow;
         const ScopeGuard leave([this] { --_slow; });
         // What arrives is thrown away, each read overwriting the last. The loop is there only to
         // wait for the rest of the announced body.
         while (request->Read(form, sizeof form) > 0) {
         }
      };
      handler->answers["/call"] = [this](Http::Request*, Http::Response* response) {
         Function call;
         {
            // Which handler gets which call does not matter, since those of one round are all
            // alike. The lock is released before the call runs: otherwise the other handlers would
            // block here for as long as it waits.
            const std::lock_guard lock(_mutex);
            call = std::move(_inHandler.back());
            _inHandler.pop_back();
         }
         call();
         response->Complete();
      };
      Ref<Http::HttpSvc> service;
      Http::CreateHttpSvc(socket, nullptr, {}, service);
      service->SetDefaultRequestHandler(handler.Get());
      service->Start();
      return service;
   }

   // To be called in an item of the pool, because the socket is given the queue that the calling
   // thread is just working for.
   static Ref<TCPClientSocket> Connect(int port) {
      Ref<TCPClientSocket> socket;
      GetSystemFactorySafe()->CreateTCPClientSocket(GetThreadPool()->GetCurrentWorkQueue(), socket);
      socket->Connect("127.0.0.1", port);
      return socket;
   }
   static void Accept() {
      int port = 0;
      const Ref<TCPServerSocket> socket = Listen(port);
      // The client connects first, on this same thread, and its connection stands in line at the
      // socket until Accept() takes it. So no second thread is needed.
      const RawConnection client(port);
      Ref<Stream> accepted;
      socket->Accept(accepted);
   }
   void Handshake() {
      Ref<Ssl::SSLStream> stream;
      _clientContext->CreateSSLStream(Connect(_securePort).Get(), stream);
      // The other side is the host's own server, so its half of the handshake has to be done on
      // the very pool that the callers fill.
      stream->ClientHandshake("a.test", "");
      stream->Close();
   }
   void Drain() {
      const Ref<TCPClientSocket> socket = Connect(_elsewhere);
      // The request is 21 bytes long. For /end the scripted server sends no answer but ends the
      // connection, and that end is what the sink waits for.
      socket->Write("GET /end HTTP/1.1\r\n\r\n", 21);
      Ref<ReadStreamSink> sink;
      CreateReadStreamSink(socket.Get(), sink);
      sink->Start();
      sink->WaitForEnd();
   }
   void WaitForItem() {
      struct Signal : LockableObjectImpl {
         bool given TARVEX_GUARDED_BY(this) = false;
      };
      const auto signal = MakeRef<Signal>();
      Ref<Condition> condition;
      GetSystemFactorySafe()->CreateCondition(condition);
      // The item may run before this thread takes the lock below; `given` is then set already and
      // there is no wait, so the signal cannot be missed. The item holds its own references, since
      // the caller may return while the item still has to release the lock.
      _pool->GetIoQueue()->Post([signal, condition] {
         const Synchronized lock(signal.Get());
         signal->given = true;
         condition->Signal();
      });
      const Synchronized lock(signal.Get());
      while (!signal->given) {
         condition->Wait(signal.Get());
      }
   }
   void ReadFromCommand() {
      // Each caller has one x written and reads one, so 64 writes serve 64 reads. A caller may
      // well get the x of another, which makes no difference as they are all the same.
      _pool->GetIoQueue()->Post([command = _command] { command->Write("x"); });
      EXPECT_EQ(_command->Read(1, 1, false), "x");
   }
   static Ref<Http::ClientRequest> MakeRequest() {
      Ref<Http::ClientRequest> request;
      Http::CreateHttpRequest(Http::HTTP_METHOD_GET, "/", request);
      return request;
   }
   static void Ask(Http::UserAgent* agent) {
      Ref<Http::ClientResponse> response;
      agent->SendRequest(MakeRequest().Get(), response);
      response->Close();
   }
   void AskAndWait() {
      Ref<Http::PendingRequestItem> item;
      const Ref<Http::ClientRequest> request = MakeRequest();
      _agent->AsyncSendRequest(request.Get(), {}, item);
      Ref<Http::ClientResponse> response;
      _agent->WaitForResponse(item.Get(), response);
      response->Close();
   }

   // Only arranges the call, which then runs on a worker. The lambdas copy `call`, because the
   // caller's function may be gone by the time they run.
   void Call(Place place, const Function& call) {
      switch (place) {
         case Place::kItem:
            _pool->GetIoQueue()->Post(call);
            break;
         case Place::kSocketCallback:
            _pool->GetIoQueue()->Post([this, call] {
               Ref<TCPClientSocket> socket;
               GetSystemFactorySafe()->CreateTCPClientSocket(_pool->GetCurrentWorkQueue(), socket);
               socket->AsyncConnect("127.0.0.1", _port,
                                    [call](TCPClientSocket*, Exception*) { call(); });
            });
            break;
         case Place::kHttpHandler: {
            {
               // The call goes into the list before the request is sent, so that the handler finds
               // the list filled. _clients needs no lock: only the thread that runs the check
               // touches it.
               const std::lock_guard lock(_mutex);
               _inHandler.push_back(call);
            }
            _clients.emplace_back(_port).Send("GET /call HTTP/1.1\r\n\r\n");
            break;
         }
         case Place::kTimer: {
            Ref<ScheduledItem> timer;
            _pool->ScheduleIoAfter([call](ScheduledItem*) { call(); }, 0, timer);
            break;
         }
         case Place::kLongTask:
            _pool->PostLongTask(call);
            break;
         case Place::kUnderLock: {
            Ref<WorkQueue> queue(_pool->GetIoQueue());
            // Calls alternate between the I/O queue, which comes first, and its completion queue,
            // 32 each per round. So items of both queues compete for one lock, and its holder may
            // be of either.
            if (std::exchange(_isUrgent, !_isUrgent)) {
               _pool->GetIoQueue()->GetCompletionQueue(queue);
            }
            queue->Post([this, call] {
               const std::lock_guard lock(_hostsLock);
               call();
            });
         }
      }
   }

   const int _elsewhere;
   ThreadPool* const _pool;
   int _port = 0, _securePort = 0;
   std::vector<Ref<Http::HttpSvc>> _services;
   Ref<Ssl::SSLContext> _clientContext;
   Ref<SysCommand> _command;  // answers what it is told
   Ref<Http::UserAgent> _agent, _ownAgent, _secureAgent;
   bool _isUrgent = false;  // every other call under the lock
   // Held during a whole wait of the library, unlike _mutex, which is held just long enough to put
   // a call into _inHandler or take it out.
   std::mutex _hostsLock;
   std::mutex _mutex;
   std::vector<Function> _inHandler;  // what its next calls are to do
   std::vector<RawConnection> _clients;
   std::atomic<int> _slow{0};  // handlers that wait for their clients
};

class WaitingCallbacks : public FolderTest {
protected:
   // In two pools at once, since each counts its own workers.
   template <typename Check>
   void Run(const Check& check) {
      MakeCertificate(_folder, "server",
                      {.extensions = {"subjectAltName=DNS:a.test"}, .authority = true});
      // Serves both hosts, and is declared before them so that it outlives them. The 10 ms before
      // each answer make sure that callers really have to wait.
      ScriptedServer elsewhere([](ScriptedServer::Connection& connection, int) {
         for (std::string head; !(head = connection.ReadHead()).empty();) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            if (head.starts_with("GET /end")) {
               return;
            }
            connection.Answer();
         }
      });
      const auto run = [&](ThreadPool* pool) {
         Host host(pool, _folder, elsewhere.GetPort());
         check(host);
      };
      // Each run ends with the destructor of its Host, which stops the pool. The thread uses
      // locals of this function by reference and has to be joined before it returns.
      std::thread other(run, CreatePool(13));
      run(CreatePool(13));
      other.join();
   }
};

class WaitingCallbacksIn : public WaitingCallbacks, public testing::WithParamInterface<Place> {};

}  // namespace

TEST_P(WaitingCallbacksIn, FinishHoweverManyThereAre) {
   Run([](Host& host) { host.CheckThatAllFinish(GetParam()); });
}
INSTANTIATE_TEST_SUITE_P(All, WaitingCallbacksIn,
                         testing::Values(Place::kItem, Place::kSocketCallback, Place::kHttpHandler,
                                         Place::kTimer, Place::kLongTask, Place::kUnderLock));

TEST_F(WaitingCallbacks, OfSlowClientsHoldUpNobody) {
   Run([](Host& host) { host.CheckThatSlowClientsHoldUpNobody(); });
}

// Long tasks keep their places, since hosts limit with them how many commands run at once. Others
// give theirs away, and get workers that end when there is nothing left to do, and whose coming and
// going does not fill the log.
TEST(WaitingWorkers, AreSoManyAtMost) {
   const CapturedLog log;
   struct Case {
      bool areTasks;
      int most;
   };
   // BeginWait() refuses long tasks, so these keep their places and only 10 of the 600 run until
   // the first ones end. I/O items give their places away, so all 600 come to wait at the same
   // time.
   for (const auto [areTasks, most] : {Case{true, 10}, Case{false, 600}}) {
      constexpr int kItems = 600;
      ThreadPool* const pool = CreatePool(13);
      WorkQueue* const queue = areTasks ? pool->GetLongTaskQueue() : pool->GetIoQueue();
      std::vector<Ref<CompletionWaiter>> waiters;
      std::atomic<int> running{0}, done{0};
      for (int i = 0; i < kItems; ++i) {
         waiters.push_back(MakeRef<CompletionWaiter>());
         queue->Post([&, waiter = waiters.back()] {
            ++running;
            waiter->WaitForCompletion(-1);
            ++done;
         });
      }
      EXPECT_TRUE(WaitUntil([&] { return running == most; }));
      // More urgent work still gets through, and so would one more of these.
      Ref<WorkQueue> urgent;
      pool->GetWorkQueue("tarvexDefaultIOCompletionQueue", urgent);
      std::atomic<bool> ran{false};
      urgent->Post([&] { ran = true; });
      EXPECT_TRUE(WaitUntil([&] { return ran.load(); }));
      // Looks again after the urgent item has come through: with 590 long tasks still in line, no
      // eleventh may have started.
      EXPECT_LE(running, most);
      for (const auto& waiter : waiters) {
         // Posted to the I/O queue in both cases, since waiting tasks block the one for long
         // tasks. Many of those tasks have not begun yet, so a waiter has to remember that it was
         // completed before anyone waited for it.
         pool->GetIoQueue()->Post([waiter] { waiter->Complete(nullptr); });
      }
      EXPECT_TRUE(WaitUntil([&] { return done == kItems; }));
      WorkDispatcher& dispatcher = dynamic_cast<ThreadPoolFair*>(pool)->GetDispatcher();
      // For the I/O items there were hundreds of workers. Those beyond the 13 have to end by
      // themselves, before the pool is stopped.
      EXPECT_TRUE(WaitUntil([&] { return dispatcher.GetStats().allocated <= 13; }));
      EXPECT_TRUE(pool->StopAndWait(10'000'000));
   }
   const std::vector<std::string> lines = log.Lines();
   // Hundreds of workers have come and gone by now, so a line for each of them would break this
   // bound.
   EXPECT_LT(std::count_if(lines.begin(), lines.end(),
                           [](const std::string& line) { return line.starts_with("info"); }),
             100);
}

TEST(WaitingWorkers, LetAnotherPoolEndThatNeedsTheirs) {
   constexpr int kItems = 20;
   ThreadPool* const pool = CreatePool(13);
   ThreadPool* const other = CreatePool(2);
   std::atomic<int> running{0}, done{0};
   std::atomic<bool> hasBegun{false};
   other->PostLongTask([&] {
      hasBegun = true;
      // Goes on only when at least 12 items of `pool` are at the wait below and this pool is being
      // stopped. Then it needs a worker of `pool` to finish, while the items there wait for it to
      // finish: if they kept all 13 workers, neither pool would get any further.
      EXPECT_TRUE(WaitUntil([&] { return running >= 12 && other->IsStopped(); }));
      const auto waiter = MakeRef<CompletionWaiter>();
      pool->GetIoQueue()->Post([waiter] { waiter->Complete(nullptr); });
      waiter->WaitForCompletion(-1);
   });
   // The task has to be running before the first item stops its pool; otherwise the stop might
   // come before it and there would be nothing to wait for.
   EXPECT_TRUE(WaitUntil([&] { return hasBegun.load(); }));
   for (int i = 0; i < kItems; ++i) {
      pool->GetIoQueue()->Post([&] {
         ++running;
         EXPECT_TRUE(other->StopAndWait(-1));
         ++done;
      });
   }
   EXPECT_TRUE(WaitUntil([&] { return done == kItems; }));
   EXPECT_TRUE(pool->StopAndWait(10'000'000));
}

// Runs the function in a child that may have 60 threads, as in a container or a limited service.
void RunWithFewThreads(const Function& function) {
   // Only root can change to another user id, and the limit on threads does not bind root itself.
   if (getuid() != 0) {
      GTEST_SKIP() << "Needs a user without other threads";
   }
   // The child has just the thread that called fork(), so the function must create its own pools
   // and cannot use the workers of one made before.
   const pid_t child = fork();
   if (child == 0) {
      // The limit counts all threads of a user, so each child gets a user id of its own: process
      // 4321 becomes user 104321. The 60 are then for this child alone, its first thread included.
      const auto user = static_cast<uid_t>(100'000 + getpid());
      const rlimit limit{60, 60};
      if (setresuid(user, user, user) != 0 || setrlimit(RLIMIT_NPROC, &limit) != 0) {
         _Exit(2);
      }
      function();
      // _Exit() writes out no buffers, so failure messages would be lost without this. It also
      // keeps the child from running on into the remaining tests.
      fflush(stdout);
      _Exit(testing::Test::HasFailure());
   }
   int status = -1;
   waitpid(child, &status, 0);
   // Anything else means failure: 1 for failed expectations, 2 when user or limit could not be
   // set, other values when a signal ended the child, and -1 when waitpid() failed.
   EXPECT_EQ(status, 0);
}

// 200 items that wait, posted to the queues in turn.
class ManyWaits {
public:
   ManyWaits(ThreadPool* pool, const std::vector<WorkQueue*>& queues) : _pool(pool) {
      for (size_t i = 0; i < kItems; ++i) {
         _waiters.push_back(MakeRef<CompletionWaiter>());
         // The items use this object through `this`, so it has to live until End() has seen all of
         // them finish.
         queues[i % queues.size()]->Post([this, waiter = _waiters.back()] {
            ++_running;
            waiter->WaitForCompletion(-1);
            ++_done;
         });
      }
      // Not all 200 can run with 60 threads, so it waits for 25 only. That is more than the 13
      // workers, hence places have been given away by then.
      EXPECT_TRUE(WaitUntil([this] { return _running >= 25; }));
   }

   void End() {
      for (const auto& waiter : _waiters) {
         // Through the step queue, not through those that the waiting items fill. Items that have
         // not begun yet find their waiter completed and go straight through.
         GetStepQueue(_pool)->Post([waiter] { waiter->Complete(nullptr); });
      }
      EXPECT_TRUE(WaitUntil([this] { return _done == kItems; })) << _done;
   }

private:
   static constexpr size_t kItems = 200;

   ThreadPool* const _pool;
   std::vector<Ref<CompletionWaiter>> _waiters;
   std::atomic<size_t> _running{0}, _done{0};
};

TEST(WaitingWorkers, LeaveThreadsToOthers) {
   RunWithFewThreads([] {
      ThreadPool* const pool = CreatePool(13);
      Ref<WorkQueue> urgent;
      pool->GetIoQueue()->GetCompletionQueue(urgent);
      ManyWaits waits(pool, {pool->GetIoQueue(), urgent.Get()});
      // What others need, and what ends the waits.
      std::vector<std::jthread> others(20);
      // A std::jthread that cannot be started throws, so the loop is itself the check: the waiting
      // items must leave some of the 60 threads to others.
      for (std::jthread& thread : others) {
         thread = std::jthread([] {});
      }
      waits.End();
   });
}

// Bursts of more urgent work get workers beyond the bound. If those who wait had them afterwards,
// they would be more with each burst.
TEST(WaitingWorkers, GetNoneThatCameForUrgentWork) {
   RunWithFewThreads([] {
      ThreadPool* const pool = CreatePool(13);
      Ref<WorkQueue> urgent;
      pool->GetIoQueue()->GetCompletionQueue(urgent);
      ManyWaits waits(pool, {pool->GetIoQueue()});
      for (int burst = 0; burst < 30; ++burst) {
         std::latch ended(4);
         for (int i = 0; i < 4; ++i) {
            // Sleeps without the library's knowledge, so each item keeps its worker, and the four
            // of a burst need four workers at once.
            urgent->Post([&] {
               std::this_thread::sleep_for(std::chrono::milliseconds(3));
               ended.count_down();
            });
         }
         ended.wait();
         std::this_thread::sleep_for(std::chrono::milliseconds(20));  // its workers fall idle
      }
      WorkDispatcher& dispatcher = dynamic_cast<ThreadPoolFair*>(pool)->GetDispatcher();
      // If the waiting items kept up to 4 workers from each burst, 30 bursts could add 120, and
      // the child would run into its limit of 60. There are always enough items in line to take
      // them, as none of the 200 has been completed yet.
      EXPECT_LE(dispatcher.GetStats().allocated, 40);
      waits.End();
   });
}

}  // namespace Tarvex::System
