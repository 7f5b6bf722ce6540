/*
 * Stress test that counts asynchronous operations instead of checking data. Four threads open
 * clients, start echoes on both ends and close each client after a random pause, while another
 * thread drives the timeouts. Two counters tie it together: one goes up for each operation begun,
 * the other for each completion, and at the end they must be equal. The callbacks hold references
 * to these counters, which live in the function's frame, so the waits at the end come before it
 * returns.
 */
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <functional>
#include <random>
#include <thread>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/stream/timeout_ticker.h"
#include "tarvex/testing/descriptors.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/wait_until.h"

// Connections to an echo server that are closed, run out of time, or are dropped at any moment:
// each completion comes exactly once, and nothing is left. TARVEX_CHAOS sets how many connections
// there are. Closes the server.
template <typename Client>
void RunConnectionChaos(
      Tarvex::System::ServerSocket* server, const std::function<void(Tarvex::Ref<Client>&)>& create,
      const std::function<void(Client*, const std::function<void(Client*, Tarvex::Exception*)>&)>&
            connect) {
   using namespace Tarvex;
   using namespace Tarvex::System;
   const char* const wanted = std::getenv("TARVEX_CHAOS");
   // Each thread makes count / kThreads connections and the remainder is dropped: 2000 gives 500
   // each, 10 gives 2 each.
   const int count = wanted ? std::atoi(wanted) : 2000;
   constexpr int kThreads = 4;
   // Taken while the server's socket is open, so the count after its close may be lower, hence the
   // <= below.
   const size_t descriptors = CountDescriptors();

   std::atomic<int> started{0};
   std::atomic<int> ended{0};
   struct Echo : ObjectImpl {
      Echo(Stream* stream, std::atomic<int>& started, std::atomic<int>& ended)
            : stream(stream), started(started), ended(ended) {}
      void Read() {
         ++started;
         stream->AsyncRead(buffer, sizeof buffer,
                           [self = Ref<Echo>(this)](Stream*, Exception* error, int32_t length) {
                              if (!error && length > 0) {
                                 self->Write(length);
                              }
                              // Counted after the next operation has begun, so the counters can't
                              // meet in the middle of a chain.
                              ++self->ended;
                           });
      }
      void Write(int32_t length) {
         ++started;
         stream->AsyncWrite(buffer, length, [self = Ref<Echo>(this)](Stream*, Exception* error) {
            if (!error) {
               self->Read();
            }
            ++self->ended;
         });
      }
      const Ref<Stream> stream;
      std::atomic<int>& started;
      std::atomic<int>& ended;
      char buffer[256];
   };
   std::function<void()> acceptNext = [&] {
      server->AsyncAccept([&](ServerSocket*, Exception* error, Stream* stream) {
         if (!error) {
            Ref<Echo>(new Echo(stream, started, ended))->Read();
            acceptNext();
         }
         ++ended;
      });
      ++started;
   };
   acceptNext();

   std::atomic<bool> done{false};
   std::thread ticker([&] {
      while (!done) {
         GetTimeoutTicker().Tick();
         std::this_thread::sleep_for(std::chrono::microseconds(200));
      }
   });
   std::vector<std::thread> threads;
   for (int t = 0; t < kThreads; ++t) {
      threads.emplace_back([&, t] {
         JoinPool();
         // Seeds 1 to 4 make each thread draw the same numbers in every run; only the timing
         // differs.
         std::minstd_rand random(t + 1);
         for (int i = 0; i < count / kThreads; ++i) {
            Ref<Client> client;
            create(client);
            if (random() % 2) {
               // About half of the clients get a timeout: 0, 5,000,000 or 10,000,000.
               client->SetReadTimeout(random() % 3 * 5'000'000, Service::Logger::kTrivia, "");
            }
            ++started;
            connect(client.Get(), [&](Client* socket, Exception* error) {
               if (!error) {
                  // Static, because the write may still need it after this callback has returned.
                  static const char kText[100] = {};
                  Ref<Echo>(new Echo(socket, started, ended))->Read();
                  ++started;
                  socket->AsyncWrite(kText, sizeof kText, [&](Stream*, Exception*) { ++ended; });
               }
               ++ended;
            });
            // 0 to 299 microseconds, so the close can fall before, during or after the connect and
            // the echoes.
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 300));
            client->Close();
         }
         GetThreadPool()->DelistThread();
      });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
   done = true;
   ticker.join();
   // One accept is still pending and counted as started; the counters can't match until it
   // completes too.
   server->Close();
   EXPECT_TRUE(WaitUntil([&] { return started == ended; })) << started << " " << ended;
   EXPECT_TRUE(WaitUntil([&] { return CountDescriptors() <= descriptors; }))
         << descriptors << " " << CountDescriptors();
   EXPECT_EQ(started, ended);
}
