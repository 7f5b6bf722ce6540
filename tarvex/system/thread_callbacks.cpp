/*
 * Keeps the pairs of callbacks that run as threads join and leave the pool. The list has no lock,
 * so it must not grow once threads may be walking it.
 */
#include <utility>
#include <vector>

#include "tarvex/system/thread.h"

namespace Tarvex::System {

namespace {

// Lives until the process ends: pool threads still run then.
auto& Callbacks() {
   static auto* const callbacks =
         new std::vector<std::pair<std::function<void()>, std::function<void()>>>;
   return *callbacks;
}

}  // namespace

void AddThreadEnlistCallbacks(const std::function<void()>& enlist,
                              const std::function<void()>& delist) {
   Callbacks().emplace_back(enlist, delist);
}

void RunThreadEnlistCallbacks() {
   for (const auto& [enlist, delist] : Callbacks()) {
      if (enlist) {
         enlist();
      }
   }
}

void RunThreadDelistCallbacks() {
   // Backwards, so that what was set up last is undone first: pairs A and B enlist as A, B and
   // delist as B, A.
   for (auto pair = Callbacks().rbegin(); pair != Callbacks().rend(); ++pair) {
      if (pair->second) {
         pair->second();
      }
   }
}

}  // namespace Tarvex::System
