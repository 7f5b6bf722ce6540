#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <string>
#include <utility>
#include <vector>

#include "tarvex/counter/metadata.h"
#include "tarvex/counter/meter.h"

namespace Tarvex::PerfCounter {

using DescribedValues = std::vector<std::pair<Ref<Metadata>, Value>>;

// Folds a stream of samples into a few named values. One thread at a time.
class TARVEX_API LwAccumulator : public ObjectImpl {
public:
   virtual const std::string& GetName() const { return _name; }
   virtual void SetName(const std::string& name) { _name = name; }
   virtual void SwapName(std::string& name) { _name.swap(name); }
   virtual void Sample(int64_t sample) = 0;
   // Appends the values, each named by the accumulator's name, "/" and a word.
   virtual void GetValues(DescribedValues& values) = 0;
   // Folds in an accumulator of the same kind; TypeMismatchException for any other.
   virtual void Merge(LwAccumulator* other) = 0;

protected:
   LwAccumulator() = default;
   ~LwAccumulator() override = default;

private:
   std::string _name;
};

// A running total.
class TARVEX_API LwCounter : public LwAccumulator {
public:
   LwCounter() = default;
   explicit LwCounter(int64_t total) : _total(total) {}

   int64_t GetTotal() const { return _total.load(std::memory_order_relaxed); }

   void Sample(int64_t sample) override {
      _total.store(WrappingAdd(GetTotal(), sample), std::memory_order_relaxed);
   }
   // As Sample, for several threads at a time.
   void SampleShared(int64_t sample) { _total.fetch_add(sample, std::memory_order_relaxed); }
   // The total, which begins anew.
   int64_t TakeTotal() {
      const int64_t total = GetTotal();
      _total.store(0, std::memory_order_relaxed);
      return total;
   }
   void GetValues(DescribedValues& values) override;
   void Merge(LwAccumulator* other) override;

private:
   std::atomic<int64_t> _total{0};
};

class TARVEX_API LwMeterAccumulator : public LwAccumulator {
public:
   LwMeterAccumulator() = default;
   LwMeterAccumulator(int64_t total, int64_t numSamples, int64_t min, int64_t max);

   int64_t GetTotal() const { return _values.total; }
   int64_t GetNumSamples() const { return _values.numSamples; }
   int64_t GetMin() const { return _values.min; }
   int64_t GetMax() const { return _values.max; }
   int64_t GetMean() const { return _values.mean; }

   void Sample(int64_t sample) override { _values.Sample(sample); }
   void GetValues(DescribedValues& values) override;
   // Takes a history meter, too, without its history.
   void Merge(LwAccumulator* other) override;

private:
   MeterValues _values;
};

// A meter that also keeps its latest samples.
class TARVEX_API LwHistoryMeterAccumulator : public LwMeterAccumulator {
public:
   LwHistoryMeterAccumulator() = default;
   LwHistoryMeterAccumulator(int64_t total, int64_t numSamples, int64_t min, int64_t max,
                             uint64_t maxHistory)
         : LwMeterAccumulator(total, numSamples, min, max), _maxHistory(maxHistory) {}

   void Sample(int64_t sample) override;
   void GetValues(DescribedValues& values) override;
   // Two histories have no common order: calling this ends the process.
   void Merge(LwAccumulator* other) override;

private:
   std::deque<int64_t> _history;  // oldest first
   uint64_t _maxHistory = 4;
};

// Makes accumulators of one kind for whoever files values under a new name.
class TARVEX_API FactoryBase {
public:
   virtual void Create(Ref<LwAccumulator>& out) = 0;

protected:
   ~FactoryBase() = default;
};

template <typename Accumulator>
class Factory final : public FactoryBase {
public:
   void Create(Ref<LwAccumulator>& out) override { out = MakeRef<Accumulator>(); }
};

}  // namespace Tarvex::PerfCounter
