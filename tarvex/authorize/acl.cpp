#include "tarvex/authorize/acl.h"

#include <algorithm>

namespace Tarvex::Authorize {

using Service::Logger;

Ref<ACL> ACL::Copy() const {
   const auto copy = MakeRef<ACL>(_entityId, _isRoot);
   copy->_entries.reserve(_entries.size() + 1);
   for (const Ref<AccessControlEntry>& entry : _entries) {
      copy->_entries.push_back(entry->Copy());
   }
   return copy;
}

// A user's secondary permission goes behind the user's others, so that the primary one is found.
ACL::Entries::iterator ACL::FindPlaceFor(const ACE& ace, bool secondary, UserDirectory& directory) {
   if (!ace.IsUser()) {
      return _entries.end();
   }
   if (secondary) {
      const auto last = std::find_if(_entries.rbegin(), _entries.rend(), [&](const auto& entry) {
         return entry->IsUser() && directory.IsUserEqual(ace.principal, entry->GetPrincipal());
      });
      if (last != _entries.rend()) {
         return last.base();
      }
   }
   return _entries.begin();
}

void ACL::AddACE(Ref<ACE> ace, bool secondary, UserDirectory& directory) {
   const auto place = FindPlaceFor(*ace, secondary, directory);
   if (!_isRoot) {
      _entries.insert(place, MakeRef<AccessControlEntry>(std::move(ace)));
      return;
   }
   const EntryFilter other{&ace->principal, !ace->IsUser(),
                           secondary ? kPrimaryPlace : kSecondaryPlace};
   if (AccessControlEntry* const entry = FindEntry(other, directory)) {
      entry->SetACE(secondary, std::move(ace));
      return;
   }
   const auto entry = MakeRef<RootAccessControlEntry>(nullptr, nullptr);
   entry->SetACE(secondary, std::move(ace));
   _entries.insert(place, entry);
}

void ACL::FindEntries(const EntryFilter& filter, UserDirectory& directory, Entries& found) const {
   for (const Ref<AccessControlEntry>& entry : _entries) {
      const ACE* const ace = entry->GetACE(filter.place);
      if (ace && (!filter.principal ||
                  (filter.isGroup != ace->IsUser() &&
                   directory.IsUserEqual(*filter.principal, ace->principal)) != filter.exclude)) {
         found.push_back(entry);
      }
   }
}

AccessControlEntry* ACL::FindEntry(const EntryFilter& filter, UserDirectory& directory) const {
   Entries found;
   FindEntries(filter, directory, found);
   return found.empty() ? nullptr : found.front().Get();
}

void ACL::ReplaceACE(const ACE& old, Ref<ACE> ace) {
   for (const Ref<AccessControlEntry>& entry : _entries) {
      for (const bool secondary : {false, true}) {
         if (entry->GetACE(secondary) == &old) {
            entry->SetACE(secondary, std::move(ace));
            if (!entry->GetFirst()) {
               RemoveEntry(entry.Get());
            }
            return;
         }
      }
   }
}

void ACL::RemoveEntry(const AccessControlEntry* entry) {
   _entries.erase(std::find(_entries.begin(), _entries.end(), entry));
}

// Users come first: a permission of the user's own hides those of groups on this entity, and what
// it passes down hides what they pass down.
bool ACL::Evaluate(UserEvaluation& evaluation, UserDataEntry& entry, UnknownRights& unknown) const {
   bool userMatched = false;
   for (const Ref<AccessControlEntry>& principal : _entries) {
      const ACE& ace = *principal->GetFirst();
      const Match match = ace.Matches(evaluation);
      if (match == Match::kNo) {
         continue;
      }
      if (!entry.direct) {
         entry.direct = new EntityAccess;
         entry.propagated = new EntityAccess;
      }
      if (match == Match::kUnknown) {
         unknown.Add(ace.role->privileges, ace.propagate);
         continue;
      }
      if (!userMatched) {
         entry.direct->AddRole(*ace.role);
      }
      if (ace.propagate) {
         entry.propagated->AddRole(*ace.role);
      }
      if (!ace.IsUser()) {
         evaluation.matchedGroups.insert(ace.principal);
      } else if (userMatched = true; ace.propagate) {
         break;
      }
   }
   return entry.direct != nullptr;
}

Ref<ACEData> MakeACEData(const ACL& list, const ACE& ace, bool secondary) {
   return MakeRef<ACEData>(ace.id, list.GetEntityId(), ace.principal, !ace.IsUser(), ace.role->id,
                           ace.propagate, secondary);
}

bool DeleteEntryFromStorage(StorageProvider& storage, const AccessControlEntry& entry,
                            Logger* logger) {
   bool deleted = true;
   for (const bool secondary : {false, true}) {
      const ACE* const ace = entry.GetACE(secondary);
      if (ace && !storage.DeleteACE(ace->id)) {
         deleted = false;
         Service::LogTo(logger, Logger::kError, "Failed to delete ACE from storage. ACE ID: %1.",
                        ace->id);
      }
   }
   return deleted;
}

}  // namespace Tarvex::Authorize
