#pragma once

#include <cstdint>
#include <map>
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

   const std::map<std::string, Entry>& GetEntries() const { return _entries; }

   // Null when there is none.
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
      auto node = _entries.extract(id);
      if (!node) {
         return {};
      }
      _order.erase({node.mapped().due, node.key()});
      return std::move(node.mapped());
   }

   // The id of the first that was due before `now`, valid until it is taken; null when there is
   // none.
   const std::string* FindDue(int64_t now) const {
      return _order.empty() || _order.begin()->first >= now ? nullptr : &_order.begin()->second;
   }

   int64_t GetNextDue() const { return _order.empty() ? kNever : _order.begin()->first; }

private:
   std::map<std::string, Entry> _entries;
   std::set<std::pair<int64_t, std::string>> _order;  // those that are due one day
};

}  // namespace Tarvex
