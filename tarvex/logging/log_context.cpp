/*
 * Keeps the key and value pairs of the current thread's log context. Setting an empty value
 * removes the key, and the callbacks hear of a change only after it has been stored.
 */
#include "tarvex/logging/log_thread_state.h"

namespace Tarvex::Service {

std::string SetLogContext(const std::string& key, const std::string& value) {
   std::string previous;
   auto& items = LogThreadState::Get().context;
   if (!value.empty()) {
      // A new key starts out empty, so the exchange returns an empty string for it.
      previous = std::exchange(items[key], value);
   } else if (const auto found = items.find(key); found != items.end()) {
      previous = std::move(found->second);
      items.erase(found);
   }
   LogThreadState::Settle();
   // Storing the same value again, or removing a key that is absent, calls nobody.
   if (previous != value) {
      for (const auto& callback : GetLogLineSettings().contextCallbacks) {
         callback(key, value);
      }
   }
   return previous;
}

std::string GetLogContext(const std::string& key) {
   if (const LogThreadState* const state = LogThreadState::Find()) {
      if (const auto found = state->context.find(key); found != state->context.end()) {
         return found->second;
      }
   }
   return {};
}

void GetLogContextItems(std::map<std::string, std::string>& items) {
   const LogThreadState* const state = LogThreadState::Find();
   items = state ? state->context : std::map<std::string, std::string>();
}

}  // namespace Tarvex::Service
