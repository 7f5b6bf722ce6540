#pragma once

#include <string_view>

namespace Tarvex::Soap {

inline constexpr std::string_view kSessionCookie = "soapSessionId";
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
