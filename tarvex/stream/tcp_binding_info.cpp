/*
 * Converts between TCP endpoints and what the library's interfaces use: texts, numbers and
 * BindingInfo objects. The casts check the kind of an object, and address errors are thrown as the
 * library's own.
 */
#include "tarvex/stream/tcp_binding_info.h"

#include <algorithm>

#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/stream/error_codes.h"

namespace Tarvex::System {

using boost::asio::ip::tcp;

namespace {

template <typename Kind>
Kind* Cast(BindingInfo* info) {
   auto* const cast = dynamic_cast<Kind*>(info);
   // Null passes through as null; typeid(*info) needs an object to name its real type.
   if (info && !cast) {
      ThrowTypeMismatchException(typeid(Kind), typeid(*info));
   }
   return cast;
}

}  // namespace

std::string TCPBindingInfoAsio::ToString() const {
   return ASPrint("<TCP '%1 : %2'>", _endpoint.address().to_string(), int32_t{_endpoint.port()});
}

TCPBindingInfoAsio* CastToTCPBindingInfoAsio(BindingInfo* info) {
   return Cast<TCPBindingInfoAsio>(info);
}

TCPBindingInfo* CastToTCPBindingInfo(BindingInfo* info) {
   return Cast<TCPBindingInfo>(info);
}

tcp::endpoint ParseBindAddress(const std::string& address, int32_t port) {
   const auto number = static_cast<uint16_t>(std::max(port, 0));
   if (address.empty()) {
      // This is the IPv4 wildcard, so an empty address does not cover IPv6.
      return {boost::asio::ip::address_v4::any(), number};
   }
   boost::system::error_code error;
   // This overload reports a bad text through `error`, which is translated before it is thrown.
   const auto parsed = boost::asio::ip::make_address(address, error);
   ThrowIfError(TranslateSocketError(error));
   return {parsed, number};
}

}  // namespace Tarvex::System
