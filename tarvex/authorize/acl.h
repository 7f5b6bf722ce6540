#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "tarvex/authorize/ace.h"
#include "tarvex/authorize/host_interfaces.h"
#include "tarvex/authorize/user_entries.h"

namespace Tarvex::Authorize {

// Which of a principal's permissions on an entity is meant. Only the root has room for a secondary
// one.
enum Place : int8_t { kAnyPlace = -1, kPrimaryPlace = 0, kSecondaryPlace = 1 };

// What one principal has on an entity.
class AccessControlEntry : public ObjectImpl {
public:
   explicit AccessControlEntry(Ref<ACE> ace) : _ace(std::move(ace)) {}

   // The permission that counts when none is named.
   virtual ACE* GetFirst() const { return _ace.Get(); }
   virtual ACE* GetACE(bool secondary) const { return secondary ? nullptr : _ace.Get(); }
   virtual void SetACE(bool /*secondary*/, Ref<ACE> ace) { _ace = std::move(ace); }
   virtual Ref<AccessControlEntry> Copy() const { return MakeRef<AccessControlEntry>(_ace); }

   bool IsUser() const { return GetFirst()->IsUser(); }
   const std::string& GetPrincipal() const { return GetFirst()->principal; }
   // Null for an empty place.
   ACE* GetACE(Place place) const {
      return place == kAnyPlace ? GetFirst() : GetACE(place == kSecondaryPlace);
   }

protected:
   Ref<ACE> _ace;
};

// The primary permission decides where both are there.
class RootAccessControlEntry : public AccessControlEntry {
public:
   RootAccessControlEntry(Ref<ACE> ace, Ref<ACE> secondaryAce)
         : AccessControlEntry(std::move(ace)), _secondaryAce(std::move(secondaryAce)) {}

   using AccessControlEntry::GetACE;
   ACE* GetFirst() const override { return _ace ? _ace.Get() : _secondaryAce.Get(); }
   ACE* GetACE(bool secondary) const override {
      return secondary ? _secondaryAce.Get() : _ace.Get();
   }
   void SetACE(bool secondary, Ref<ACE> ace) override {
      (secondary ? _secondaryAce : _ace) = std::move(ace);
   }
   Ref<AccessControlEntry> Copy() const override {
      return Ref<AccessControlEntry>(new RootAccessControlEntry(_ace, _secondaryAce));
   }

private:
   Ref<ACE> _secondaryAce;
};

// Selects entries of a list.
struct EntryFilter {
   const std::string* principal = nullptr;  // null for any
   bool isGroup = false;
   Place place = kAnyPlace;  // entries without a permission there are passed over
   bool exclude = false;     // all but the principal's
};

// The permissions on one entity: users first, the newest before the others, then groups, the newest
// last. The manager changes a copy and puts it in place once the storage has the change.
class ACL : public ObjectImpl {
public:
   using Entries = std::vector<Ref<AccessControlEntry>>;

   ACL(const std::string& entityId, bool isRoot) : _entityId(entityId), _isRoot(isRoot) {}

   const std::string& GetEntityId() const { return _entityId; }
   const Entries& GetEntries() const { return _entries; }
   Ref<ACL> Copy() const;

   void AddACE(Ref<ACE> ace, bool secondary, UserDirectory& directory);
   // Names are compared as they are: normalize them first.
   void FindEntries(const EntryFilter& filter, UserDirectory& directory, Entries& found) const;
   AccessControlEntry* FindEntry(const EntryFilter& filter, UserDirectory& directory) const;
   // Puts another in the place of a permission; null removes it.
   void ReplaceACE(const ACE& old, Ref<ACE> ace);
   void RemoveEntry(const AccessControlEntry* entry);

   // What the list gives a user, and what groups might that could not be asked. False when no
   // permission applies to the user, or could.
   bool Evaluate(UserEvaluation& evaluation, UserDataEntry& entry, UnknownRights& unknown) const;

   // Calls function(entry, permission, isSecondary) for each permission, in order.
   template <typename Function>
   void ForEachACE(Function function) const {
      for (const Ref<AccessControlEntry>& entry : _entries) {
         for (const bool secondary : {false, true}) {
            if (ACE* const ace = entry->GetACE(secondary)) {
               function(*entry, *ace, secondary);
            }
         }
      }
   }

   // Calls function(permission) for those of groups, which stand last.
   template <typename Function>
   void ForEachGroupACE(Function function) const {
      for (auto entry = _entries.rbegin(); entry != _entries.rend() && !(*entry)->IsUser();
           ++entry) {
         for (const bool secondary : {false, true}) {
            if (const ACE* const ace = (*entry)->GetACE(secondary)) {
               function(*ace);
            }
         }
      }
   }

private:
   Entries::iterator FindPlaceFor(const ACE& ace, bool secondary, UserDirectory& directory);

   const std::string _entityId;
   const bool _isRoot;
   Entries _entries;
};

// Users and groups whose rights may have changed.
struct Principals {
   void Add(const ACE& ace) { Add(ace.principal, !ace.IsUser()); }
   void Add(const std::string& name, bool isGroup) { (isGroup ? groups : users).insert(name); }

   bool IsNobody() const { return !everybody && users.empty() && groups.empty(); }

   std::set<std::string> users;
   std::set<std::string> groups;
   bool everybody = false;
};

// Makes the storage's record of a permission.
Ref<ACEData> MakeACEData(const ACL& list, const ACE& ace, bool secondary);

// Deletes what the entry holds. Each refusal is logged; false when there was one.
bool DeleteEntryFromStorage(StorageProvider& storage, const AccessControlEntry& entry,
                            Service::Logger* logger);

}  // namespace Tarvex::Authorize
