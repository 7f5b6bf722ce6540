/*
 * Runs HttpConnectionPoolImpl against a scripted server on the loopback address and judges it from
 * two sides: what the server sees of its connections, and what the pool's own statistics say. A
 * test usually takes a connection, returns or drops it, and checks what became of it. Closing and
 * callbacks may happen on other threads, so such results are awaited with WaitUntil or a latch.
 * One test uses a stream in memory instead, whose end it triggers itself.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <latch>

#include "tarvex/counter/stats_builder.h"
#include "tarvex/http/client/connection_pool_impl.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/scripted_server.h"
#include "tarvex/testing/wait_until.h"

namespace Tarvex::Http {
namespace {

using System::Stream;

// Of a host, which the library knows nothing about. Keeps the read that waits for its end.
class ForeignStream : public ObjectImpl, public virtual Stream {
public:
   void AsyncRead(char*, int32_t, const System::ReadCallback& callback) override {
      waiting = callback;
   }
   void Close() override { isClosed = true; }
   std::string ToString() const override { return "foreign"; }

   void Write(const char*, int32_t) override {}
   void AsyncWrite(const char*, int32_t, const System::WriteCallback&) override {}
   int32_t Read(char*, int32_t) override { return 0; }
   void SetWriteTimeout(int64_t, int32_t, const char*) override {}
   void SetReadTimeout(int64_t, int32_t, const char*) override {}
   bool GetNativeObject(const std::type_info&, Ref<System::BindingInfo>&,
                        Ref<System::BindingInfo>&) override {
      return false;
   }

   System::ReadCallback waiting;
   std::atomic<bool> isClosed{false};
};

class ForeignSpec : public WeakLinkableImpl<ObjectImpl>, public virtual CustomConnectionSpec {
public:
   std::string GetHostName() override { return ""; }
   std::string GetHostHeader() override { return ""; }
   bool GetFlag() override { return false; }
   void Connect(Ref<System::ScheduledItem>&, const ConnectionCallback& callback) override {
      // Calls back before Connect returns and leaves `out` empty. The spec keeps the stream alive,
      // so a test can still look at it after the pool has let go.
      callback(stream.Get(), nullptr);
   }

   const Ref<ForeignStream> stream{new ForeignStream};
};

constexpr std::string_view kAsk = "ask\r\n\r\n";
constexpr std::string_view kQuit = "quit\r\n\r\n";

class ConnectionPoolTest : public testing::Test {
protected:
   using Settings = HttpConnectionPoolImpl::Settings;

   ConnectionPoolTest() {
      JoinPool();
      MakePool({});
   }

   void MakePool(const Settings& settings) { _pool = new HttpConnectionPoolImpl(settings); }
   Ref<ConnectionSpec> MakeSpec() {
      Ref<ConnectionSpec> spec;
      CreateTCPConnectionSpec("127.0.0.1", _server.GetPort(), false, spec);
      return spec;
   }
   Ref<Stream> Get(const Ref<ConnectionSpec>& spec) {
      Ref<Stream> connection;
      _pool->GetConnection(spec.Get(), connection);
      return connection;
   }
   // Takes the reference by value: with std::move the caller keeps none, and this one goes only
   // after ReturnConnection has run.
   void Return(Ref<Stream> connection) { _pool->ReturnConnection(connection.Get()); }
   // "Other" in the path is the default role of Settings, so a pool made with another role would
   // need another path. The initial -1 matches no expected count.
   int64_t Count(const char* name) {
      PerfCounter::LwStatsBuilderImpl stats;
      _pool->GetStats(stats);
      int64_t count = -1;
      stats.GetTotalCount(("/HttpClientConnectionPool/Other/" + std::string(name)).c_str(), count);
      return count;
   }

   // Declared before _server, whose handler counts here, so it outlives the server.
   std::atomic<int> _closed{0};
   // Answers until it is told to quit.
   ScriptedServer _server{[this](ScriptedServer::Connection& connection, int) {
      // Whatever differs from kAsk ends the loop, be it kQuit or what is read once the client has
      // closed, so _closed counts both kinds of end.
      while (connection.ReadHead() == kAsk) {
         connection.Send("answer");
      }
      ++_closed;
   }};
   const Ref<ConnectionSpec> _spec = MakeSpec();
   Ref<HttpConnectionPool> _pool;
};

TEST_F(ConnectionPoolTest, KeepsWhatWasMadeLast) {
   MakePool({.maxPoolConnections = 1});
   const Ref<ConnectionSpec> other = MakeSpec();
   Ref<Stream> older = Get(_spec);
   Ref<Stream> newer = Get(other);
   // The newer one goes back first, so that a pool which kept the connection returned last would
   // keep the wrong one.
   Return(std::move(newer));
   Return(std::move(older));
   EXPECT_EQ(Count("CurrentSize"), 1);
   EXPECT_TRUE(WaitUntil([&] { return _closed == 1; }));
   Get(other);
   Get(_spec);  // equal, but another server
   // The first two requests and the last find nothing idle, which makes 3 misses; Get(other) meets
   // the kept connection, 1 hit.
   EXPECT_EQ(Count("Hits"), 1);
   EXPECT_EQ(Count("Misses"), 3);
}

TEST_F(ConnectionPoolTest, WarnsOfARequestThatWaitsForLong) {
   MakePool({.maxOpenConnections = 1, .longestWait = std::chrono::milliseconds(5)});
   const CapturedLog log;
   Ref<Stream> only = Get(_spec);
   Ref<PendingRequestItem> item;
   _pool->AsyncGetConnection(
         _spec.Get(), [this](Stream* stream, Exception*) { Return(stream); }, item);
   EXPECT_TRUE(WaitUntil([&] {
      const std::vector<std::string> lines = log.Lines();
      return std::any_of(lines.begin(), lines.end(),
                         [](const std::string& line) { return line.starts_with("warning "); });
   }));
   Return(std::move(only));
   EXPECT_TRUE(WaitUntil([&] { return Count("CurrentSize") == 1; }));
}

TEST_F(ConnectionPoolTest, ForgetsWhatTheServerCloses) {
   Ref<Stream> connection = Get(_spec);
   connection->Write(kQuit.data(), kQuit.size());
   Return(std::move(connection));
   // _closed shows only the server's side; CurrentSize falls to 0 once the pool has noticed the
   // end as well.
   EXPECT_TRUE(WaitUntil([&] { return _closed == 1 && Count("CurrentSize") == 0; }));
}

// The next request may come at once, and could not tell.
TEST_F(ConnectionPoolTest, WaitsForTheEndOfAForeignConnectionFromTheFirstMoment) {
   const Ref<ForeignSpec> spec(new ForeignSpec);
   Return(Get(spec));
   EXPECT_EQ(Count("CurrentSize"), 1);
   // Checked without waiting: the read has to be under way when Return comes back, although
   // watchDelay has its default of 100 milliseconds.
   ASSERT_TRUE(spec->stream->waiting);
   // No error and 0 bytes is how a read reports the end. The exchange empties the member first, so
   // the stream no longer holds the callback.
   std::exchange(spec->stream->waiting, nullptr)(spec->stream.Get(), nullptr, 0);
   // Another thread may be the last to let go of it.
   EXPECT_TRUE(WaitUntil([&] { return spec->stream->isClosed.load(); }));
   EXPECT_EQ(Count("CurrentSize"), 0);
}

// Also when the pool has just begun to wait for the connection's end.
TEST_F(ConnectionPoolTest, LetsTheNextUserReadInEitherWay) {
   // Without a delay the pool's own read may already be under way when the next round takes the
   // connection. The rounds repeat that race, 100 with AsyncRead for even `i` and 100 with Read
   // for odd.
   MakePool({.watchDelay = std::chrono::microseconds(0)});
   char buffer[6];
   for (int i = 0; i < 200; ++i) {
      const Ref<Stream> connection = Get(_spec);
      connection->Write(kAsk.data(), kAsk.size());
      if (i % 2 == 1) {
         EXPECT_EQ(connection->Read(buffer, 6), 6);
      } else {
         std::latch done(1);
         connection->AsyncRead(buffer, 6, [&](Stream* stream, Exception* error, int32_t count) {
            EXPECT_EQ(stream, connection.Get());
            EXPECT_EQ(error, nullptr);
            EXPECT_EQ(count, 6);
            done.count_down();
         });
         done.wait();
      }
      Return(connection);
   }
   // One accepted connection for 200 rounds proves that the returned one was used each time.
   EXPECT_EQ(_server.GetAccepted(), 1);
}

TEST_F(ConnectionPoolTest, GoesWithItsLastUserAndClosesItsConnections) {
   Return(Get(_spec));
   _pool.Reset();
   EXPECT_TRUE(WaitUntil([&] { return _closed == 1; }));
}

TEST_F(ConnectionPoolTest, ClosesWhatIsNotReturned) {
   Return(Get(_spec));
   Get(_spec);  // the same, and nothing has been read from it
   EXPECT_TRUE(WaitUntil([&] { return _closed == 1; }));
}

TEST_F(ConnectionPoolTest, GivesThePlaceOfALostConnectionToWhoeverWaits) {
   MakePool({.maxOpenConnections = 1});
   Ref<Stream> only = Get(_spec);
   std::latch done(2);
   Ref<PendingRequestItem> canceled;
   _pool->AsyncGetConnection(
         _spec.Get(),
         [&](Stream*, Exception* error) {
            EXPECT_NE(dynamic_cast<CanceledException*>(error), nullptr);
            done.count_down();
         },
         canceled);
   Ref<PendingRequestItem> waiting;
   _pool->AsyncGetConnection(
         _spec.Get(),
         [&](Stream* stream, Exception*) {
            EXPECT_NE(stream, nullptr);
            done.count_down();
         },
         waiting);
   EXPECT_TRUE(canceled->Cancel(nullptr));
   EXPECT_FALSE(canceled->Cancel(nullptr));
   // Released, not returned: the connection closes, and its place lets a new one be made for the
   // request still waiting.
   only.Reset();
   done.wait();
   EXPECT_FALSE(waiting->Cancel(nullptr));
}

// A hit is a connection that lay idle.
TEST_F(ConnectionPoolTest, CountsNoHitForARequestThatHadToWait) {
   MakePool({.maxOpenConnections = 1});
   Ref<Stream> only = Get(_spec);
   std::latch done(1);
   Ref<PendingRequestItem> waiting;
   _pool->AsyncGetConnection(
         _spec.Get(), [&](Stream*, Exception*) { done.count_down(); }, waiting);
   Return(std::move(only));
   done.wait();
   EXPECT_EQ(Count("Hits"), 0);
   // One miss for Get and one for the queued request, which found nothing idle when it came. Being
   // handed the connection later adds no hit.
   EXPECT_EQ(Count("Misses"), 2);
}

TEST_F(ConnectionPoolTest, UsesNoConnectionBeyondItsAge) {
   MakePool({.maxConnectionAge = std::chrono::microseconds(1)});
   Return(Get(_spec));
   // The new spec is another server and cannot take the idle connection, so a size of 0 means that
   // age removed it.
   Get(MakeSpec());
   EXPECT_EQ(Count("CurrentSize"), 0);
}

TEST_F(ConnectionPoolTest, KnowsTheEndsOfTheLastConnection) {
   Get(_spec);
   Ref<System::BindingInfo> local;
   Ref<System::BindingInfo> peer;
   _pool->GetBindingInfo(_spec.Get(), typeid(System::TCPBindingInfo), local, peer);
   ASSERT_TRUE(peer);
   EXPECT_EQ(dynamic_cast<System::TCPBindingInfo&>(*peer).GetPort(), _server.GetPort());
   // `peer` still holds the TCP end from the call before, so the pool has to clear it when it has
   // nothing of this kind.
   _pool->GetBindingInfo(_spec.Get(), typeid(System::SSLBindingInfo), local, peer);
   EXPECT_FALSE(peer);
}

}  // namespace
}  // namespace Tarvex::Http
