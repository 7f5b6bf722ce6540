#include "tarvex/proxy/tcp_addresses.h"

#include "tarvex/stream/tcp_binding_info.h"

namespace Tarvex::Http {

std::optional<TcpAddresses> GetTcpAddresses(System::Stream* stream) {
   try {
      Ref<System::BindingInfo> local, peer;
      if (stream->GetNativeObject(typeid(System::TCPBindingInfo), local, peer) && local && peer) {
         return TcpAddresses{System::CastToTCPBindingInfo(local.Get())->GetAddress(),
                             System::CastToTCPBindingInfo(peer.Get())->GetAddress()};
      }
   } catch (const Exception&) {
      // Closed before it could be asked, or bound to nothing.
   }
   return std::nullopt;
}

}  // namespace Tarvex::Http
