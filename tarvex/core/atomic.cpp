#include "tarvex/core/atomic.h"

#include <mutex>

namespace Tarvex {

namespace {

constexpr size_t kStripes = 41;

// Each stripe has a cache line of its own.
struct alignas(64) Stripe {
   std::mutex mutex;
};

// Constant-initialised, so that it serves atomics that are used while the library is being loaded.
constinit Stripe stripes[kStripes];

}  // namespace

void* AtomicGuard::Lock(const void* address) {
   const uint64_t hash = (reinterpret_cast<uint64_t>(address) >> 3) * 48271;
   Stripe& stripe = stripes[((hash >> 16) ^ (hash & 0xFFFF)) % kStripes];
   stripe.mutex.lock();
   return &stripe;
}

void AtomicGuard::Unlock(void* stripe) {
   static_cast<Stripe*>(stripe)->mutex.unlock();
}

}  // namespace Tarvex
