#include "tarvex/authorize/user_cache.h"

#include "tarvex/authorize/entity_cache.h"

namespace Tarvex::Authorize {

using Platform::MutexLock;

bool UserCache::FindUserData(const std::string& user, Ref<UserData>& data) const {
   const MutexLock lock(_mutex);
   const auto found = _users.find(user);
   if (found == _users.end()) {
      return false;
   }
   data = found->second.data;
   return true;
}

std::vector<UserCache::User> UserCache::GetUsers() const {
   const MutexLock lock(_mutex);
   std::vector<User> users;
   users.reserve(_users.size());
   for (const auto& [name, user] : _users) {
      users.push_back({user.data, user.sessionIds.begin()->second});
   }
   return users;
}

void UserCache::SetMaxEntityCache(uint64_t maxEntityCache) {
   _maxEntityCache = maxEntityCache;
   for (const User& user : GetUsers()) {
      user.data->GetCache().SetMaxSize(maxEntityCache);
   }
}

void UserCache::Add(const AuthorizeSessionObject* session, const std::string& sessionId,
                    const Ref<UserData>& data) {
   const MutexLock lock(_mutex);
   Connected& user = _users[data->GetUser()];
   if (user.data && user.data != data) {
      user.data->SetConnectedTo(nullptr);
      user.sessionIds.clear();
   }
   user.data = data;
   user.sessionIds.emplace(session, sessionId);
   data->SetConnectedTo(this);
}

void UserCache::Remove(const AuthorizeSessionObject* session, UserData& data) {
   const MutexLock lock(_mutex);
   const auto user = _users.find(data.GetUser());
   if (user != _users.end() && user->second.sessionIds.erase(session) != 0 &&
       user->second.sessionIds.empty()) {
      data.SetConnectedTo(nullptr);
      _users.erase(user);
   }
}

AuthorizeSessionObject::AuthorizeSessionObject(Session& session, const std::string& user,
                                               Ref<UserCache> userCache, Ref<UserData> userData)
      : _user(user), _userCache(std::move(userCache)), _userData(std::move(userData)) {
   if (_userData) {
      _userCache->Add(this, session.GetId(), _userData);
   }
}

void AuthorizeSessionObject::SessionClosed() {
   if (!_closed.exchange(true) && _userData) {
      _userCache->Remove(this, *_userData);
   }
}

}  // namespace Tarvex::Authorize
