#include <benchmark/benchmark.h>

#include <shared_mutex>

#include "tarvex/lib/string/ascii.h"
#include "tarvex/testing/authorize_host.h"

using namespace AuthorizeHost;

namespace {

constexpr int kEntities = 4096;
constexpr int kPrivileges = 300;
constexpr int kLists = 10'000;
constexpr int kPermissions = 5;  // in each list

std::string EntityId(int number) {
   return "vm-" + std::to_string(number);
}

std::string PrivilegeId(int number) {
   return "Machine.Change" + std::to_string(number);
}

// A host whose user may do everything everywhere, with every answer in the cache.
struct Checked : public Host {
   Checked() {
      Service::GetDefaultLoggerSafe()->SetLevel(Service::Logger::kError);
      for (int i = 0; i < kPrivileges; ++i) {
         model->privileges.push_back({PrivilegeId(i), "Machine"});
         privileges.push_back(PrivilegeId(i));
      }
      for (int i = 0; i < kEntities; ++i) {
         model->tree[EntityId(i)] = {"root", ""};
         entities.push_back(model->Get(EntityId(i)));
      }
      Store(1, "root", "alice", -1);
      Start();
      for (int i = 0; i < 8; ++i) {
         sessions.push_back(Connect("alice"));
      }
      for (const Ref<AuthEntity>& entity : entities) {
         manager->HasEntityPrivilege(sessions[0].Get(), entity.Get(), privileges[0]);
      }
   }

   std::vector<std::string> privileges;
   std::vector<Ref<AuthEntity>> entities;
   std::vector<Ref<Session>> sessions;
};

void CheckOurs(benchmark::State& state) {
   static auto& host = *new Checked;
   Session* const session = host.sessions[state.thread_index()].Get();
   int i = state.thread_index() * 500;
   for (auto _ : state) {
      ++i;
      benchmark::DoNotOptimize(host.manager->HasEntityPrivilege(
            session, host.entities[i % kEntities].Get(), host.privileges[i % kPrivileges]));
   }
   state.SetItemsProcessed(state.iterations());
}

// What a host would write for itself: two look-ups and a bit under a lock.
struct Tables {
   Tables() {
      for (int i = 0; i < kPrivileges; ++i) {
         privileges.push_back(PrivilegeId(i));
         indexes[PrivilegeId(i)] = i;
      }
      for (int i = 0; i < kEntities; ++i) {
         entities.push_back(EntityId(i));
         rights[EntityId(i)].set();
      }
   }
   std::vector<std::string> privileges;
   std::vector<std::string> entities;
   std::shared_mutex mutex;
   std::unordered_map<std::string, int> indexes;
   std::unordered_map<std::string, std::bitset<1024>> rights;
};

void CheckBaseline(benchmark::State& state) {
   static auto& tables = *new Tables;
   int i = state.thread_index() * 500;
   for (auto _ : state) {
      ++i;
      const std::shared_lock lock(tables.mutex);
      const int index = tables.indexes.find(tables.privileges[i % kPrivileges])->second;
      benchmark::DoNotOptimize(
            tables.rights.find(tables.entities[i % kEntities])->second.test(index));
   }
   state.SetItemsProcessed(state.iterations());
}

std::string Name(int number) {
   return "CORP\\user" + std::to_string(10'000 + number % 1000);
}

struct PlainDirectory : public Directory {
   bool IsUserEqual(const std::string& a, const std::string& b) override {
      return Ascii_EqualIgnoringCase(a, b);
   }
};

void ConnectOurs(benchmark::State& state) {
   static auto& host = *[] {
      Service::GetDefaultLoggerSafe()->SetLevel(Service::Logger::kError);
      auto* const made = new Host(Ref<Directory>(new PlainDirectory));
      made->Store(1, "root", "admin", -1);
      for (int i = 0; i < kLists * kPermissions; ++i) {
         const std::string entity = EntityId(i / kPermissions);
         made->model->tree[entity] = {"root", ""};
         made->Store(2 + i, entity, Name(i), -2);
      }
      made->Start();
      return made;
   }();
   for (auto _ : state) {
      host.Connect("CORP\\user20000")->CloseSession();
   }
   state.SetItemsProcessed(state.iterations());
}

void ConnectBaseline(benchmark::State& state) {
   std::vector<std::string> names;
   for (int i = 0; i < kLists * kPermissions; ++i) {
      names.push_back(Name(i));
   }
   const std::string user = "CORP\\user20000";
   for (auto _ : state) {
      for (const std::string& name : names) {
         benchmark::DoNotOptimize(Ascii_EqualIgnoringCase(name, user));
      }
   }
   state.SetItemsProcessed(state.iterations());
}

}  // namespace

BENCHMARK(CheckOurs)->Name("auth_check/ours");
BENCHMARK(CheckBaseline)->Name("auth_check/baseline");
BENCHMARK(CheckOurs)->Name("auth_check_8/ours")->Threads(8)->UseRealTime();
BENCHMARK(CheckBaseline)->Name("auth_check_8/baseline")->Threads(8)->UseRealTime();
BENCHMARK(ConnectOurs)->Name("auth_connect/ours")->Unit(benchmark::kMicrosecond);
BENCHMARK(ConnectBaseline)->Name("auth_connect/baseline")->Unit(benchmark::kMicrosecond);
