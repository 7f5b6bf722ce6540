#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "tarvex/http/client/client_response.h"
#include "tarvex/http/client/connection_pool.h"
#include "tarvex/http/client/response_head_reader.h"
#include "tarvex/http/message/chunk_decoder.h"
#include "tarvex/http/message/header.h"

namespace Tarvex::Http {

class ClientResponseImpl : public ObjectImpl, public virtual ClientResponse {
public:
   // Where a response comes from, and where its connection goes.
   struct Source {
      Ref<System::Stream> stream;
      Ref<HttpConnectionPool> pool;  // null: whoever holds the stream keeps it
      Ref<ConnectionSpec> spec;      // may be null
   };

   // `rest` is what was read behind the head, at most 8,192 bytes.
   ClientResponseImpl(Source source, ResponseHeader&& header, bool requestWasHead,
                      std::string_view rest);

   const ResponseCode::Info& GetStatus() override { return _header.GetStatus(); }
   bool GetField(const std::string& name, std::string& value) override {
      return _header.GetField(name, value);
   }
   int32_t Read(char* buffer, int32_t length) override;
   void Close() override;

protected:
   void FinalDecRef() override;

private:
   // The numbers stand in the log.
   enum class State : int32_t {
      kBadStream = 0,     // a read has failed, and so will all others
      kEndedUnclean = 1,  // the connection cannot be used again
      kEndedClean = 2,
      kReading = 3,
   };

   static constexpr int32_t kBufferSize = 8192;

   int32_t ReadLength(char* buffer, int32_t length);
   int32_t ReadUntilClose(char* buffer, int32_t length);
   int32_t ReadChunked(char* buffer, int32_t length);
   // Takes input up to the end of the body or of the buffer, which may be the same memory. Returns
   // the length of the data.
   int32_t DecodeChunks(std::string_view& input, char* buffer, int32_t length);
   int32_t ReadChunkBytes(char* buffer, int32_t length);
   [[noreturn]] void ThrowChunkFault() const;
   // Gives buffered bytes first. Returns 0 at the end of the stream.
   int32_t ReadSome(char* buffer, int32_t length);
   void EndBody();
   bool AllowsReuse(ConnectionSpec* spec);
   std::string Describe(const char* text) const;

   Source _source;
   ResponseHeader _header;
   BodyFraming _framing;
   State _state = State::kReading;
   int64_t _remaining = 0;                                         // of a body with a length
   ChunkDecoder _chunks{ChunkDecoder::kMaxSizeLine, kBufferSize};  // no more of trailers
   size_t _framingLength = 0;                                      // since the last data
   // Read ahead, not yet given out.
   int32_t _position = 0;
   int32_t _count = 0;
   char _buffer[kBufferSize];
};

// The response that a complete head begins. Its cookies go to the store, which may be null.
void MakeClientResponse(ClientResponseImpl::Source source, ResponseHeadReader& head,
                        bool requestWasHead, CookieStore* store, Ref<ClientResponse>& out);

}  // namespace Tarvex::Http
