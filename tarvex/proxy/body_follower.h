#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "tarvex/http/message/chunk_decoder.h"
#include "tarvex/http/message/header.h"

namespace Tarvex::Http {

// Finds the end of a body, of a request or an answer, in bytes that arrive in any pieces. Changes
// and keeps none of them.
class BodyFollower {
public:
   void Start(const BodyFraming& framing);

   // Returns how many of the bytes belong to the body. Fewer than given: the others belong to the
   // next message, or the body is broken there.
   size_t Follow(std::string_view received);

   // Never, for a body that ends with the connection.
   bool IsComplete() const;
   // Whether chunks are not what they have to be, which the text explains for the log. Nothing can
   // tell then where the next message begins: close the connection.
   bool IsBroken() const { return _chunks && _chunks->GetFault() != ChunkDecoder::Fault::kNone; }
   const std::string& GetFaultText() const { return _faultText; }

private:
   uint64_t _left = 0;
   std::optional<ChunkDecoder> _chunks;
   std::string _faultText;
};

}  // namespace Tarvex::Http
