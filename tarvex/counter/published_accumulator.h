#pragma once

#include <vector>

#include "tarvex/core/lockable.h"
#include "tarvex/counter/lw_accumulator.h"
#include "tarvex/counter/publication.h"
#include "tarvex/counter/registry.h"

namespace Tarvex::PerfCounter {

// Puts a lock around an accumulator, so that any thread may use it, and publishes its values.
class TARVEX_API PublishedAccumulator : public LwAccumulator, public virtual GroupPublisher {
public:
   explicit PublishedAccumulator(LwAccumulator* accumulator);

   // Whether it adds samples up, without a lock, and does nothing else.
   bool IsCounter() const { return _counter != nullptr; }
   void Sample(int64_t sample) override {
      if (_counter) [[likely]] {
         _counter->SampleShared(sample);
      } else {
         SampleLocked(sample);
      }
   }
   void GetValues(DescribedValues& values) override;
   // NotSupportedException for a history meter.
   void Merge(LwAccumulator* other) override;

   // Registers the values that the accumulator has now; those that it gains later are not
   // published. InvalidStateException when it is published.
   void Publish(Registry* registry);
   // InvalidStateException when it is not published. Until then the registry keeps the object.
   void Unpublish() { _publication.Unpublish(); }
   // Unpublish that answers false instead.
   bool Withdraw() { return _publication.Withdraw(); }
   bool IsPublished() const { return _publication.IsPublished(); }

   void CollectValues(const std::vector<Ref<Metadata>>& counters,
                      std::vector<Value>& values) override;

private:
   void SampleLocked(int64_t sample);

   const Ref<LwAccumulator> _accumulator TARVEX_PT_GUARDED_BY(_lock);
   LwCounter* const _counter;  // the accumulator when it needs no lock, or null
   Ref<System::LockableObject> _lock;
   Publication _publication;
};

}  // namespace Tarvex::PerfCounter
