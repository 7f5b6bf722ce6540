/*
 * Holds each known status once, as a constant with its code and reason, and a table of pointers to
 * them for the lookup by code. GetInfo and FindInfo hand out these constants themselves, so a
 * result can be compared by address and needs no freeing. The formatter, too, points to an Info
 * and does not copy it.
 */
#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/print_formatter.h"

// The statuses of HTTP. The reason texts go on the wire exactly as they stand here; peers may
// compare them, so their spelling stays.
namespace Tarvex::Http::ResponseCode {

// An Info may be made for a code outside the table, too, but GetInfo does not find it.
struct Info {
   int32_t code;
   std::string reason;
};

// A new constant needs its place in kAll as well, by its code, or FindInfo's binary search misses
// it and perhaps others. One for 418 would go between ExpectationFailed (417) and TooManyRequests
// (429). The constants hold a std::string and are plain const, while kAll holds only addresses and
// can be constexpr.
inline const Info Continue{100, "Continue"};
inline const Info SwitchingProtocols{101, "Switching Protocols"};
inline const Info Ok{200, "OK"};
inline const Info Created{201, "Created"};
inline const Info Accepted{202, "Accepted"};
inline const Info NonAuthoritativeInformation{203, "Non-Authoritative Information"};
inline const Info NoContent{204, "No Content"};
inline const Info ResetContent{205, "Reset Content"};
inline const Info PartialContent{206, "Partial Content"};
inline const Info MultipleChoices{300, "Multiple Choices"};
inline const Info MovedPermanently{301, "Moved Permanently"};
inline const Info Found{302, "Found"};
inline const Info SeeOther{303, "See Other"};
inline const Info NotModified{304, "Not Modified"};
inline const Info UseProxy{305, "Use Proxy"};
inline const Info TemporaryRedirect{307, "Temporary Redirect"};
inline const Info BadRequest{400, "Bad Request"};
inline const Info Unauthorized{401, "Unauthorized"};
inline const Info PaymentRequired{402, "Payment Required"};
inline const Info Forbidden{403, "Forbidden"};
inline const Info NotFound{404, "Not Found"};
inline const Info MethodNotAllowed{405, "Method Not Allowed"};
inline const Info NotAcceptable{406, "Not Acceptable"};
inline const Info ProxyAuthorizationRequired{407, "Proxy Authorization Required"};
inline const Info RequestTimeout{408, "Request Timeout"};
inline const Info Conflict{409, "Conflict"};
inline const Info Gone{410, "Gone"};
inline const Info LengthRequired{411, "Length Required"};
inline const Info PreconditionFailed{412, "Precondition Failed"};
inline const Info RequestEntityTooLarge{413, "Request Entity Too Large"};
inline const Info RequestURITooLong{414, "Request URI Too Long"};
inline const Info UnsupportedMediaType{415, "Unsuppored Media Type"};
inline const Info RequestedRangeNotSatisfiable{416, "Requested Range Not Satisfiable"};
inline const Info ExpectationFailed{417, "Expectation Failed"};
inline const Info TooManyRequests{429, "Too Many Requests"};
inline const Info InternalServerError{500, "Internal Server Error"};
inline const Info NotImplemented{501, "Not Implemented"};
inline const Info BadGateway{502, "Bad Gateway"};
inline const Info ServiceUnavailable{503, "Service Unavailable"};
inline const Info GatewayTimeout{504, "Gateway Timeout"};
inline const Info HttpVersionNotSupported{505, "HTTP Version Not Supported"};

// All of them, in the order of their codes.
inline constexpr const Info* kAll[] = {
      &Continue,
      &SwitchingProtocols,
      &Ok,
      &Created,
      &Accepted,
      &NonAuthoritativeInformation,
      &NoContent,
      &ResetContent,
      &PartialContent,
      &MultipleChoices,
      &MovedPermanently,
      &Found,
      &SeeOther,
      &NotModified,
      &UseProxy,
      &TemporaryRedirect,
      &BadRequest,
      &Unauthorized,
      &PaymentRequired,
      &Forbidden,
      &NotFound,
      &MethodNotAllowed,
      &NotAcceptable,
      &ProxyAuthorizationRequired,
      &RequestTimeout,
      &Conflict,
      &Gone,
      &LengthRequired,
      &PreconditionFailed,
      &RequestEntityTooLarge,
      &RequestURITooLong,
      &UnsupportedMediaType,
      &RequestedRangeNotSatisfiable,
      &ExpectationFailed,
      &TooManyRequests,
      &InternalServerError,
      &NotImplemented,
      &BadGateway,
      &ServiceUnavailable,
      &GatewayTimeout,
      &HttpVersionNotSupported,
};

// Whether an answer can have a body. Behind the head of any other comes the next answer.
inline bool AllowsBody(int32_t code) {
   // False for 1xx, 204 and 304; 205 gives true. An answer to HEAD has no body either, which the
   // code alone can't tell, so a caller has to take the method into account as well.
   return code >= 200 && code != NoContent.code && code != NotModified.code;
}

// The constant of a code. GetInfo throws NotFoundException when there is none, FindInfo answers
// null.
TARVEX_API const Info& GetInfo(int32_t code);
// Lets a caller handle a code without a constant, such as 306, without an exception.
TARVEX_API const Info* FindInfo(int32_t code);

// Prints a status as: HTTP Status:404 'Not Found'
class TARVEX_API Formatter : public PrintFormatter {
public:
   // Keeps a pointer, so info must outlive the formatter, as the constants above do while the
   // program runs.
   explicit Formatter(const Info& info);
   static void Format(Writer* writer, const FormatValue& value, const char* format);
};

}  // namespace Tarvex::Http::ResponseCode
