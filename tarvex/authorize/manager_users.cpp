#include <cstdlib>
#include <memory>
#include <numeric>

#include "tarvex/authorize/entity_cache.h"
#include "tarvex/authorize/manager_parts.h"
#include "tarvex/authorize/user_entries.h"
#include "tarvex/lib/digest/random.h"
#include "tarvex/lib/string/base64.h"
#include "tarvex/logging/log_exception.h"
#include "tarvex/session/session_log_id.h"

// Connected users, and their rights after a change.
namespace Tarvex::Authorize {

using Platform::MutexLock;

// --- Connections ---

bool AuthorizeManager::AddConnection(Session* session, const std::string& userName,
                                     Ref<System::AuthTokenHelper> token, bool root) {
   Ref<UserData> data;
   Ref<AuthorizeSessionObject> object;
   bool canView = root;
   {
      const WriteHolder lock(this);
      if (!root) {
         data = ConnectUser(userName, std::move(token));
         canView = data->HasViewOnRoot();
      }
      object = new AuthorizeSessionObject(*session, userName, root, _userCache, data);
   }
   session->SetAuthData(object.Get());
   return canView;
}

Ref<UserData> AuthorizeManager::ConnectUser(const std::string& userName,
                                            Ref<System::AuthTokenHelper> token) {
   GroupInfoCache groups(*_directory, _logger.Get());
   Ref<UserData> data;
   if (!_userCache->FindUserData(userName, data)) {
      data = new UserData(userName, std::move(token), _userCache->GetMaxEntityCache());
      Refresh(*data, groups);
      return data;
   }
   const bool isFirstToken = token && !data->GetToken();
   if (IsTokenPreferred(token.Get(), data->GetToken().Get())) {
      data->SetToken(std::move(token));
   }
   if (isFirstToken || !data->GetRights().isComplete) {
      Refresh(*data, groups);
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

UserRights AuthorizeManager::BuildUserEntries(const UserData& data, GroupInfoCache& groups) {
   LogTo(_logger.Get(), Logger::kInfo, "[Auth]: User %1", data.GetUser());
   UserEvaluation evaluation{*_directory, groups, data.GetUser(), data.GetToken().Get()};
   UserRights rights;
   for (const auto& [id, list] : _acls) {
      UserDataEntry entry;
      if (list->Evaluate(evaluation, entry)) {
         rights.entries.emplace(id, std::move(entry));
      }
   }
   rights.matchedGroups = std::move(evaluation.matchedGroups);
   rights.unknown = SettleUnknown(rights.entries);
   rights.isComplete = rights.unknown.empty();
   return rights;
}

// The old rights go first, and the new ones are made aside: a part of them may lack a NoAccess. The
// host, when it is asked for the tree, may change roles; then it all begins again.
void AuthorizeManager::Refresh(UserData& data, GroupInfoCache& groups) {
   data.DropRights();
   try {
      for (;;) {
         const uint64_t changes = _changes;
         UserRights rights = BuildUserEntries(data, groups);
         rights.viewMarks = MarkAncestorsForView(rights.entries, rights.unknown, *_model);
         const std::string rootId = GetRootId();
         if (changes == _changes) {
            data.SetRights(std::move(rights), rootId);
            return;
         }
      }
   } catch (...) {
      data.SetRights({}, "");
      throw;
   }
}

void AuthorizeManager::RebuildViewMarks(UserData& data) {
   for (;;) {
      const uint64_t changes = _changes;
      const UserRights rights = data.GetRights();
      EntityIds marks = MarkAncestorsForView(rights.entries, rights.unknown, *_model);
      const std::string rootId = GetRootId();
      if (changes == _changes) {
         data.SetViewMarks(std::move(marks), rootId);
         return;
      }
   }
}

void AuthorizeManager::RefreshAffectedUsers(const Principals& principals, bool privilegesChanged) {
   if (principals.users.empty() && principals.groups.empty()) {
      return;
   }
   GroupInfoCache groups(*_directory, _logger.Get());
   // Where nobody can tell, a refresh denies what may be denied, and lifts it when that is over.
   const auto isInGroup = [&](const UserData& data, const std::string& group) {
      const UserRights& rights = data.GetRights();
      return !rights.isComplete || rights.matchedGroups.contains(group) ||
             groups.IsMember(group, data.GetUser(), data.GetToken().Get()) != Match::kNo;
   };
   const auto isAffected = [&](const UserData& data) {
      return std::any_of(principals.users.begin(), principals.users.end(),
                         [&](const std::string& user) {
                            return user == data.GetUser() ||
                                   _directory->IsUserEqual(user, data.GetUser());
                         }) ||
             std::any_of(principals.groups.begin(), principals.groups.end(),
                         [&](const std::string& group) { return isInGroup(data, group); });
   };
   std::set<std::string> affected;
   try {
      for (const UserCache::User& user : _userCache->GetUsers()) {
         if (isAffected(*user.data)) {
            affected.insert(user.data->GetUser());
         }
      }
   } catch (const std::exception&) {
      // Nobody can say who is in the group, so it may be anybody.
      RefreshAllUsers(privilegesChanged);
      return;
   }
   RefreshUsers(affected, privilegesChanged, groups);
}

void AuthorizeManager::RefreshAllUsers(bool privilegesChanged) {
   std::set<std::string> all;
   for (const UserCache::User& user : _userCache->GetUsers()) {
      all.insert(user.data->GetUser());
   }
   GroupInfoCache groups(*_directory, _logger.Get());
   RefreshUsers(all, privilegesChanged, groups);
}

void AuthorizeManager::RefreshUsers(const std::set<std::string>& users, bool privilegesChanged,
                                    GroupInfoCache& groups) {
   if (users.empty()) {
      return;
   }
   for (const UserCache::User& user : _userCache->GetUsers()) {
      if (!users.contains(user.data->GetUser())) {
         continue;
      }
      try {
         Refresh(*user.data, groups);
      } catch (const std::exception& exception) {
         LogTo(_logger.Get(), Logger::kWarning,
               "[Authorize] Failed to recalculate permissions for user session %1: %2",
               SessionLogId(user.sessionId), exception.what());
      }
   }
   try {
      _model->OnEffectiveRoleChanges(users, privilegesChanged);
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
   for (const UserCache::User& user : users) {
      try {
         RebuildViewMarks(*user.data);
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
