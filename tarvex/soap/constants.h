#pragma once

#include <string_view>

namespace Tarvex::Soap {

// Ties a client that has logged in to its session.
inline constexpr std::string_view kSessionCookie = "ostrel_soap_session";
inline constexpr std::string_view kCacheControl = "Cache-Control";
inline constexpr std::string_view kNoCache = "no-cache";
inline constexpr std::string_view kFaultCode = "faultcode";
inline constexpr std::string_view kFaultString = "faultstring";
inline constexpr std::string_view kFaultActor = "faultactor";
inline constexpr std::string_view kFaultDetail = "detail";
// Indexed by the kind of fault.
inline constexpr std::string_view kFaultCodeNames[] = {
      "ClientFaultCode", "ServerFaultCode", "MustUnderstandFaultCode", "VersionMismatchFaultCode"};

}  // namespace Tarvex::Soap
