#pragma once

#include <memory>
#include <string>

#include "tarvex/core/binding_info.h"
#include "tarvex/platform/identity.h"

namespace Tarvex::System {

// Only the server's end knows a client; that of a client throws SystemException when asked.
class NamedPipeBindingInfoAsio : public ObjectImpl, public virtual NamedPipeBindingInfo {
public:
   // `client` is null at the client's end.
   NamedPipeBindingInfoAsio(const std::string& pipeName,
                            std::shared_ptr<const Platform::Identity> client)
         : _pipeName(pipeName), _client(std::move(client)) {}

   std::string GetPipeName() override { return _pipeName; }
   std::string GetClientUserName() override;
   void GetClientToken(Ref<AuthTokenHelper>& out) override;
   std::string ToString() const override;

private:
   const Platform::Identity& GetClient() const;

   const std::string _pipeName;
   const std::shared_ptr<const Platform::Identity> _client;
};

}  // namespace Tarvex::System
