#include <algorithm>
#include <cstdlib>
#include <memory>
#include <numeric>

#include "tarvex/authorize/entity_cache.h"
#include "tarvex/authorize/manager_parts.h"
#include "tarvex/authorize/user_entries.h"
#include "tarvex/lib/digest/random.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/lib/string/base64.h"
#include "tarvex/logging/log_exception.h"
#include "tarvex/session/session_log_id.h"

// Connected users, and their rights after a change.
namespace Tarvex::Authorize {

using Platform::MutexLock;

// --- The lock ---

void AuthorizeManager::ReadLock() {
   const WaitScope wait;
   RWLockableObjectImpl::ReadLock();
}

void AuthorizeManager::WriteLock() {
   const WaitScope wait;
   RWLockableObjectImpl::WriteLock();
}

AuthorizeManager::Change::Change(AuthorizeManager* manager, const FindUsers& prepare, Caller caller)
      : _manager(manager),
        _isOutermost(caller == kAnyThread || !manager->IsWriteLocked()),
        _answers(*manager->_directory, *manager->_groupLookups, manager->_logger.Get()) {
   constexpr int kMaxRounds = 5;
   // Of many changes that come at once, each that is through lets the others ask again.
   constexpr int kMaxOvertakings = 50;
   int overtakings = 0;
   uint64_t changes = 0;
   for (int round = 1;; ++round) {
      if (_isOutermost) {
         manager->WriteLock();
      }
      if (round > 1 && changes != manager->_changes && ++overtakings <= kMaxOvertakings) {
         --round;
      }
      changes = manager->_changes;
      Concerned concerned;
      try {
         prepare(concerned);
         if (!_isOutermost || _answers.IsComplete(concerned) || round == kMaxRounds) {
            break;
         }
      } catch (...) {
         if (_isOutermost) {
            manager->Unlock();
         }
         throw;
      }
      manager->Unlock();
      const WaitScope wait;
      _answers.Ask(concerned);
   }
   _outerAnswers = std::exchange(manager->_answers, &_answers);
}

AuthorizeManager::Change::~Change() {
   _manager->_answers = _outerAnswers;
   if (_isOutermost) {
      _manager->Unlock();
   }
}

// --- Connections ---

namespace {

const Platform::Identity* GetIdentity(const Ref<System::AuthTokenHelper>& token) {
   return token ? static_cast<const Platform::Identity*>(token->GetToken()) : nullptr;
}

}  // namespace

// What a user who logs on has already, and what the logon changes.
struct AuthorizeManager::Logon {
   Ref<UserData> known;  // null for the first session, and when the name is another account's now
   bool bringsToken = true;
   bool bringsRights = true;
};

AuthorizeManager::Logon AuthorizeManager::CompareLogon(const std::string& userName,
                                                       const Ref<System::AuthTokenHelper>& token,
                                                       uint64_t began) const {
   Logon logon;
   if (!_userCache->FindUserData(userName, logon.known)) {
      return logon;
   }
   const Ref<System::AuthTokenHelper>& old = logon.known->GetToken();
   const Platform::Identity* const identity = GetIdentity(token);
   const Platform::Identity* const oldIdentity = GetIdentity(old);
   if (identity && oldIdentity && identity->user != oldIdentity->user) {
      logon.known.Reset();
      return logon;
   }
   const bool hasOtherGroups =
         identity && oldIdentity &&
         (identity->group != oldIdentity->group || identity->groups != oldIdentity->groups);
   // Many may log on as one user at once. What the directory could not say to another logon since
   // this one began, it need not be asked again.
   const bool mayGainRights =
         !logon.known->IsComplete() && (hasOtherGroups || logon.known->GetFirstAsked() < began);
   logon.bringsToken = IsTokenPreferred(token.Get(), old.Get()) ||
                       (mayGainRights && token && !IsTokenPreferred(old.Get(), token.Get()));
   logon.bringsRights = mayGainRights || (logon.bringsToken && (!old || hasOtherGroups));
   return logon;
}

bool AuthorizeManager::AddConnection(Session* session, const std::string& userName,
                                     Ref<System::AuthTokenHelper> token, bool root) {
   if (root) {
      session->SetAuthData(MakeRef<AuthorizeSessionObject>(*session, userName, _userCache).Get());
      return !session->IsClosed();
   }
   const uint64_t began = GetNextStamp();
   Ref<AuthorizeSessionObject> object;
   bool canView;
   {
      Logon logon;
      const Change lock(this, [&](Concerned& concerned) TARVEX_REQUIRES(this) {
         logon = CompareLogon(userName, token, began);
         if (logon.bringsRights) {
            concerned.allGroups = GetGroups();
            concerned.users.push_back({userName,
                                       logon.bringsToken ? token : logon.known->GetToken(),
                                       logon.known ? logon.known->GetLastAsked() : 0, true});
         }
      });
      const Ref<UserData> data = ConnectUser(userName, token, logon);
      canView = data->HasViewOnRoot();
      object = new AuthorizeSessionObject(*session, userName, _userCache, data);
   }
   session->SetAuthData(object.Get());
   return canView && !session->IsClosed();
}

Ref<UserData> AuthorizeManager::ConnectUser(const std::string& userName,
                                            const Ref<System::AuthTokenHelper>& token,
                                            const Logon& logon) {
   const Ref<UserData> data =
         logon.known ? logon.known : MakeRef<UserData>(userName, _userCache->GetMaxEntityCache());
   if (logon.bringsToken) {
      std::unordered_set<std::string> doubted;
      if (!logon.bringsRights) {
         doubted = data->GetDoubted();
      } else if (token) {
         GroupAnswers::Member& member = _answers->Get(userName, token);
         const std::shared_ptr<const GroupStamps> groups = GetGroups();
         for (const auto& [group, lastChange] : *groups) {
            if (_answers->IsMember(group, member) == Match::kUnknown) {
               doubted.insert(group);
            }
         }
      }
      data->SetToken(token, std::move(doubted));
   }
   if (logon.bringsRights) {
      EntityPaths paths(*_model);
      Refresh(*data, paths);
   }
   return data;
}

void AuthorizeManager::RemoveConnection(Session* session) const {
   Ref<SessionAuthData> data;
   if (session) {
      session->GetAuthData(data);
   }
   if (data) {
      data->SessionClosed();
   }
}

void AuthorizeManager::GetAuthToken(const std::string& userName,
                                    Ref<System::AuthTokenHelper>& token) {
   const ReadHolder lock(this);
   Ref<UserData> data;
   token = _userCache->FindUserData(userName, data) ? data->GetToken() : nullptr;
}

// An answer that is being computed now may rest on what the host wants forgotten.
void AuthorizeManager::ClearUserCaches() {
   const WriteHolder lock(this);
   ++_moves;
   for (const UserCache::User& user : _userCache->GetUsers()) {
      user.data->GetCache().Clear();
   }
}

void AuthorizeManager::TrimUserCaches(const std::vector<std::string>& entityIds) {
   const WriteHolder lock(this);
   ForgetAnswers(entityIds);
}

void AuthorizeManager::ForgetAnswers(const std::vector<std::string>& entityIds) {
   ++_moves;
   for (const UserCache::User& user : _userCache->GetUsers()) {
      user.data->GetCache().RemoveCachedAccess(entityIds);
   }
}

void AuthorizeManager::UpdateMaxUserCacheEntries(uint64_t maxEntries) {
   const WriteHolder lock(this);
   _userCache->SetMaxEntityCache(maxEntries);
}

// --- Internal users ---

namespace {

// They outlive the manager: a name that was handed out stays known.
struct InternalUsers {
   Platform::Mutex mutex;
   std::set<std::string> names TARVEX_GUARDED_BY(mutex);
};

InternalUsers& GetInternalUsers() {
   static auto* const users = new InternalUsers;
   return *users;
}

}  // namespace

bool AuthorizeManager::IsKnownDirectoryUser(const std::string& name) const {
   try {
      Ref<UserInfo> info;
      _directory->GetUserInfo(name, false, info);
      return true;
   } catch (const AuthException&) {
      return false;
   }
}

bool AuthorizeManager::CreateInternalUser(const std::string& prefix, std::string& name) {
   unsigned char random[12];
   char* encoded = nullptr;
   if (!RandomBytesWin32(sizeof random, random) ||
       !Base64_EncodeAlloc(random, sizeof random, &encoded)) {
      return false;
   }
   const std::unique_ptr<char, decltype(&free)> owner(encoded, &free);
   const std::string text = prefix + encoded;
   const int64_t check =
         std::accumulate(text.begin(), text.end(), int64_t{0},
                         [](int64_t sum, char c) { return sum + static_cast<signed char>(c); });
   name = text + "-" + std::to_string(check);
   if (IsKnownDirectoryUser(name)) {
      return false;
   }
   InternalUsers& users = GetInternalUsers();
   const MutexLock lock(users.mutex);
   return users.names.insert(name).second;
}

bool AuthorizeManager::ValidateInternalUser(const std::string& name) {
   InternalUsers& users = GetInternalUsers();
   const MutexLock lock(users.mutex);
   return users.names.contains(name);
}

void AuthorizeManager::InvalidateInternalUser(const std::string& name) {
   InternalUsers& users = GetInternalUsers();
   const MutexLock lock(users.mutex);
   users.names.erase(name);
}

// --- Rights after a change ---

std::string AuthorizeManager::GetRootId() const {
   Ref<AuthEntity> root;
   _model->GetRootEntity(root);
   return root ? root->GetId() : std::string();
}

void AuthorizeManager::Apply(ACLChanges& changes) {
   ++_changes;
   changes.Apply(_acls);
}

std::shared_ptr<const UserRights> AuthorizeManager::BuildUserEntries(UserData& data) {
   LogTo(_logger.Get(), Logger::kInfo, "[Auth]: User %1", data.GetUser());
   UserEvaluation evaluation{*_directory, *_answers, _answers->Get(data.GetUser(), data.GetToken()),
                             data.GetDoubted()};
   const auto rights = std::make_shared<UserRights>();
   UnknownEntries unknown;
   SharedAccesses accesses;
   for (const auto& [id, list] : _acls) {
      UserDataEntry entry;
      UnknownRights unknownHere;
      if (list->Evaluate(evaluation, entry, unknownHere)) {
         accesses.Share(entry.direct);
         accesses.Share(entry.propagated);
         rights->entries.emplace(id, std::move(entry));
         if (unknownHere.here) {
            unknown.emplace(id, unknownHere);
         }
      }
   }
   data.SetAsked(evaluation.user.GetFirstAsked(), evaluation.user.GetLastAsked());
   rights->matchedGroups = std::move(evaluation.matchedGroups);
   rights->unknown = SettleUnknown(rights->entries, unknown);
   rights->isComplete = rights->unknown.empty() && data.GetDoubted().empty();
   for (const auto& [id, entry] : rights->entries) {
      rights->anywhere |= *entry.direct | *entry.propagated;
   }
   return rights;
}

// The old rights go first, and the new ones are made aside: a part of them may lack a NoAccess. The
// host, when it is asked for the tree, may change roles; then it all begins again.
void AuthorizeManager::Refresh(UserData& data, EntityPaths& paths) {
   data.DropRights();
   try {
      for (;;) {
         const uint64_t changes = _changes;
         const std::shared_ptr<const UserRights> rights = BuildUserEntries(data);
         EntityIds viewMarks = MarkAncestorsForView(*rights, paths);
         const std::string rootId = GetRootId();
         if (changes == _changes) {
            data.SetRights(rights, std::move(viewMarks), rootId);
            return;
         }
      }
   } catch (...) {
      data.SetRights(std::make_shared<UserRights>(), {}, "");
      throw;
   }
}

void AuthorizeManager::RebuildViewMarks(UserData& data, EntityPaths& paths) {
   for (;;) {
      const uint64_t changes = _changes;
      const std::shared_ptr<const UserRights> rights = data.GetRights();
      EntityIds marks = MarkAncestorsForView(*rights, paths);
      const std::string rootId = GetRootId();
      if (changes == _changes) {
         data.SetViewMarks(std::move(marks), rootId);
         return;
      }
   }
}

uint64_t AuthorizeManager::GetLastChange(const std::string& group) const {
   const auto changed = _changedGroups.find(group);
   return changed == _changedGroups.end() ? 0 : changed->second;
}

const std::shared_ptr<const GroupStamps>& AuthorizeManager::GetGroups() {
   if (!_groups || _groupsAsOf != _changes) {
      const auto groups = std::make_shared<GroupStamps>();
      for (const auto& [id, list] : _acls) {
         list->ForEachGroupACE([&](const ACE& ace) { groups->try_emplace(ace.principal, 0); });
      }
      for (auto& [group, lastChange] : *groups) {
         lastChange = GetLastChange(group);
      }
      _groups = groups;
      _groupsAsOf = _changes;
   }
   return _groups;
}

Concerned AuthorizeManager::FindConcerned(const Principals& principals) {
   Concerned concerned;
   if (principals.IsNobody()) {
      return concerned;
   }
   for (const std::string& group : principals.groups) {
      concerned.groups.emplace(group, GetLastChange(group));
   }
   const auto hasName = [&](const UserData& data) {
      try {
         return std::any_of(
               principals.users.begin(), principals.users.end(), [&](const std::string& user) {
                  return user == data.GetUser() || _directory->IsUserEqual(user, data.GetUser());
               });
      } catch (const std::exception&) {
         return true;
      }
   };
   // Where nobody can tell, a refresh denies what may be denied, and lifts it when that is over.
   const auto isAffected = [&](const UserData& data) {
      const UserRights& rights = *data.GetRights();
      return principals.everybody || (!principals.groups.empty() && !data.IsComplete()) ||
             std::any_of(principals.groups.begin(), principals.groups.end(),
                         [&](const std::string& group) {
                            return rights.matchedGroups.contains(group);
                         }) ||
             hasName(data);
   };
   for (const UserCache::User& user : _userCache->GetUsers()) {
      const UserData& data = *user.data;
      if (const bool affected = isAffected(data); affected || !principals.groups.empty()) {
         concerned.users.push_back(
               {data.GetUser(), data.GetToken(), data.GetLastAsked(), affected});
      }
   }
   if (!concerned.users.empty()) {
      concerned.allGroups = GetGroups();
   }
   return concerned;
}

void AuthorizeManager::RefreshAffectedUsers(const Principals& principals, bool privilegesChanged) {
   for (const std::string& group : principals.groups) {
      uint64_t& lastChange = _changedGroups[group];
      lastChange = std::max(lastChange, _answers->GetBegin());
      _groups.reset();
   }
   const auto isInAGroup = [&](const Concerned::User& user) TARVEX_REQUIRES(this) {
      try {
         GroupAnswers::Member& member = _answers->Get(user.name, user.token);
         return std::any_of(principals.groups.begin(), principals.groups.end(),
                            [&](const std::string& group) TARVEX_REQUIRES(this) {
                               return _answers->IsMember(group, member) != Match::kNo;
                            });
      } catch (const std::exception&) {
         return true;  // nobody can say
      }
   };
   std::set<std::string> affected;
   for (const Concerned::User& user : FindConcerned(principals).users) {
      if (user.isAffected || isInAGroup(user)) {
         affected.insert(user.name);
      }
   }
   if (affected.empty()) {
      return;
   }
   EntityPaths paths(*_model);
   for (const UserCache::User& user : _userCache->GetUsers()) {
      if (!affected.contains(user.data->GetUser())) {
         continue;
      }
      try {
         Refresh(*user.data, paths);
      } catch (const std::exception& exception) {
         LogTo(_logger.Get(), Logger::kWarning,
               "[Authorize] Failed to recalculate permissions for user session %1: %2",
               SessionLogId(user.sessionId), exception.what());
      }
   }
   try {
      _model->OnEffectiveRoleChanges(affected, privilegesChanged);
   } catch (const std::exception& exception) {
      LogTo(_logger.Get(), Logger::kWarning,
            "[Authorize] Failed to notify effective role changes: %1", exception.what());
   }
}

void AuthorizeManager::NotifyEntityMove(const std::vector<std::string>& entityIds) {
   const WriteHolder lock(this);
   ++_moves;
   const std::vector<UserCache::User> users = _userCache->GetUsers();
   std::set<std::string> affected;
   for (const UserCache::User& user : users) {
      if (std::any_of(entityIds.begin(), entityIds.end(), [&](const std::string& id) {
             return user.data->GetEntryAccess(id) != nullptr;
          })) {
         affected.insert(user.data->GetUser());
      }
      user.data->DropViewMarks();
   }
   std::exception_ptr failure;
   EntityPaths paths(*_model);
   for (const UserCache::User& user : users) {
      try {
         RebuildViewMarks(*user.data, paths);
      } catch (...) {
         user.data->SetViewMarks({}, "");
         user.data->MarkIncomplete();
         failure = std::current_exception();
      }
   }
   if (!affected.empty()) {
      _model->OnEffectiveRoleChanges(affected, false);
   }
   if (failure) {
      std::rethrow_exception(failure);
   }
}

}  // namespace Tarvex::Authorize
