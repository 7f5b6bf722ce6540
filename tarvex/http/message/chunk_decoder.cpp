/*
 * Steps through the framing of a chunked body one byte at a time. `ReadFraming` feeds bytes to
 * `Next`, which decides the new `_state`, until data is due or the body has ended or failed.
 * `SkipData` then counts `_size` down and returns to framing at zero, and `Follow` alternates the
 * two over one input. All progress is in the members, so a call may stop at any byte and the next
 * one resumes there.
 */
#include "tarvex/http/message/chunk_decoder.h"

#include <algorithm>

#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

size_t ChunkDecoder::ReadFraming(std::string_view input) {
   size_t taken = 0;
   while (taken < input.size() && _state != State::kData && _state != State::kComplete &&
          _state != State::kFailed) {
      _state = Next(input[taken]);
      // The byte that causes a fault is not counted as taken.
      taken += _state == State::kFailed ? 0 : 1;
   }
   return taken;
}

void ChunkDecoder::SkipData(uint64_t count) {
   // A count above what is left would wrap the unsigned size. At zero it is ready for the next
   // chunk's digits, which are shifted in without a reset.
   _size -= count;
   if (_size == 0 && _state == State::kData) {
      _state = State::kTerminal;
   }
}

size_t ChunkDecoder::Follow(std::string_view input) {
   size_t taken = ReadFraming(input);
   while (GetDataLeft() > 0 && taken < input.size()) {
      const size_t data = std::min<uint64_t>(GetDataLeft(), input.size() - taken);
      SkipData(data);
      taken += data;
      taken += ReadFraming(input.substr(taken));
   }
   return taken;
}

ChunkDecoder::State ChunkDecoder::Next(char c) {
   // Relies on the order of `State`: the states that read trailers begin at `kTrailerStart`.
   const bool inTrailers = _state >= State::kTrailerStart;
   if (++_lineLength > (inTrailers ? _maxTrailers : _maxSizeLine)) {
      return Fail(inTrailers ? Fault::kTrailer : Fault::kSize);
   }
   switch (_state) {
      case State::kSizeStart:
      case State::kSizeDigits: {
         const int digit = Ascii_HexValue(c);
         if (digit < 0) {
            return _state == State::kSizeStart ? Fail(Fault::kSize) : AfterSize(c);
         }
         // Four more bits must keep the size below 2^63. 7fffffffffffffff passes, as its first 15
         // digits give 2^59 - 1; 8000000000000000 fails at its 16th digit, as the first 15 give
         // 2^59.
         if (_size >> 59 != 0) {
            return Fail(Fault::kSize);
         }
         _size = _size << 4 | static_cast<uint64_t>(digit);
         return State::kSizeDigits;
      }
      case State::kSizeBlanks:
         return AfterSize(c);
      case State::kExtension:
         return c == '\r'                ? State::kSizeLineFeed
                : c == '\n' || c == '\0' ? Fail(Fault::kSize)
                                         : State::kExtension;
      case State::kSizeLineFeed:
         // Behind the chunk of size zero the count is not reset again, so it covers all trailers
         // together.
         _lineLength = 0;
         return c != '\n' ? Fail(Fault::kSize) : _size > 0 ? State::kData : State::kTrailerStart;
      case State::kTerminal:
         return c == '\r' ? State::kTerminalLineFeed : Fail(Fault::kTerminal);
      case State::kTerminalLineFeed:
         _lineLength = 0;
         return c == '\n' ? State::kSizeStart : Fail(Fault::kTerminal);
      case State::kTrailerStart:
         if (c == '\r') {
            return State::kLastLineFeed;
         }
         [[fallthrough]];
      case State::kTrailer:
         return c == '\r'                ? State::kTrailerLineFeed
                : c == '\n' || c == '\0' ? Fail(Fault::kTrailer)
                                         : State::kTrailer;
      case State::kTrailerLineFeed:
         return c == '\n' ? State::kTrailerStart : Fail(Fault::kTrailer);
      case State::kLastLineFeed:
         return c == '\n' ? State::kComplete : Fail(Fault::kTrailer);
      case State::kData:
      case State::kComplete:
      case State::kFailed:
         break;
   }
   return _state;
}

ChunkDecoder::State ChunkDecoder::AfterSize(char c) {
   switch (c) {
      case ' ':
      case '\t':
         return State::kSizeBlanks;
      case ';':
         return State::kExtension;
      case '\r':
         return State::kSizeLineFeed;
      default:
         return Fail(Fault::kSize);
   }
}

ChunkDecoder::State ChunkDecoder::Fail(Fault fault) {
   _fault = fault;
   return State::kFailed;
}

}  // namespace Tarvex::Http
