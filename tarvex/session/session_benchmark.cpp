#include <benchmark/benchmark.h>

#include <atomic>
#include <memory>
#include <random>
#include <shared_mutex>
#include <unordered_map>
#include <vector>

#include "tarvex/core/string_util.h"
#include "tarvex/session/session_impl.h"
#include "tarvex/session/session_mixin.h"
#include "tarvex/system/clock.h"

using namespace Tarvex;

namespace {

constexpr int kSessions = 100'000;
constexpr int64_t kIdleTimeout = 3'600'000'000;

// Requests come in no order.
const std::vector<std::string>& GetRequests() {
   static const auto& ids = *[] {
      auto* made = new std::vector<std::string>;
      for (int i = 0; i < kSessions; ++i) {
         made->push_back(StringUtil::GenerateUuid());
      }
      return made;
   }();
   return ids;
}

template <typename Serve>
void ServeRequests(benchmark::State& state, Serve serve) {
   std::vector<std::string> requests = GetRequests();
   std::shuffle(requests.begin(), requests.end(), std::mt19937(7));
   size_t next = 0;
   for (auto _ : state) {
      serve(requests[next]);
      next = (next + 1) % requests.size();
   }
   state.SetItemsProcessed(state.iterations());
}

class PooledSession : public System::LockableObjectImpl, public SessionMixin {
public:
   using SessionMixin::SessionMixin;
};

// Finds the session of a request and notes that it is in use.
void Ours(benchmark::State& state) {
   static SessionPool& pool = *[] {
      auto* made = new Ref<SessionPool>;
      CreateSessionPool(*made);
      for (const std::string& id : GetRequests()) {
         (*made)->RegisterSession(MakeRef<PooledSession>(made->Get(), id, kIdleTimeout).Get());
      }
      return made->Get();
   }();
   ServeRequests(state, [](const std::string& id) {
      Ref<Session> session;
      if (pool.LookupSession(id, session)) {
         session->UpdateLastActive();
      }
   });
}

void Baseline(benchmark::State& state) {
   struct Entry {
      std::atomic<int64_t> lastActive{0};
   };
   static std::shared_mutex mutex;
   static std::unordered_map<std::string, std::shared_ptr<Entry>> sessions;
   for (const std::string& id : GetRequests()) {
      sessions.try_emplace(id, std::make_shared<Entry>());
   }
   ServeRequests(state, [](const std::string& id) {
      std::shared_ptr<Entry> session;
      {
         const std::shared_lock lock(mutex);
         if (const auto found = sessions.find(id); found != sessions.end()) {
            session = found->second;
         }
      }
      if (session) {
         session->lastActive = System::GetMonotonicTime();
      }
   });
}

BENCHMARK(Ours)->Name("session/ours");
BENCHMARK(Baseline)->Name("session/baseline");

}  // namespace
