#pragma once

#include <atomic>
#include <cstdint>

#include "tarvex/api.h"

namespace Tarvex {

// Chosen by objects in static storage whose zeroed memory is their initial value already, so that
// an access before their constructor would have run is valid.
enum class RelyOnZeroInitialization { kTag };

// A value that any thread may read and change. Values wider than the machine's atomic operations
// are guarded by AtomicGuard instead.
template <typename T>
class Atomic {
public:
   constexpr Atomic() : _value(T()) {}
   constexpr Atomic(T value) : _value(value) {}
   explicit constexpr Atomic(RelyOnZeroInitialization) : _value(T()) {}
   Atomic(const Atomic& other) : _value(other.Read()) {}

   Atomic& operator=(const Atomic& other) {
      Write(other.Read());
      return *this;
   }
   Atomic& operator=(T value) {
      Write(value);
      return *this;
   }

   T Read() const { return _value.load(std::memory_order_acquire); }
   operator T() const { return Read(); }
   bool operator!() const { return !Read(); }
   void Write(T value) { _value.store(value, std::memory_order_release); }

   // Stores a new value and returns the one before it.
   T ReadWrite(T value) { return _value.exchange(value); }
   // Stores `value` when the current one equals `expected`, and tells whether it did.
   bool IfEqualWrite(T expected, T value) {
      return _value.compare_exchange_strong(expected, value);
   }
   // The same, but returns the value that was there before.
   T ReadIfEqualWrite(T expected, T value) {
      _value.compare_exchange_strong(expected, value);
      return expected;
   }

   // Each returns the value before the change.
   T FetchAdd(T amount) { return _value.fetch_add(amount); }
   T FetchSub(T amount) { return _value.fetch_sub(amount); }

private:
   std::atomic<T> _value;
};

// A fixed table of locks that makes access to wider values atomic: each value uses the lock that
// its address selects. A lock is held for a few instructions, and its holder takes no other lock.
class TARVEX_API AtomicGuard {
public:
   // Enters the lock of the value at `address` and returns it for Unlock.
   static void* Lock(const void* address);
   static void Unlock(void* stripe);
};

}  // namespace Tarvex
