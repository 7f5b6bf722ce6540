/*
 * Loads an HTTP server over 64 kept connections, each with one request under way at a time. Two
 * threads share them, one taking the even indexes and the other the odd ones, and each waits on
 * its own epoll for answers. An answer is recognised by its size alone, which is measured with one
 * request beforehand, so /small must answer with the same number of bytes each time and end in
 * "answer".
 */
#pragma once

#include <benchmark/benchmark.h>
#include <sys/epoll.h>

#include <atomic>
#include <memory>
#include <thread>

#include "tarvex/testing/http_server.h"

// Clients that ask a server as fast as it answers.
namespace HttpTesting {

inline constexpr int kConnections = 64;
inline constexpr int kRounds = 200;  // of each connection, in one iteration

inline constexpr std::string_view kRequest =
      "GET /small HTTP/1.1\r\nHost: 127.0.0.1\r\nUser-Agent: benchmark\r\nAccept: */*\r\n\r\n";

// Half of the connections, each of which asks again once it has its answer.
inline void Ask(const std::vector<std::unique_ptr<Client>>& clients, size_t first,
                size_t answerSize) {
   const int poll = epoll_create1(0);
   // Sized for all clients so that an index fits directly; the other thread's entries stay unused.
   std::vector<size_t> received(clients.size());
   std::vector<int> left(clients.size(), kRounds);
   int open = 0;
   for (size_t i = first; i < clients.size(); i += 2, ++open) {
      // The event carries the client's index. Without EPOLLET, unread bytes are reported again, so
      // one read per event is enough.
      epoll_event event{EPOLLIN, {.u64 = i}};
      epoll_ctl(poll, EPOLL_CTL_ADD, clients[i]->GetSocket(), &event);
      clients[i]->Send(kRequest);
   }
   char buffer[4096];
   while (open > 0) {
      epoll_event events[kConnections];
      const int count = epoll_wait(poll, events, kConnections, -1);
      for (int i = 0; i < count; ++i) {
         const size_t index = events[i].data.u64;
         // An answer can take several reads: one of 5000 bytes may come as 4096 and then 904.
         received[index] += read(clients[index]->GetSocket(), buffer, sizeof buffer);
         if (received[index] < answerSize) {
            continue;
         }
         received[index] = 0;
         if (--left[index] > 0) {
            clients[index]->Send(kRequest);
         } else {
            --open;
         }
      }
   }
   // Drops the registrations, so the next call can add the same sockets to a new epoll.
   close(poll);
}

inline std::vector<std::unique_ptr<Client>> Connect(int port) {
   std::vector<std::unique_ptr<Client>> clients;
   for (int i = 0; i < kConnections; ++i) {
      clients.push_back(std::make_unique<Client>(port));
   }
   return clients;
}

inline void RunRequests(benchmark::State& state, int port) {
   const std::vector<std::unique_ptr<Client>> clients = Connect(port);
   clients[0]->Send(kRequest);
   const size_t answerSize = clients[0]->ReadUntil("answer").size();
   for (auto _ : state) {
      std::thread other([&] { Ask(clients, 1, answerSize); });
      Ask(clients, 0, answerSize);
      other.join();
   }
   // 64 connections with 200 rounds make 12,800 requests an iteration.
   state.SetItemsProcessed(state.iterations() * kConnections * kRounds);
}

// How long one more client waits for its answers while the others ask.
inline void RunOneAmongMany(benchmark::State& state, int port) {
   const std::vector<std::unique_ptr<Client>> clients = Connect(port);
   Client one(port);
   one.Send(kRequest);
   const size_t answerSize = one.ReadUntil("answer").size();
   std::atomic<bool> isOver{false};
   std::vector<std::thread> others;
   for (const size_t first : {0, 1}) {
      others.emplace_back([&, first] {
         // Looked at only between calls, so a thread finishes its rounds before it stops and
         // leaves no answer half read.
         while (!isOver) {
            Ask(clients, first, answerSize);
         }
      });
   }
   for (auto _ : state) {
      one.Send(kRequest);
      one.ReadUntil("answer");
   }
   isOver = true;
   for (std::thread& other : others) {
      other.join();
   }
   state.SetItemsProcessed(state.iterations());
}

}  // namespace HttpTesting
