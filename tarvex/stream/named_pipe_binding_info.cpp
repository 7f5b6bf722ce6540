/*
 * Answers who is at the client end of a pipe from a stored identity; user name and token both go
 * through GetClient, and so throw when there is none.
 */
#include "tarvex/stream/named_pipe_binding_info.h"

#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/platform/error.h"
#include "tarvex/system/authenticate.h"

namespace Tarvex::System {

const Platform::Identity& NamedPipeBindingInfoAsio::GetClient() const {
   if (!_client) {
      throw SystemException(Platform::kErrorNotSupported);
   }
   return *_client;
}

std::string NamedPipeBindingInfoAsio::GetClientUserName() {
   std::string name;
   if (!Platform::GetUserName(GetClient().user, name)) {
      throw SystemException();
   }
   return name;
}

void NamedPipeBindingInfoAsio::GetClientToken(Ref<AuthTokenHelper>& out) {
   // The token gets a copy of the identity, not a pointer into this object.
   out = new AuthTokenHelperWin32(new Platform::Identity(GetClient()));
}

std::string NamedPipeBindingInfoAsio::ToString() const {
   return ASPrint("<pipe '%1'>", _shownName);
}

}  // namespace Tarvex::System
