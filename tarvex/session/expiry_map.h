#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <set>
#include <string>
#include <utility>

namespace Tarvex {

// Values by id, each with the time when it is due. Times are monotonic microseconds. An empty value
// stands for none. What it returns has left the map, so that the caller can release it without the
// lock that guards the map.
template <typename Value>
class ExpiryMap {
public:
   static constexpr int64_t kNever = -1;

   struct Entry {
      Value value{};
      int64_t due = kNever;
   };

   using Entries = boost::unordered_flat_map<std::string, Entry, std::hash<std::string>>;

   const Entries& GetEntries() const { return _entries; }

   // Valid until the map changes; null when there is none.
   const Entry* Find(const std::string& id) const {
      const auto entry = _entries.find(id);
      return entry == _entries.end() ? nullptr : &entry->second;
   }

   // Returns what the id had before.
   Entry Put(const std::string& id, Value value, int64_t due) {
      Entry old = Take(id);
      _entries.emplace(id, Entry{std::move(value), due});
      if (due != kNever) {
         _order.emplace(due, id);
      }
      return old;
   }

   Entry Take(const std::string& id) {
      const auto found = _entries.find(id);
      if (found == _entries.end()) {
         return {};
      }
      Entry entry = std::move(found->second);
      _order.erase({entry.due, id});
      _entries.erase(found);
      return entry;
   }

   // The id of the first that was due before `now`, valid until it is taken; null when there is
   // none.
   const std::string* FindDue(int64_t now) const {
      return _order.empty() || _order.begin()->first >= now ? nullptr : &_order.begin()->second;
   }

   int64_t GetNextDue() const { return _order.empty() ? kNever : _order.begin()->first; }

private:
   Entries _entries;
   std::set<std::pair<int64_t, std::string>> _order;  // those that are due one day
};

}  // namespace Tarvex
