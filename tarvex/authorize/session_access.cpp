#include "tarvex/authorize/session_access.h"

#include <typeinfo>

namespace Tarvex::Authorize {

SessionAccess::SessionAccess(Session* session, const UserCache& userCache) {
   session->GetAuthData(_data);
   // The class is final, and this is cheaper than a dynamic cast.
   if (_data && typeid(*_data) == typeid(AuthorizeSessionObject)) {
      _object = static_cast<AuthorizeSessionObject*>(_data.Get());
      _isOurs = _object->BelongsTo(userCache);
   }
}

}  // namespace Tarvex::Authorize
