#pragma once

#include <array>
#include <string>
#include <vector>

#include "tarvex/core/lockable.h"
#include "tarvex/counter/meter.h"
#include "tarvex/counter/publication.h"
#include "tarvex/counter/registry.h"

namespace Tarvex::PerfCounter {

// Something that takes samples and can be published.
class TARVEX_API Accumulator : public virtual Object {
public:
   virtual std::string GetName() const = 0;
   virtual void Sample(int64_t sample) = 0;
   // InvalidStateException when it is published.
   virtual void Publish() = 0;
   // InvalidStateException when it is not.
   virtual void Unpublish() = 0;
   virtual bool IsPublished() const = 0;
};

// A meter that any thread may sample, published as up to five counters below its name. Unpublish it
// before you drop it: the registry keeps what is published. The getters of Meter read without the
// lock.
class TARVEX_API MeterAccumulator : public virtual Accumulator,
                                    public virtual GroupPublisher,
                                    public Meter,
                                    public ObjectImpl {
public:
   MeterAccumulator(Registry* registry, const std::string& name);
   // The bounds are declared to whoever queries the counters; an empty one is none.
   MeterAccumulator(Registry* registry, const std::string& name, Value initial, Value lower,
                    Value upper);

   std::string GetName() const override { return _name; }
   void Sample(int64_t sample) override;
   void Publish() override;
   void Unpublish() override { _publication.Unpublish(); }
   bool IsPublished() const override { return _publication.IsPublished(); }
   // All are visible at first. InvalidStateException when the meter is published.
   void SetCounterVisible(Counter counter, bool visible);

   void CollectValues(const std::vector<Ref<Metadata>>& counters,
                      std::vector<Value>& values) override;
   std::string ToString() const override;

private:
   struct Description {
      bool visible = true;
      Ref<Metadata> metadata;
   };

   const Ref<Registry> _registry;
   const std::string _name;
   std::array<Description, 5> _descriptions;
   const Ref<System::LockableObject> _lock;  // guards the values
   Publication _publication;
};

}  // namespace Tarvex::PerfCounter
