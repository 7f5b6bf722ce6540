/*
 * Collects the bytes of an HTTP response until its final head is complete, and skips interim heads
 * on the way.
 */
#include "tarvex/http/client/response_head_reader.h"

#include <cstring>

namespace Tarvex::Http {

void ResponseHeadReader::Restart() {
   _scanner.emplace(HeadScanner::Kind::kResponse, kMaxLength);
}

ResponseHeadReader::Result ResponseHeadReader::Received(int32_t count) {
   _received += count;
   _totalReceived += count;
   for (;;) {
      const char* const next = _buffer + _scanned;
      const size_t taken = _scanner->Feed(next, _received - _scanned);
      if (memchr(next, 0, taken)) {
         return Result::kZeroByte;
      }
      _scanned += static_cast<int32_t>(taken);
      if (!_scanner->IsComplete()) {
         // The total also counts skipped heads, so a server can't go on sending interim ones
         // forever.
         return _scanner->IsTooLong() || _totalReceived > kMaxTotal ? Result::kTooLong
                                                                    : Result::kIncomplete;
      }
      _header.Parse(_buffer, _scanned);
      if (!_header.IsInterim()) {
         return Result::kComplete;
      }
      // With 300 bytes received and an interim head of 100, the other 200 move to the front and
      // are scanned anew.
      _received -= _scanned;
      memmove(_buffer, _buffer + _scanned, _received);
      _scanned = 0;
      _header = ResponseHeader();
      Restart();
   }
}

}  // namespace Tarvex::Http
