#include <cstdint>
#include <map>
#include <utility>

#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"
#include "tarvex/counter/published_accumulator_map.h"
#include "tarvex/counter/thread_stats_builder.h"
#include "tarvex/system/thread.h"

namespace Tarvex::PerfCounter {

namespace {

// What one thread has recorded and not yet merged. The thread's values own it.
class TlsMapObj : public ObjectImpl {
public:
   // Makes it on first use.
   static TlsMapObj& OfThisThread();

   void Enter() { ++_nesting; }
   void Leave() {
      if (--_nesting == 0 && _recorded) [[unlikely]] {
         MergeBuilders();
      }
   }
   LwStatsBuilderImpl& GetBuilder(PublishedAccumulatorMap* map) {
      _recorded = true;
      if (map == GetPublishedAccumulatorMap()) [[likely]] {
         return _ofProcess;
      }
      return _builders[map];
   }

protected:
   ~TlsMapObj() override;

private:
   void MergeBuilders();

   ThreadStatsBuilder _ofProcess;  // for the map that never goes away
   std::map<Ref<PublishedAccumulatorMap>, LwStatsBuilderImpl> _builders;
   bool _recorded = false;
   int32_t _nesting = 0;
};

// Spares every scope the search in the thread's values.
thread_local constinit TlsMapObj* ofThisThread __attribute__((tls_model("initial-exec"))) = nullptr;

TlsMapObj& TlsMapObj::OfThisThread() {
   if (!ofThisThread) [[unlikely]] {
      static const int32_t key = System::ReserveTlsKey();
      const auto object = MakeRef<TlsMapObj>();
      System::GetThisThread()->SetTlsValue(key, object.Get());
      ofThisThread = object.Get();
   }
   return *ofThisThread;
}

TlsMapObj::~TlsMapObj() {
   ofThisThread = nullptr;
}

void TlsMapObj::MergeBuilders() {
   const auto merge = [](auto&& merging) {
      try {
         merging();
      } catch (const std::exception& error) {
         // Statistics are no reason to end the process, which an exception would do here.
         Service::LogDefault(Service::Logger::kError, "While merging TLS counters: %1", &error);
      }
   };
   _recorded = false;
   merge([&] { _ofProcess.MergeInto(GetPublishedAccumulatorMap()); });
   // Merging may run code that records again.
   for (const auto& entry : std::exchange(_builders, {})) {
      merge([&] { entry.first->Merge(entry.second); });
   }
}

}  // namespace

PublishedAccumulatorMap::TlsScope::TlsScope() {
   // A thread that has released its values records nothing any more.
   if (ofThisThread || System::ThreadIsAttached()) [[likely]] {
      TlsMapObj::OfThisThread().Enter();
   }
}

PublishedAccumulatorMap::TlsScope::~TlsScope() {
   if (ofThisThread) [[likely]] {
      ofThisThread->Leave();
   }
}

LwStatsBuilderImpl& PublishedAccumulatorMap::GetTlsMapBuilder() {
   return TlsMapObj::OfThisThread().GetBuilder(this);
}

}  // namespace Tarvex::PerfCounter
