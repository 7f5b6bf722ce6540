#include "tarvex/stream/tcp_addresses.h"

#include "tarvex/stream/tcp_binding_info.h"

namespace Tarvex::System {

std::optional<TcpAddresses> GetTcpAddresses(Stream* stream) {
   try {
      Ref<BindingInfo> local, peer;
      if (stream->GetNativeObject(typeid(TCPBindingInfo), local, peer) && local && peer) {
         return TcpAddresses{CastToTCPBindingInfo(local.Get())->GetAddress(),
                             CastToTCPBindingInfo(peer.Get())->GetAddress()};
      }
   } catch (const Exception&) {
      // Closed before it could be asked, or bound to nothing.
   }
   return std::nullopt;
}

}  // namespace Tarvex::System
