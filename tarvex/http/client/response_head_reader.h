#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "tarvex/http/message/head_scanner.h"
#include "tarvex/http/message/header.h"

namespace Tarvex::Http {

// Collects the head of a response from bytes that arrive in any pieces. Interim responses are
// passed over, unless they do not end. Read into GetSpace, then tell how much came.
class ResponseHeadReader {
public:
   static constexpr int32_t kMaxLength = 8192;
   static constexpr int64_t kMaxTotal = 1 << 20;  // interim responses included

   enum class Result {
      kIncomplete,
      kComplete,
      kTooLong,
      kZeroByte,
   };

   ResponseHeadReader() { Restart(); }

   // The whole buffer, for other uses before the first byte is received.
   char* GetBuffer() { return _buffer; }
   char* GetSpace() { return _buffer + _received; }
   int32_t GetSpaceLeft() const { return kMaxLength - _received; }

   // Throws what the parser throws.
   Result Received(int32_t count);
   int64_t GetTotalReceived() const { return _totalReceived; }

   // Of the complete head.
   ResponseHeader& GetHeader() { return _header; }
   // What came behind it.
   std::string_view GetRest() const {
      return {_buffer + _scanned, static_cast<size_t>(_received - _scanned)};
   }

private:
   void Restart();

   std::optional<HeadScanner> _scanner;
   ResponseHeader _header;
   int64_t _totalReceived = 0;
   int32_t _received = 0;
   int32_t _scanned = 0;
   char _buffer[kMaxLength];
};

}  // namespace Tarvex::Http
