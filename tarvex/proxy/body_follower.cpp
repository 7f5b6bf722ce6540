#include "tarvex/proxy/body_follower.h"

#include <algorithm>
#include <limits>

#include "tarvex/core/print_formatter.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

constexpr uint32_t kMaxSizeLine = 10240;
// Trailers are passed on, not kept, so their length is the receiver's business.
constexpr uint32_t kMaxTrailers = std::numeric_limits<uint32_t>::max();

std::string DescribeFault(ChunkDecoder::Fault fault, char character) {
   if (fault == ChunkDecoder::Fault::kTerminal) {
      return "Chunk data does not end where its header says";
   }
   if (fault == ChunkDecoder::Fault::kTrailer) {
      return "Invalid trailer line";
   }
   if (Ascii_HexValue(character) >= 0) {
      return "Header line too long";
   }
   return ASPrint("Encountered unexpected character '%1', expected chunk header",
                  std::string(1, character));
}

}  // namespace

void BodyFollower::Start(const BodyFraming& framing) {
   _chunks.reset();
   _left = 0;
   if (framing.kind == BodyFraming::Kind::kChunked) {
      _chunks.emplace(kMaxSizeLine, kMaxTrailers);
   } else if (framing.kind == BodyFraming::Kind::kLength) {
      _left = framing.length;
   } else if (framing.kind == BodyFraming::Kind::kUntilClose) {
      _left = std::numeric_limits<uint64_t>::max();
   }
}

size_t BodyFollower::Follow(std::string_view received) {
   if (_chunks) {
      const size_t taken = _chunks->Follow(received);
      if (IsBroken() && taken < received.size()) {
         _faultText = DescribeFault(_chunks->GetFault(), received[taken]);
      }
      return taken;
   }
   const size_t taken = std::min<uint64_t>(_left, received.size());
   _left -= taken;
   return taken;
}

bool BodyFollower::IsComplete() const {
   return _chunks ? _chunks->IsComplete() : _left == 0;
}

}  // namespace Tarvex::Http
