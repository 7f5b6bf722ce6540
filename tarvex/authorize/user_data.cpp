#include "tarvex/authorize/user_data.h"

#include <algorithm>

#include "tarvex/authorize/entity_cache.h"
#include "tarvex/authorize/roles.h"
#include "tarvex/authorize/user_entries.h"

namespace Tarvex::Authorize {

namespace {

// What two ways together give. A role that has been removed meanwhile no longer counts.
Ref<EntityAccess> Unite(const EntityAccess& a, const EntityAccess& b, const Roles& roles) {
   const auto both = MakeRef<EntityAccess>();
   for (const EntityAccess* access : {&a, &b}) {
      for (const int32_t id : access->roleIds) {
         Ref<Role> role;
         if (roles.FindRole(id, role)) {
            both->AddRole(*role);
         }
      }
   }
   return both;
}

bool Inherit(const UserEntries& entries, const EntityPath& path, const Roles& roles,
             Ref<EntityAccess>& access) {
   const Ref<EntityAccess>* const primary = FindInheritedAccess(entries, path.primaryPath);
   const Ref<EntityAccess>* const secondary = FindInheritedAccess(entries, path.secondaryPath);
   access = primary ? *primary : Roles::GetEmptyAccess();
   if (secondary) {
      access = Unite(*access, **secondary, roles);
   }
   return primary || secondary;
}

}  // namespace

UserData::UserData(const std::string& user, uint64_t maxEntityCache)
      : _user(user),
        _cache(new EntityCache(maxEntityCache)),
        _rights(std::make_shared<UserRights>()) {}

UserData::~UserData() = default;

bool UserData::IsComplete() const {
   return _rights->isComplete && !_lacksViewMarks;
}

void UserData::DropRights() {
   _rights = std::make_shared<UserRights>();
   DropViewMarks();
}

void UserData::DropViewMarks() {
   _viewMarks.clear();
   _cache->Clear();
}

void UserData::SetRights(std::shared_ptr<const UserRights> rights, EntityIds viewMarks,
                         const std::string& rootId) {
   _rights = std::move(rights);
   SetViewMarks(std::move(viewMarks), rootId);
}

void UserData::SetViewMarks(EntityIds marks, const std::string& rootId) {
   _viewMarks = std::move(marks);
   _lacksViewMarks = false;
   constexpr int32_t kViewIndex = 1;
   const Ref<EntityAccess>* const access = GetEntryAccess(rootId);
   _viewOnRoot = access && (*access)->test(kViewIndex);
   _cache->Clear();
}

const Ref<EntityAccess>* UserData::GetEntryAccess(const std::string& entityId) const {
   if (_viewMarks.contains(entityId)) {
      return &Roles::GetViewAccess();
   }
   const auto entry = _rights->entries.find(entityId);
   return entry == _rights->entries.end() ? nullptr : &entry->second.direct;
}

bool UserData::HasPrivilegeOnAnyEntity(int32_t index) const {
   return _rights->anywhere.test(index) ||
          (!_viewMarks.empty() && Roles::GetViewAccess()->test(index));
}

bool UserData::ComputeEntityAccess(const EntityPath& path, const Roles& roles,
                                   Ref<EntityAccess>& access) const {
   if (_cache->GetCachedAccess(path.entityId, access)) {
      return true;
   }
   bool found = true;
   if (const Ref<EntityAccess>* const own = GetEntryAccess(path.entityId)) {
      access = *own;
   } else if (path.primaryPath.empty()) {
      return false;
   } else {
      found = Inherit(_rights->entries, path, roles, access);
   }
   _cache->CacheAccess(path.entityId, access);
   return found;
}

// The entity's second way does not lead on: what lies below has only the first above it.
Ref<EntityAccess> UserData::ComputePropagatedAccess(const EntityPath& path) const {
   const auto entry = _rights->entries.find(path.entityId);
   if (entry != _rights->entries.end() && entry->second.propagated->HasRoles()) {
      return entry->second.propagated;
   }
   const Ref<EntityAccess>* const access = FindInheritedAccess(_rights->entries, path.primaryPath);
   return access ? *access : Roles::GetEmptyAccess();
}

}  // namespace Tarvex::Authorize
