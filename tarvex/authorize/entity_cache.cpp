/*
 * Keeps accesses by entity id in one hash map behind a reader/writer lock that each method takes
 * itself: lookups for reading, changes for writing. A miss loads nothing; the caller has to supply
 * the access through CacheAccess. Only there does the bound apply, with one entry removed per
 * insertion.
 */
#include "tarvex/authorize/entity_cache.h"

namespace Tarvex::Authorize {

using System::ReadHolder;
using System::WriteHolder;

bool EntityCache::GetCachedAccess(const std::string& entityId, Ref<EntityAccess>& access) const {
   const ReadHolder lock(this);
   const auto found = _entityCache.find(entityId);
   if (found == _entityCache.end()) {
      return false;
   }
   access = found->second;
   return true;
}

int8_t EntityCache::TestCachedPrivilege(const std::string& entityId, int32_t index) const {
   const ReadHolder lock(this);
   const auto found = _entityCache.find(entityId);
   return found == _entityCache.end() ? -1 : found->second->test(index);
}

void EntityCache::CacheAccess(const std::string& entityId, const Ref<EntityAccess>& access) {
   const WriteHolder lock(this);
   const auto [added, isNew] = _entityCache.emplace(entityId, access);
   if (isNew && _maxSize != 0 && _entityCache.size() > _maxSize) {
      // The neighbour in iteration order goes, or the first entry if the new one is last. As the
      // size is at least 2 here, that is never the entry just added.
      const auto next = std::next(added);
      _entityCache.erase(next == _entityCache.end() ? _entityCache.begin() : next);
   }
}

void EntityCache::RemoveCachedAccess(const std::vector<std::string>& entityIds) {
   const WriteHolder lock(this);
   for (const std::string& id : entityIds) {
      _entityCache.erase(id);
   }
}

void EntityCache::Clear() {
   const WriteHolder lock(this);
   _entityCache.clear();
}

void EntityCache::SetMaxSize(uint64_t maxSize) {
   const WriteHolder lock(this);
   _maxSize = maxSize;
}

}  // namespace Tarvex::Authorize
