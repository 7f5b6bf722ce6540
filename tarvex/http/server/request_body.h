#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>

#include "tarvex/http/message/chunk_decoder.h"
#include "tarvex/http/server/input_buffer.h"
#include "tarvex/http/server/request_head.h"

namespace Tarvex::Http {

// Where the body of a request stands in the bytes of its connection. Knows no connection: whoever
// reads one takes what is in the buffer, and when that is used up reads either data, at most
// GetDataLeft bytes and wherever they are wanted, or more bytes for the buffer.
class RequestBody {
public:
   static constexpr uint64_t kUnknown = std::numeric_limits<uint64_t>::max();
   // A body that nobody wants is read and thrown away, to keep the connection, unless its length is
   // known to be more than this.
   static constexpr uint64_t kMostDiscarded = 65'536;

   RequestBody(const RequestHeader& head, InputBuffer input);

   // Takes data from the buffer. Throws when the framing is wrong: nobody knows then where the next
   // request begins.
   size_t Take(char* out, size_t length);
   // The data that may be read directly, once Take has given none.
   uint64_t GetDataLeft() const { return _decoder ? _decoder->GetDataLeft() : _left; }
   void Skip(uint64_t count);
   bool IsComplete() const { return _decoder ? _decoder->IsComplete() : _left == 0; }
   // Of the whole rest; kUnknown for chunks.
   uint64_t GetLength() const { return IsComplete() ? 0 : _decoder ? kUnknown : _left; }

   // What is in it behind the body belongs to the next request.
   InputBuffer& GetInput() { return _input; }

private:
   InputBuffer _input;
   std::optional<ChunkDecoder> _decoder;
   uint64_t _left = 0;
};

}  // namespace Tarvex::Http
