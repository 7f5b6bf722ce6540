/*
 * Runs blocking calls on threads that are started on demand and kept for a while. Post queues a
 * call and wakes an idle thread or starts another; each thread loops in Run until Take has waited
 * kIdleTime in vain. The queue and both counters change under _mutex.
 */
#include "tarvex/stream/blocking_threads.h"

#include "tarvex/platform/thread.h"

namespace Tarvex::System {

namespace {

constexpr std::chrono::seconds kIdleTime{10};
constexpr size_t kStackSize = 1 << 20;  // the modules of the name service are not ours

}  // namespace

bool BlockingThreads::Post(std::function<void()> call) {
   const Platform::MutexLock lock(_mutex);
   _waiting.push_back(std::move(call));
   // The new call is counted too: with 2 idle threads, a third waiting call needs another thread.
   // A woken thread stays in _idle until it takes its call, so the two counts match.
   if (_waiting.size() <= _idle) {
      _posted.NotifyOne();
      return true;
   }
   if (_threads < kMostThreads && Platform::StartThread([this] { Run(); }, kStackSize)) {
      ++_threads;
   }
   if (_threads == 0) {
      _waiting.pop_back();
      return false;
   }
   return true;
}

void BlockingThreads::Run() {
   while (const std::function<void()> call = Take()) {
      call();
   }
}

std::function<void()> BlockingThreads::Take() {
   const Platform::Deadline end(kIdleTime);
   const Platform::MutexLock lock(_mutex);
   ++_idle;
   while (_waiting.empty() && _posted.WaitUntil(_mutex, end)) {
   }
   --_idle;
   if (_waiting.empty()) {
      --_threads;
      return nullptr;
   }
   std::function<void()> call = std::move(_waiting.front());
   _waiting.pop_front();
   return call;
}

}  // namespace Tarvex::System
