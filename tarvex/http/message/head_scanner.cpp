/*
 * Takes received bytes line by line up to the first empty line, and keeps the line's length and
 * last byte between calls, so that a CR and its LF may arrive apart.
 */
#include "tarvex/http/message/head_scanner.h"

#include <algorithm>
#include <cstring>

#include "tarvex/http/message/exceptions.h"

namespace Tarvex::Http {

size_t HeadScanner::Feed(const char* data, size_t length) {
   const char* next = data;
   const char* const end = data + std::min(length, _limit - _length);
   while (!_complete && next != end) {
      const auto* const lineFeed = static_cast<const char*>(memchr(next, '\n', end - next));
      const char* const stop = lineFeed ? lineFeed : end;
      if (stop != next) {
         _last = stop[-1];
         _lineLength += stop - next;
      }
      _length += stop - next;
      next = stop;
      if (!lineFeed) {
         break;
      }
      // _last may still hold the CR of the line before, hence the check of _lineLength: in
      // "\r\n\n" the second LF has no CR.
      const size_t returns = _lineLength > 0 && _last == '\r' ? 1 : 0;
      if (returns == 0 && _kind != Kind::kOddResponse) {
         throw MalformedHeaderException("Line feed without carriage return");
      }
      ++_length;
      ++next;
      if (_lineLength == returns) {
         // Only empty lines have come so far: with "\r\n\r\nGET" the leading length becomes 2,
         // then 4.
         if (_kind == Kind::kRequest && _length == _leadingLength + 2) {
            _leadingLength = _length;
         } else {
            _complete = true;
         }
      }
      _lineLength = 0;
   }
   return next - data;
}

}  // namespace Tarvex::Http
