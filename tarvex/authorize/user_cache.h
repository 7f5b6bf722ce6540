#pragma once

#include <atomic>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "tarvex/authorize/user_data.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/session/session.h"

namespace Tarvex::Authorize {

class AuthorizeSessionObject;

// The connected users. A user is here while it has a session. manager_parts.h tells when
// its lock may be taken.
class UserCache : public ObjectImpl {
public:
   struct User {
      Ref<UserData> data;
      std::string sessionId;  // of one of its sessions; a text, since the session may be gone
   };

   explicit UserCache(uint64_t maxEntityCache) : _maxEntityCache(maxEntityCache) {}

   // By the exact name.
   bool FindUserData(const std::string& user, Ref<UserData>& data) const;
   std::vector<User> GetUsers() const;
   uint64_t GetMaxEntityCache() const { return _maxEntityCache; }
   // For all users, and those to come.
   void SetMaxEntityCache(uint64_t maxEntityCache);

private:
   friend class AuthorizeSessionObject;

   struct Connected {
      Ref<UserData> data;
      std::map<const AuthorizeSessionObject*, std::string> sessionIds;
   };

   // Other data of the same name belongs to nobody from then on.
   void Add(const AuthorizeSessionObject* session, const std::string& sessionId,
            const Ref<UserData>& data);
   void Remove(const AuthorizeSessionObject* session, UserData& data);

   mutable Platform::Mutex _mutex;
   std::map<std::string, Connected> _users TARVEX_GUARDED_BY(_mutex);
   std::atomic<uint64_t> _maxEntityCache;
};

// What a session has of the authorization. Once it is closed, or its user's name has become another
// account's, it grants nothing.
class AuthorizeSessionObject final : public SessionAuthData, public ObjectImpl {
public:
   // Without data the session has root access: it may do everything.
   AuthorizeSessionObject(Session& session, const std::string& user, Ref<UserCache> userCache,
                          Ref<UserData> userData = nullptr);
   ~AuthorizeSessionObject() override { SessionClosed(); }

   std::string GetUserName() override { return IsOver() ? std::string() : _user; }
   void SessionClosed() override;
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

   bool BelongsTo(const UserCache& userCache) const { return _userCache == &userCache; }
   bool IsRoot() const { return !_userData && !_closed; }
   // Lives as long as this object.
   UserData* GetUserData() const { return IsOver() ? nullptr : _userData.Get(); }

private:
   bool IsOver() const { return _closed || (_userData && !_userData->IsConnectedTo(*_userCache)); }

   const std::string _user;
   const Ref<UserCache> _userCache;
   const Ref<UserData> _userData;
   std::atomic<bool> _closed{false};
};

}  // namespace Tarvex::Authorize
