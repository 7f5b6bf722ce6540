/*
 * Hands out a request's body from the connection's buffer, without the framing of chunks, and
 * keeps count of the data still to come.
 */
#include "tarvex/http/server/request_body.h"

#include <algorithm>

#include "tarvex/core/exception.h"

namespace Tarvex::Http {

RequestBody::RequestBody(const RequestHeader& head, InputBuffer input) : _input(std::move(input)) {
   constexpr uint32_t kLongestSizeLine = 512;
   if (head.IsChunked()) {
      _decoder.emplace(kLongestSizeLine);
   } else {
      // A length below 0 counts as no body. Cast as it is, -1 would become 2^64 - 1, which is
      // kUnknown.
      _left = static_cast<uint64_t>(std::max<int64_t>(head.GetContentLength(), 0));
   }
}

size_t RequestBody::Take(char* out, size_t length) {
   if (_decoder) {
      _input.Consume(_decoder->ReadFraming(_input.GetData()));
      if (_decoder->GetFault() != ChunkDecoder::Fault::kNone) {
         throw Exception("Malformed chunk header");
      }
   }
   const size_t count = _input.Take(out, std::min<uint64_t>(length, GetDataLeft()));
   Skip(count);
   return count;
}

void RequestBody::Skip(uint64_t count) {
   if (_decoder) {
      _decoder->SkipData(count);
   } else {
      // A count above _left would wrap it round to a huge length.
      _left -= count;
   }
}

}  // namespace Tarvex::Http
