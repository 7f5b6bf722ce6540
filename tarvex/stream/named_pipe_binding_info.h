#pragma once

#include <memory>
#include <string>

#include "tarvex/core/binding_info.h"
#include "tarvex/platform/identity.h"

namespace Tarvex::System {

// Only the server's end knows a client; that of a client throws SystemException when asked.
class NamedPipeBindingInfoAsio : public ObjectImpl, public virtual NamedPipeBindingInfo {
public:
   // Messages have the shown name. `client` is null at the client's end.
   NamedPipeBindingInfoAsio(const std::string& pipeName, const std::string& shownName,
                            std::shared_ptr<const Platform::Identity> client)
         : _pipeName(pipeName), _shownName(shownName), _client(std::move(client)) {}

   std::string GetPipeName() override { return _pipeName; }
   std::string GetClientUserName() override;
   void GetClientToken(Ref<AuthTokenHelper>& out) override;
   std::string ToString() const override;

private:
   const Platform::Identity& GetClient() const;

   const std::string _pipeName;
   const std::string _shownName;
   const std::shared_ptr<const Platform::Identity> _client;
};

}  // namespace Tarvex::System
