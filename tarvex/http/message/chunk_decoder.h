#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Tarvex::Http {

// Follows the framing of a chunked body, in bytes that arrive in any pieces. It copies and keeps
// none of them.
//
// Who wants the data alone reads framing until data is due, then takes that much from wherever it
// stands:
//
//    input.remove_prefix(decoder.ReadFraming(input));
//    if (decoder.GetDataLeft() > 0) {
//       // Up to that many of the next bytes are data.
//       decoder.SkipData(count);
//    }
//
// Who passes the body on unchanged only asks `Follow` where it ends.
//
// Sizes stay below 2^63 and have digits, then only blanks, an extension or the line's end. Every
// line ends with CR LF, and so does the data of every chunk.
class ChunkDecoder {
public:
   // The most bytes of a size line, and of all lines behind the last chunk.
   static constexpr uint32_t kMaxSizeLine = 8192;
   static constexpr uint32_t kMaxTrailers = 20480;

   enum class Fault {
      kNone,
      kSize,      // of a chunk
      kTerminal,  // data that is not followed by CR LF
      kTrailer,
   };

   explicit ChunkDecoder(uint32_t maxSizeLine = kMaxSizeLine, uint32_t maxTrailers = kMaxTrailers)
         : _maxSizeLine(maxSizeLine), _maxTrailers(maxTrailers) {}

   // Takes framing up to the next data, the end of the body or a fault. Returns the number of bytes
   // taken: all of them when more are needed.
   size_t ReadFraming(std::string_view input);
   // The data of the current chunk that is still to come.
   uint64_t GetDataLeft() const { return _state == State::kData ? _size : 0; }
   // At most as much as is left.
   void SkipData(uint64_t count);

   // Takes framing and data. Returns the number of bytes that belong to the body.
   size_t Follow(std::string_view input);

   // Where the body breaks off, should nothing more come.
   bool IsAtTerminal() const {
      return _state == State::kTerminal || _state == State::kTerminalLineFeed;
   }
   bool IsBehindLastChunk() const {
      return _state >= State::kTrailerStart && _state < State::kComplete;
   }

   // Whether the last byte of the body, its closing empty line included, has been taken.
   bool IsComplete() const { return _state == State::kComplete; }
   // Nothing is taken after a fault.
   Fault GetFault() const { return _fault; }

private:
   enum class State : uint8_t {
      kSizeStart,
      kSizeDigits,
      kSizeBlanks,
      kExtension,
      kSizeLineFeed,
      kData,
      kTerminal,
      kTerminalLineFeed,
      kTrailerStart,
      kTrailer,
      kTrailerLineFeed,
      kLastLineFeed,
      kComplete,
      kFailed,
   };

   State Next(char c);
   State AfterSize(char c);
   State Fail(Fault fault);

   uint64_t _size = 0;
   uint32_t _lineLength = 0;  // of the size line, or of all trailers
   const uint32_t _maxSizeLine;
   const uint32_t _maxTrailers;
   State _state = State::kSizeStart;
   Fault _fault = Fault::kNone;
};

}  // namespace Tarvex::Http
