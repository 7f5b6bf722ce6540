#pragma once

#include <cstdint>
#include <string_view>

// The statuses of HTTP. The reason texts go on the wire exactly as they stand here; peers may
// compare them, so their spelling stays.
namespace Tarvex::Http::ResponseCode {

struct Info {
   int32_t code;
   std::string_view reason;
};

inline constexpr Info Continue{100, "Continue"};
inline constexpr Info SwitchingProtocols{101, "Switching Protocols"};
inline constexpr Info Ok{200, "OK"};
inline constexpr Info Created{201, "Created"};
inline constexpr Info Accepted{202, "Accepted"};
inline constexpr Info NonAuthoritativeInformation{203, "Non-Authoritative Information"};
inline constexpr Info NoContent{204, "No Content"};
inline constexpr Info ResetContent{205, "Reset Content"};
inline constexpr Info PartialContent{206, "Partial Content"};
inline constexpr Info MultipleChoices{300, "Multiple Choices"};
inline constexpr Info MovedPermanently{301, "Moved Permanently"};
inline constexpr Info Found{302, "Found"};
inline constexpr Info SeeOther{303, "See Other"};
inline constexpr Info NotModified{304, "Not Modified"};
inline constexpr Info UseProxy{305, "Use Proxy"};
inline constexpr Info TemporaryRedirect{307, "Temporary Redirect"};
inline constexpr Info BadRequest{400, "Bad Request"};
inline constexpr Info Unauthorized{401, "Unauthorized"};
inline constexpr Info PaymentRequired{402, "Payment Required"};
inline constexpr Info Forbidden{403, "Forbidden"};
inline constexpr Info NotFound{404, "Not Found"};
inline constexpr Info MethodNotAllowed{405, "Method Not Allowed"};
inline constexpr Info NotAcceptable{406, "Not Acceptable"};
inline constexpr Info ProxyAuthorizationRequired{407, "Proxy Authorization Required"};
inline constexpr Info RequestTimeout{408, "Request Timeout"};
inline constexpr Info Conflict{409, "Conflict"};
inline constexpr Info Gone{410, "Gone"};
inline constexpr Info LengthRequired{411, "Length Required"};
inline constexpr Info PreconditionFailed{412, "Precondition Failed"};
inline constexpr Info RequestEntityTooLarge{413, "Request Entity Too Large"};
inline constexpr Info RequestURITooLong{414, "Request URI Too Long"};
inline constexpr Info UnsupportedMediaType{415, "Unsuppored Media Type"};
inline constexpr Info RequestedRangeNotSatisfiable{416, "Requested Range Not Satisfiable"};
inline constexpr Info ExpectationFailed{417, "Expectation Failed"};
inline constexpr Info TooManyRequests{429, "Too Many Requests"};
inline constexpr Info InternalServerError{500, "Internal Server Error"};
inline constexpr Info NotImplemented{501, "Not Implemented"};
inline constexpr Info BadGateway{502, "Bad Gateway"};
inline constexpr Info ServiceUnavailable{503, "Service Unavailable"};
inline constexpr Info GatewayTimeout{504, "Gateway Timeout"};
inline constexpr Info HttpVersionNotSupported{505, "HTTP Version Not Supported"};

// All of them, in the order of their codes.
inline constexpr Info kAll[] = {
      Continue,
      SwitchingProtocols,
      Ok,
      Created,
      Accepted,
      NonAuthoritativeInformation,
      NoContent,
      ResetContent,
      PartialContent,
      MultipleChoices,
      MovedPermanently,
      Found,
      SeeOther,
      NotModified,
      UseProxy,
      TemporaryRedirect,
      BadRequest,
      Unauthorized,
      PaymentRequired,
      Forbidden,
      NotFound,
      MethodNotAllowed,
      NotAcceptable,
      ProxyAuthorizationRequired,
      RequestTimeout,
      Conflict,
      Gone,
      LengthRequired,
      PreconditionFailed,
      RequestEntityTooLarge,
      RequestURITooLong,
      UnsupportedMediaType,
      RequestedRangeNotSatisfiable,
      ExpectationFailed,
      TooManyRequests,
      InternalServerError,
      NotImplemented,
      BadGateway,
      ServiceUnavailable,
      GatewayTimeout,
      HttpVersionNotSupported,
};

}  // namespace Tarvex::Http::ResponseCode
