/*
 * Carries a status that was not wanted as an exception; the message holds only the reason, and the
 * code is asked for with GetCode.
 */
#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/exception.h"
#include "tarvex/http/message/response_code.h"

namespace Tarvex::Http {

// A response whose status is not the one that was needed.
class TARVEX_API HttpException : public Exception {
public:
   explicit HttpException(const ResponseCode::Info& status)
         : Exception("HTTP error response: " + status.reason),
           _code(status.code),
           _reason(status.reason) {}
   HttpException(const HttpException&) = default;
   TARVEX_EXCEPTION_COPIES(HttpException)

   int32_t GetCode() const { return _code; }
   const std::string& GetReason() const { return _reason; }

private:
   // Copies, so the exception does not depend on how long the Info it was made from lives.
   int32_t _code;
   std::string _reason;
};

}  // namespace Tarvex::Http
