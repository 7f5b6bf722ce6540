#include "tarvex/authorize/session_access.h"

#include <typeinfo>

namespace Tarvex::Authorize {

SessionAccess::SessionAccess(Session* session, const UserCache& userCache) {
   session->GetAuthData(_data);
   // The class is final, and this is cheaper than a dynamic cast.
   if (_data && typeid(*_data) == typeid(AuthorizeSessionObject)) {
      auto* const object = static_cast<AuthorizeSessionObject*>(_data.Get());
      _object = object->BelongsTo(userCache) ? object : nullptr;
   }
}

}  // namespace Tarvex::Authorize
