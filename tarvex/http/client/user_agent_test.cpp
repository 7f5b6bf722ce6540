/*
 * Runs the agent over real sockets against a scripted server in the same process, whose script
 * plays the other side of each connection. A test makes an agent, usually with Fetch to send and
 * read in one step, and judges by the text that comes back and by the number of connections
 * accepted. Echo answers with the head it received, so the body shows what the agent sent. Where
 * order or timing matters, latches, promises and WaitUntil join the test's thread to those of the
 * server and the callbacks.
 */
#include "tarvex/http/client/user_agent.h"

#include <gtest/gtest.h>

#include <future>
#include <latch>
#include <vector>

#include "tarvex/app/init_app.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/crash/exit.h"
#include "tarvex/http/client/client_settings.h"
#include "tarvex/http/message/http_exception.h"
#include "tarvex/stream/stream_control.h"
#include "tarvex/stream/timeout_ticker.h"
#include "tarvex/testing/child_process.h"
#include "tarvex/testing/connection_left.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/scripted_server.h"
#include "tarvex/testing/wait_until.h"

namespace Tarvex::Http {
namespace {

using System::Stream;
using Connection = ScriptedServer::Connection;

Ref<ClientRequest> MakeRequest(const std::string& uri = "/", HttpMethod method = HTTP_METHOD_GET) {
   Ref<ClientRequest> request;
   CreateHttpRequest(method, uri, request);
   return request;
}

Ref<ConnectionSpec> MakeSpec(const ScriptedServer& server) {
   Ref<ConnectionSpec> spec;
   CreateTCPConnectionSpec("127.0.0.1", server.GetPort(), false, spec);
   return spec;
}

// With a pool and cookies of its own.
Ref<UserAgent> MakeAgent(const Ref<ConnectionSpec>& spec, int32_t maxConnections = 20) {
   // A thread that sends has to belong to a pool, or sending throws WrongThreadException.
   JoinPool();
   Ref<HttpConnectionPool> pool;
   // With a separate pool, the connection limit and the idle connections of one test can't affect
   // another's counts.
   CreateHttpConnectionPool(20, 900'000'000, maxConnections, pool);
   Ref<CookieStore> cookies;
   CreateCookieStore("", cookies);
   Ref<UserAgent> agent;
   CreateHttpUserAgent(spec.Get(), cookies.Get(), pool.Get(), agent);
   return agent;
}

std::string ReadBody(ClientResponse* response) {
   std::string body;
   char buffer[1000];
   // Starts with 0, so the first pass appends nothing. Only a negative count ends the loop: a read
   // of 0 bytes would go on.
   for (int32_t count = 0; count >= 0; count = response->Read(buffer, sizeof buffer)) {
      body.append(buffer, count);
   }
   // This gives up the connection. Without it, an agent limited to one connection would leave the
   // next request waiting.
   response->Close();
   return body;
}

std::string Fetch(const Ref<UserAgent>& agent, const Ref<ClientRequest>& request) {
   Ref<ClientResponse> response;
   agent->SendRequest(request.Get(), response);
   return ReadBody(response.Get());
}

// Answers every request with its head.
void Echo(Connection& connection, int) {
   // An empty head ends the script for this connection.
   for (std::string head; !(head = connection.ReadHead()).empty();) {
      connection.Answer(head);
   }
}

bool BeginsWith(const std::string& text, const std::string& start) {
   return text.compare(0, start.size(), start) == 0;
}

// Connects by itself. The first connections are closed before their first use.
class SocketSpec : public WeakLinkableImpl<ObjectImpl>, public virtual CustomConnectionSpec {
public:
   explicit SocketSpec(const ScriptedServer& server, int closed = 0)
         : _port(server.GetPort()), _closed(closed) {}

   // Being empty, the host makes the agent fall back to "localhost" in its Host field.
   std::string GetHostName() override { return ""; }
   std::string GetHostHeader() override { return ""; }
   bool GetFlag() override { return false; }
   // Connects while the caller waits and calls back before it returns, so there is no scheduled
   // item to fill in.
   void Connect(Ref<System::ScheduledItem>&, const ConnectionCallback& callback) override {
      System::GetSystemFactorySafe()->CreateTCPClientSocket(
            System::GetThreadPoolOrApps()->GetLongTaskQueue(), last);
      last->Connect("127.0.0.1", _port);
      // Counts this attempt too: with _closed at 1, the first socket is handed over closed and the
      // second one open.
      if (++connects <= _closed) {
         last->Close();
      }
      callback(last.Get(), nullptr);
   }

   int connects = 0;
   // The latest socket, public so that a test can look at the client's end of the connection.
   Ref<System::TCPClientSocket> last;

private:
   const int _port;
   const int _closed;
};

TEST(UserAgent, SendsOneRequestAfterTheOtherOverOneConnection) {
   ScriptedServer server(Echo);
   const Ref<UserAgent> agent = MakeAgent(MakeSpec(server));
   // Had any of the 50 answers failed to give its connection back, the server would have accepted
   // a second one.
   for (int i = 0; i < 50; ++i) {
      const std::string uri = "/" + std::to_string(i);
      ASSERT_TRUE(BeginsWith(Fetch(agent, MakeRequest(uri)), "GET " + uri + " HTTP/1.1\r\n"));
   }
   EXPECT_EQ(server.GetAccepted(), 1);
}

// Some servers then close without announcing it.
TEST(UserAgent, SendsNothingBehindARequestThatEndsTheConnection) {
   ScriptedServer server(Echo);
   const Ref<UserAgent> agent = MakeAgent(MakeSpec(server));
   const Ref<ClientRequest> last = MakeRequest();
   // The token is neither first nor in lower case, so the field has to be read as a list and
   // without regard to case.
   last->SetField("connection", "TE, Close");
   Fetch(agent, last);
   // In this version a connection ends after the answer unless both sides agree to keep it.
   SetHttpVersion("HTTP/1.0");
   Fetch(agent, MakeRequest());
   // The version is not a setting of this agent, so it is put back before the requests that
   // follow.
   SetHttpVersion(nullptr);
   Fetch(agent, MakeRequest());
   Fetch(agent, MakeRequest());
   // One for the request with "Close", one for HTTP/1.0, and one that the last two requests share.
   EXPECT_EQ(server.GetAccepted(), 3);
}

// With some 28,000 ports and a minute for each, 500 refusals a second were the end.
TEST(UserAgent, AnAnswerThatEndsTheConnectionCostsNoPort) {
   std::promise<ConnectionLeft> made;
   std::promise<ssize_t> ended;
   ScriptedServer server([&](Connection& connection, int) {
      connection.ReadHead();
      // Taken while the connection still stands, before the answer lets the client end it.
      made.set_value(ConnectionLeft(connection.GetSocket()));
      connection.Send("HTTP/1.1 404 Not Found\r\nContent-Length: 2\r\n\r\nno");
      char end;
      // Waits for the client's end to close: 0 is an orderly end, and a reset would give -1.
      ended.set_value(recv(connection.GetSocket(), &end, 1, 0));
   });
   EXPECT_EQ("no", Fetch(MakeAgent(MakeSpec(server)), MakeRequest()));
   const ConnectionLeft left = made.get_future().get();
   EXPECT_EQ(0, ended.get_future().get());  // no reset, which servers would log
   // In TCP, the side that closes first normally holds its port for a while afterwards. Here
   // nothing of the connection may stay.
   EXPECT_TRUE(WaitUntil([&] { return !left.IsThere(); }));
}

TEST(UserAgent, RefusesToWorkWithoutThreads) {
   ScriptedServer server(Echo);
   const Ref<UserAgent> agent = MakeAgent(MakeSpec(server));
   // MakeAgent has made the test's own thread join a pool, so the request has to come from a new
   // thread that has joined none.
   std::thread([&] { EXPECT_THROW(Fetch(agent, MakeRequest()), WrongThreadException); }).join();
}

// Whoever asks first makes the connection, and has the idle ones watched.
TEST_F(ChildProcessTest, ClientConnectionsOutliveTheHostsOtherPools) {
   EXPECT_EQ(Run([] {
                std::thread([] {
                   Service::InitApp();
                   std::atomic<int> closed{0};
                   // Never deleted, because the process ends by QuickExit with the server still
                   // running.
                   auto& server = *new ScriptedServer([&](Connection& connection, int number) {
                      Echo(connection, number);
                      ++closed;
                   });
                   const Ref<ConnectionSpec> spec = MakeSpec(server);
                   Ref<UserAgent> agent;
                   // Given no pool, the agent uses the one of the process, which is what has to
                   // outlive `other`.
                   CreateHttpUserAgent(spec.Get(), agent);
                   System::ThreadPool* const other = CreatePool(4);
                   std::latch fetched(1);
                   // The first request runs on a thread of `other`, so the connection is made from
                   // there.
                   other->PostLongTask([&] {
                      Fetch(agent, MakeRequest());
                      fetched.count_down();
                   });
                   fetched.wait();
                   // From here on, nothing that the connection needs may depend on the threads of
                   // `other`.
                   other->StopAndWait(10'000'000);

                   std::atomic<bool> isAnswered{false};
                   Ref<PendingRequestItem> item;
                   // With no idle time allowed, the connection can be closed at a tick once the
                   // next answer has been read.
                   agent->GetConnectionPool()->SetIdleTimeout(0);
                   agent->AsyncSendRequest(
                         MakeRequest().Get(),
                         [&](Exception*, ClientResponse* response, PendingRequestItem*) {
                            ReadBody(response);
                            isAnswered = true;
                         },
                         item);
                   EXPECT_TRUE(WaitUntil([&] { return isAnswered.load(); }));
                   // Still 1: the second request went over the connection made from the stopped
                   // pool.
                   EXPECT_EQ(server.GetAccepted(), 1);
                   EXPECT_TRUE(WaitUntil([&] {
                      // Ticks by hand until the idle connection is closed, which ends Echo and
                      // raises `closed`.
                      System::GetTimeoutTicker().Tick();
                      return closed == 1;
                   }));
                   // Carries failed expectations to the parent as the exit status, since it sees
                   // nothing else of them but output.
                   System::QuickExit(testing::Test::HasFailure());
                }).join();
             }),
             0)
         << Output();
}

// As README says of all callbacks. None of these is a failure of the request.
TEST_F(ChildProcessTest, WhatAResponseCallbackThrowsEndsTheProcess) {
   // One fault is of the project's own type and one of the standard library's, so that a handler
   // for just one kind would be noticed.
   const std::function<void()> faults[] = {[] { throw InvalidStateException(); },
                                           [] { throw std::runtime_error("fault"); }};
   for (const auto& fail : faults) {
      EXPECT_EQ(Run([&] {
                   // On a thread that is in no pool of other tests.
                   std::thread([&] {
                      // Lets this thread send, as MakeAgent's JoinPool does elsewhere.
                      CreatePool(4)->EnlistThread();
                      Ref<PendingRequestItem> item;
                      MakeAgent(MakeSpec(*new ScriptedServer(Echo)))
                            ->AsyncSendRequest(
                                  MakeRequest().Get(),
                                  [&](Exception*, ClientResponse*, PendingRequestItem*) { fail(); },
                                  item);
                      // Gives the callback time to end the process. If what it throws were
                      // swallowed, the child would get past this and not end with 255.
                      std::this_thread::sleep_for(std::chrono::minutes(1));
                   }).join();
                }),
                255)
            << Output();
   }
}

TEST(UserAgent, SaysWhatWasWrongWithAnAnswerAndAsksOnlyOnce) {
   // Each error is the start of the expected message, and an empty one accepts any message.
   // "HTTP/1.1 200" has 12 characters, hence the 12 in its message. The answer with the zero byte
   // is built with its length, 10, because a plain literal would be cut off after 9. The one of
   // 9,000 bytes has no line end and exceeds the 8,192 of ResponseHeadReader::kMaxLength.
   const struct {
      std::string answer;
      std::string error;
   } cases[] = {
         {"", "Server closed connection after 0 response bytes read; "},
         {"HTTP/1.1 200", "Server closed connection after 12 response bytes read; "},
         {std::string("HTTP/1.1 \0", 10), "Invalid value '"},
         {std::string(9000, 'a'), "Response header too big; "},
         {"HTTP/1.1 200 OK\nContent-Length: 0\n\n", ""},
         {"HTTP/3.0 200 OK\r\n\r\n", "Unknown HTTP-Version: HTTP/3.0"},
         {"\r\nHTTP/1.1 200 OK\r\n\r\n", ""},
   };
   for (const auto& [answer, expected] : cases) {
      ScriptedServer server([&text = answer](Connection& connection, int) {
         connection.ReadHead();
         connection.Send(text);
      });
      const Ref<UserAgent> agent = MakeAgent(MakeSpec(server));
      try {
         Fetch(agent, MakeRequest());
         // Reached when Fetch has not thrown, that is, when a bad answer was accepted.
         ADD_FAILURE() << answer;
      } catch (const Exception& exception) {
         EXPECT_TRUE(BeginsWith(exception.what(), expected)) << exception.what();
      }
      // The request had been written, so a bad answer must not have it sent again over a new
      // connection.
      EXPECT_EQ(server.GetAccepted(), 1);
   }
}

// Both look like connections that can be used again.
TEST(UserAgent, NeverUsesAConnectionThatTheServerHasSpoiled) {
   // The first script stops after one answer. The second sends another answer that no request has
   // asked for.
   const ScriptedServer::Script scripts[] = {
         [](Connection& connection, int) { connection.Answer(connection.ReadHead()); },
         [](Connection& connection, int) {
            for (std::string head; !(head = connection.ReadHead()).empty();) {
               connection.Answer(head);
               connection.Answer("for nobody");
            }
         },
   };
   for (const auto& script : scripts) {
      ScriptedServer server(script);
      const Ref<SocketSpec> spec(new SocketSpec(server));
      const Ref<UserAgent> agent = MakeAgent(spec);
      for (int i = 0; i < 100; ++i) {
         const std::string uri = "/" + std::to_string(i);
         // The number in the path ties the answer to its request: "for nobody", taken for the next
         // answer, would fail here.
         ASSERT_TRUE(BeginsWith(Fetch(agent, MakeRequest(uri)), "GET " + uri + " "));
         // The pool's threads may not know it yet.
         ASSERT_TRUE(WaitUntil([&] { return System::HasInput(spec->last.Get()); }));
      }
   }
}

TEST(UserAgent, ReadsAnAnswerThatComesBeforeTheRequestIsWritten) {
   ScriptedServer server([](Connection& connection, int) {
      connection.ReadHead();
      connection.Answer("early");
      // Keeps the connection open after the answer, while the body is still on its way.
      connection.ReadHead();
   });
   const Ref<ClientRequest> request = MakeRequest("/", HTTP_METHOD_POST);
   // Five million bytes are more than socket buffers usually hold, so the write is still under way
   // when the answer comes.
   const std::string body(5'000'000, 'a');
   request->Write(body.data(), static_cast<int32_t>(body.size()));
   EXPECT_EQ(Fetch(MakeAgent(MakeSpec(server)), request), "early");
}

TEST(UserAgent, ReadsTheAnswerOfAServerThatDoesNotTakeTheBody) {
   ScriptedServer server([](Connection& connection, int) {
      connection.ReadHead();
      connection.Answer("first");
      connection.ReadHead();
      // Answers after the head alone and then ends, leaving the body unread. The agent has to
      // deliver this answer although its write can't be completed normally.
      connection.Send("HTTP/1.1 413 Too Large\r\nContent-Length: 8\r\n\r\nToo much");
   });
   const Ref<UserAgent> agent = MakeAgent(MakeSpec(server));
   const Ref<ClientRequest> request = MakeRequest("/", HTTP_METHOD_POST);
   const std::string body(20'000'000, 'a');
   request->Write(body.data(), static_cast<int32_t>(body.size()));
   EXPECT_EQ(Fetch(agent, MakeRequest()), "first");
   // Also proves that the connection was used again: a new one would have started the script
   // afresh and answered "first".
   EXPECT_EQ(Fetch(agent, request), "Too much");
}

// One that has begun its answer, that is: before, the caller says how long he waits.
TEST(UserAgent, GivesUpOnAServerThatStopsAmidItsAnswer) {
   constexpr int kMoreThanTheLimit = 100;
   std::atomic<int> ticks{0};
   std::atomic<bool> isOver{false};
   // Ticks about every millisecond, so that limits counted in ticks run out quickly.
   std::thread ticker([&] {
      for (; !isOver; ++ticks) {
         System::GetTimeoutTicker().Tick();
         std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
   });
   ScriptedServer server([&](Connection& connection, int) {
      // One connection can serve several late requests. The first request of another kind leaves
      // the loop and gets half a head.
      while (connection.ReadHead().starts_with("GET /late ")) {
         const int start = ticks;
         // Lets more than 100 ticks pass before the first byte of the answer, which must not count
         // as a stall.
         EXPECT_TRUE(WaitUntil([&] { return ticks > start + kMoreThanTheLimit; }));
         connection.Answer("late");
      }
      connection.Send("HTTP/1.1 200 OK\r\nContent-");
      connection.ReadHead();
   });
   const Ref<UserAgent> agent = MakeAgent(MakeSpec(server));
   EXPECT_THROW(Fetch(agent, MakeRequest("/half")), TimeoutException);
   EXPECT_EQ(Fetch(agent, MakeRequest("/late")), "late");
   EXPECT_EQ(Fetch(agent, MakeRequest("/late")), "late");
   // The same stall as at first, but now after "/late" has left a connection that can be used
   // again.
   EXPECT_THROW(Fetch(agent, MakeRequest("/half")), TimeoutException);
   // Has to come before join, or the ticker would run on and join would not return.
   isOver = true;
   ticker.join();
}

TEST(UserAgent, KeepsItsHostAndCookiesToItself) {
   ScriptedServer server([](Connection& connection, int) {
      const std::string head = connection.ReadHead();
      // Sends the received head back as the body. There is no Content-Length, so the body lasts
      // until the connection closes.
      connection.Send("HTTP/1.1 200 OK\r\nConnection: close\r\nSet-Cookie: a=b\r\n\r\n" + head);
   });
   const Ref<UserAgent> agent = MakeAgent(MakeSpec(server));
   const Ref<ClientRequest> request = MakeRequest();
   EXPECT_EQ(Fetch(agent, request).find("Cookie"), std::string::npos);
   // Makes the request ready to be sent again.
   request->Reset();
   // The store took a=b from the first answer, so the second request carries it.
   EXPECT_NE(Fetch(agent, request).find("\r\nCookie: a=b;"), std::string::npos);
   request->Reset();
   // Another agent with an empty store sends the same request: the cookie of the first agent must
   // not have stayed in it.
   EXPECT_EQ(Fetch(MakeAgent(MakeSpec(server)), request).find("Cookie"), std::string::npos);
   // Sent again without Reset, it gives no bytes.
   EXPECT_THROW(Fetch(agent, request), InvalidArgumentException);
}

TEST(UserAgent, ServesRequestsInTheirOrderOverFewConnections) {
   constexpr int kRequests = 100;
   // With a single connection, one script appends to this, and the test reads it after the last
   // answer has been counted.
   std::vector<std::string> seen;
   ScriptedServer server([&seen](Connection& connection, int) {
      for (std::string head; !(head = connection.ReadHead()).empty();) {
         // Cuts "GET /7 HTTP/1.1" down to "GET /7", the form kept in `sent`.
         seen.push_back(head.substr(0, head.find(" HTTP")));
         connection.Answer();
      }
   });
   std::vector<std::string> sent;
   std::latch answered(kRequests);
   // The limit of 1 makes the requests queue for the same connection, so their order can be
   // compared.
   const Ref<UserAgent> agent = MakeAgent(MakeSpec(server), 1);
   std::vector<Ref<PendingRequestItem>> items(kRequests);
   for (int i = 0; i < kRequests; ++i) {
      sent.push_back("GET /" + std::to_string(i));
      agent->AsyncSendRequest(
            MakeRequest("/" + std::to_string(i)).Get(),
            [&answered](Exception* error, ClientResponse* response, PendingRequestItem*) {
               EXPECT_EQ(error, nullptr);
               // Reading the body also closes the response, which frees the connection for the
               // next request in the queue.
               EXPECT_EQ(ReadBody(response), "ok");
               answered.count_down();
            },
            items[i]);
   }
   answered.wait();
   EXPECT_EQ(seen, sent);
   EXPECT_EQ(server.GetAccepted(), 1);
}

TEST(UserAgent, ARequestThatHasWaitedKeepsItsOperation) {
   ScriptedServer server(Echo);
   const Ref<UserAgent> agent = MakeAgent(MakeSpec(server), 1);
   Ref<ClientResponse> first;
   // Holds the only connection until its body is read, so the second request has to wait.
   agent->SendRequest(MakeRequest().Get(), first);
   const Ref<ClientRequest> request = MakeRequest();
   Ref<PendingRequestItem> item;
   std::promise<std::string> opId;
   // The context at the time of sending is the one that the callback has to find.
   Service::SetLogContext("opId", "second");
   agent->AsyncSendRequest(
         request.Get(),
         [&](Exception*, ClientResponse*, PendingRequestItem*) {
            opId.set_value(Service::GetLogContext("opId"));
         },
         item);
   // Changed while the second request waits. A callback that took the context of whoever frees the
   // connection would see "first".
   Service::SetLogContext("opId", "first");
   ReadBody(first.Get());
   // Clears the context of this thread for the tests that follow.
   Service::SetLogContext("opId", "");
   EXPECT_EQ(opId.get_future().get(), "second");
}

TEST(UserAgent, CallsBackOnceWhateverEndsTheRequest) {
   constexpr int kRequests = 300;
   ScriptedServer server(Echo);
   const Ref<UserAgent> agent = MakeAgent(MakeSpec(server), 5);
   std::atomic<int> calls{0};
   int canceled = 0;
   // Atomic, unlike `canceled`, because callbacks on other threads raise it, while only this
   // thread counts cancellations.
   std::atomic<int> failed{0};
   std::vector<Ref<PendingRequestItem>> items(kRequests);
   for (int i = 0; i < kRequests; ++i) {
      agent->AsyncSendRequest(
            MakeRequest().Get(),
            [&](Exception* error, ClientResponse* response, PendingRequestItem*) {
               // Compares two truth values, so exactly one of error and response has to be null.
               EXPECT_NE(error == nullptr, response == nullptr);
               failed += error ? 1 : 0;
               if (response) {
                  ReadBody(response);
               }
               ++calls;
            },
            items[i]);
      // Some while they wait for a connection, some while they are answered.
      PendingRequestItem* const victim = items[i - i % 7].Get();
      // For i from 7 to 13 the victim is item 7. Cancel returns true just when it ends the
      // request, so the seven tries add at most 1.
      canceled += victim->Cancel(nullptr) ? 1 : 0;
      // By now the request has ended, by the call above or by its answer, and can't be canceled
      // again.
      EXPECT_FALSE(victim->Cancel(nullptr));
   }
   ASSERT_TRUE(WaitUntil([&] { return calls >= kRequests; }));
   // The wait above stops at 300 or more. This catches a callback that ran twice.
   EXPECT_EQ(calls, kRequests);
   // Each successful cancellation shows up as one failure, and no request failed for another
   // reason.
   EXPECT_EQ(failed, canceled);
   // None has taken a place with it.
   for (int i = 0; i < 10; ++i) {
      // More requests than the 5 places: places kept by canceled requests would hold these up.
      EXPECT_TRUE(BeginsWith(Fetch(agent, MakeRequest()), "GET "));
   }
}

TEST(UserAgent, ThrowsTheSameFailureAtEveryWait) {
   ScriptedServer server([](Connection& connection, int) {
      connection.ReadHead();
      connection.ReadHead();  // stalls
   });
   const Ref<UserAgent> agent = MakeAgent(MakeSpec(server));
   Ref<PendingRequestItem> item;
   std::atomic<int> calls{0};
   agent->AsyncSendRequest(
         MakeRequest().Get(),
         [&](Exception* error, ClientResponse*, PendingRequestItem*) {
            EXPECT_NE(dynamic_cast<TimeoutException*>(error), nullptr);
            ++calls;
         },
         item);
   Ref<ClientResponse> response;
   // A refused time-out leaves the request under way, so the next wait can still end it.
   EXPECT_THROW(agent->TimedWaitForResponse(item.Get(), -2, response), InvalidArgumentException);
   EXPECT_THROW(agent->TimedWaitForResponse(item.Get(), 0, response), TimeoutException);
   // Has no limit of its own. It throws because the request has already failed.
   EXPECT_THROW(agent->WaitForResponse(item.Get(), response), TimeoutException);
   // The callback runs on another thread and may come after the waits have thrown.
   EXPECT_TRUE(WaitUntil([&] { return calls == 1; }));
}

TEST(UserAgent, LetsManyThreadsWait) {
   constexpr int kTasks = 50;
   ScriptedServer server(Echo);
   const Ref<UserAgent> agent = MakeAgent(MakeSpec(server), 3);
   // Counts the 50 posted tasks and the fetch that this thread makes itself.
   std::latch done(kTasks + 1);
   const auto fetch = [&] {
      EXPECT_TRUE(BeginsWith(Fetch(agent, MakeRequest()), "GET "));
      done.count_down();
   };
   for (int i = 0; i < kTasks; ++i) {
      // The tasks block threads of the pool while they wait, and with only 3 connections most of
      // them queue. Answers have to get through all the same.
      System::GetThreadPool()->PostLongTask(fetch);
   }
   fetch();
   done.wait();
}

TEST(UserAgent, SendsARequestOnceMoreWhenItsFirstWriteFails) {
   ScriptedServer server(Echo);
   // With 1, the first socket is closed and the second try succeeds. With 2, both tries fail and
   // the failure reaches the caller.
   for (const int closed : {1, 2}) {
      const Ref<SocketSpec> spec(new SocketSpec(server, closed));
      const Ref<UserAgent> agent = MakeAgent(spec);
      if (closed == 1) {
         EXPECT_NE(Fetch(agent, MakeRequest()).find("\r\nHost: localhost\r\n"), std::string::npos);
      } else {
         EXPECT_THROW(Fetch(agent, MakeRequest()), Exception);
      }
      // Two in both cases: there is no third try.
      EXPECT_EQ(spec->connects, 2);
   }
}

TEST(UserAgent, ReachesAServerThroughAProxy) {
   std::string connect;
   ScriptedServer proxy([&](Connection& connection, int number) {
      connect = connection.ReadHead();
      if (number == 1) {
         // After this head the connection is a tunnel, and Echo plays the server at its far end.
         connection.Send("HTTP/1.1 200 Go on\r\n\r\n");
         Echo(connection, number);
      } else {
         // The second connection is refused. The script then reads on, so that it does not close
         // first.
         connection.Send("HTTP/1.1 407 Who?\r\nContent-Length: 0\r\n\r\n");
         connection.ReadHead();
      }
   });
   Ref<ConnectionSpec> spec;
   CreateHttpsTunneledConnectionSpec(MakeSpec(proxy).Get(), "", "there:443", "Basic abc", spec);
   // Each Fetch gets a new agent and so a new pool, which makes the second one connect again and
   // meet the refusal.
   const std::string request = Fetch(MakeAgent(spec), MakeRequest("/a"));
   EXPECT_TRUE(BeginsWith(request, "GET /a HTTP/1.1\r\n"));
   EXPECT_NE(request.find("\r\nHost: there:443\r\n"), std::string::npos);
   // The credentials are for the proxy and must not travel through the tunnel to the server.
   EXPECT_EQ(request.find("Proxy-Authorization"), std::string::npos);
   EXPECT_TRUE(BeginsWith(connect, "CONNECT there:443 HTTP/1.1\r\n"));
   EXPECT_NE(connect.find("\r\nHost: localhost\r\n"), std::string::npos);
   EXPECT_NE(connect.find("\r\nProxy-Authorization: Basic abc\r\n"), std::string::npos);
   try {
      Fetch(MakeAgent(spec), MakeRequest());
      ADD_FAILURE();
   } catch (const HttpException& exception) {
      // A refusal by the proxy is thrown with its status, not returned as the answer to the
      // request.
      EXPECT_EQ(exception.GetCode(), 407);
   }
}

}  // namespace
}  // namespace Tarvex::Http
