#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "tarvex/authorize/role.h"
#include "tarvex/core/lockable_impl.h"

namespace Tarvex::Authorize {

// A user's access on the entities that were asked about. manager_parts.h tells when its lock
// may be taken.
class EntityCache : public System::RWLockableObjectImpl {
public:
   // 0 is no bound.
   explicit EntityCache(uint64_t maxSize) : _maxSize(maxSize) {}

   bool GetCachedAccess(const std::string& entityId, Ref<EntityAccess>& access) const;
   // 1 or 0 as the access holds the privilege, -1 for an entity that is not here.
   int8_t TestCachedPrivilege(const std::string& entityId, int32_t index) const;
   // Keeps an access that is there already. Beyond the bound, any one other entity goes.
   void CacheAccess(const std::string& entityId, const Ref<EntityAccess>& access);
   void RemoveCachedAccess(const std::vector<std::string>& entityIds);
   void Clear();
   // A cache that is larger already stays so until it is cleared.
   void SetMaxSize(uint64_t maxSize);

private:
   boost::unordered_flat_map<std::string, Ref<EntityAccess>, std::hash<std::string>> _entityCache
         TARVEX_GUARDED_BY(this);
   uint64_t _maxSize TARVEX_GUARDED_BY(this);
};

}  // namespace Tarvex::Authorize
