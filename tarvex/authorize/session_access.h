#pragma once

#include <string>

#include "tarvex/authorize/user_cache.h"

namespace Tarvex::Authorize {

// The first step of every check: a session's authorization, for the time of one question. Touches
// nothing that sessions share. What the session got from an earlier manager grants nothing: there,
// privileges had other indexes, and nobody has refreshed the rights since.
class SessionAccess {
public:
   SessionAccess(Session* session, const UserCache& userCache);

   bool IsRoot() const { return _object && _object->IsRoot(); }
   UserData* GetUserData() const { return _object ? _object->GetUserData() : nullptr; }
   std::string GetUserName() const { return _object ? _object->GetUserName() : std::string(); }

private:
   Ref<SessionAuthData> _data;
   AuthorizeSessionObject* _object =
         nullptr;  // null when the session's data is not of this manager
};

}  // namespace Tarvex::Authorize
