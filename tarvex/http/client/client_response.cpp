#include <algorithm>
#include <cstring>

#include "tarvex/core/logger.h"
#include "tarvex/http/client/client_response_impl.h"
#include "tarvex/http/client/pooled_connection.h"
#include "tarvex/http/message/exceptions.h"

namespace Tarvex::Http {

using Service::Logger;

namespace {

const Service::StaticLogger responseLog("HttpClientResponse");

}  // namespace

ClientResponseImpl::ClientResponseImpl(Source source, ResponseHeader&& header, bool requestWasHead,
                                       std::string_view rest)
      : _source(std::move(source)),
        _header(std::move(header)),
        _framing(_header.GetBodyFraming(requestWasHead)),
        _remaining(_framing.length),
        _count(static_cast<int32_t>(rest.size())) {
   memcpy(_buffer, rest.data(), rest.size());
   if (_framing.kind == BodyFraming::Kind::kNone ||
       (_framing.kind == BodyFraming::Kind::kLength && _remaining == 0)) {
      EndBody();
   }
}

std::string ClientResponseImpl::Describe(const char* text) const {
   return ASPrint("%1; %2", text, _source.stream);
}

int32_t ClientResponseImpl::Read(char* buffer, int32_t length) {
   if (_state == State::kBadStream) {
      throw InvalidStateException("Cannot read - GetState() == BAD_STREAM");
   }
   if (_state != State::kReading || !_source.stream) {
      return -1;
   }
   try {
      switch (_framing.kind) {
         case BodyFraming::Kind::kLength:
            return ReadLength(buffer, length);
         case BodyFraming::Kind::kChunked:
            return ReadChunked(buffer, length);
         default:
            return ReadUntilClose(buffer, length);
      }
   } catch (...) {
      _state = State::kBadStream;
      throw;
   }
}

int32_t ClientResponseImpl::ReadSome(char* buffer, int32_t length) {
   const int32_t buffered = std::min(_count - _position, length);
   if (buffered <= 0) {
      return length > 0 ? _source.stream->Read(buffer, length) : 0;
   }
   memcpy(buffer, _buffer + _position, buffered);
   _position += buffered;
   return buffered;
}

void ClientResponseImpl::EndBody() {
   if (_position == _count) {
      _state = State::kEndedClean;
      return;
   }
   // Whatever it is, it must not become the answer to the next request.
   Service::LogTo(responseLog, Logger::kError,
                  "Data left in internal read buffer, after end-of-response.");
   _state = State::kEndedUnclean;
}

int32_t ClientResponseImpl::ReadLength(char* buffer, int32_t length) {
   const int32_t count =
         ReadSome(buffer, static_cast<int32_t>(std::min<int64_t>(length, _remaining)));
   if (count <= 0) {
      throw TruncatedResponseException(Describe("A truncated HTTP response was received"));
   }
   _remaining -= count;
   if (_remaining == 0) {
      EndBody();
   }
   return count;
}

int32_t ClientResponseImpl::ReadUntilClose(char* buffer, int32_t length) {
   const int32_t count = ReadSome(buffer, length);
   if (count > 0) {
      return count;
   }
   _state = State::kEndedUnclean;
   return 0;
}

int32_t ClientResponseImpl::ReadChunked(char* buffer, int32_t length) {
   if (length <= 0) {
      return 0;
   }
   int32_t given = 0;
   while (given == 0 && !_chunks.IsComplete()) {
      if (_position < _count) {
         std::string_view input(_buffer + _position, _count - _position);
         given = DecodeChunks(input, buffer, length);
         _position = _count - static_cast<int32_t>(input.size());
      } else if (length < kBufferSize) {
         _position = 0;
         _count = 0;
         _count = ReadChunkBytes(_buffer, kBufferSize);
      } else {
         // Framing and data together, and the framing is closed up.
         std::string_view input(buffer, ReadChunkBytes(buffer, length));
         given = DecodeChunks(input, buffer, length);
         // Something is left only behind the end of the body, or at a fault.
         _position = 0;
         _count = static_cast<int32_t>(std::min<size_t>(input.size(), kBufferSize));
         memcpy(_buffer, input.data(), _count);
      }
   }
   if (given == 0) {
      EndBody();
      return -1;
   }
   return given;
}

int32_t ClientResponseImpl::DecodeChunks(std::string_view& input, char* buffer, int32_t length) {
   int32_t given = 0;
   while (!input.empty() && given < length && !_chunks.IsComplete()) {
      size_t taken = 0;
      if (_chunks.GetDataLeft() > 0) {
         taken = std::min<uint64_t>(std::min<size_t>(length - given, input.size()),
                                    _chunks.GetDataLeft());
         memmove(buffer + given, input.data(), taken);
         _chunks.SkipData(taken);
         _framingLength = 0;
         given += static_cast<int32_t>(taken);
      } else {
         taken = _chunks.ReadFraming(input);
         _framingLength += taken;
      }
      input.remove_prefix(taken);
      if (_chunks.GetFault() != ChunkDecoder::Fault::kNone) {
         if (given == 0) {
            ThrowChunkFault();
         }
         break;  // the next read finds it again
      }
   }
   return given;
}

int32_t ClientResponseImpl::ReadChunkBytes(char* buffer, int32_t length) {
   const int32_t count = _source.stream->Read(buffer, length);
   if (count > 0) {
      return count;
   }
   if (_chunks.IsBehindLastChunk()) {
      throw TruncatedResponseException(
            "While reading last chunk, received truncated HTTP response");
   }
   throw TruncatedResponseException(Describe(
         _chunks.GetDataLeft() > 0 ? "While reading chunk, a truncated HTTP response was received"
         : _chunks.IsAtTerminal()  ? "While reading chunk terminal, truncated HTTP response"
                                   : "While determining chunk size, truncated HTTP response"));
}

void ClientResponseImpl::ThrowChunkFault() const {
   switch (_chunks.GetFault()) {
      case ChunkDecoder::Fault::kTerminal:
         throw InvalidStateException(Describe("Chunk terminals absent"));
      case ChunkDecoder::Fault::kTrailer:
         throw InvalidStateException(Describe("Invalid chunk trailer"));
      default:
         throw InvalidStateException(Describe(_framingLength >= ChunkDecoder::kMaxSizeLine
                                                    ? "Cannot find chunk size"
                                                    : "Invalid chunk size"));
   }
}

bool ClientResponseImpl::AllowsReuse(ConnectionSpec* spec) {
   const int32_t code = GetStatus().code;
   if (code == ResponseCode::SwitchingProtocols.code || !_header.AllowsReuse()) {
      return false;
   }
   const bool asksForLogin = code == ResponseCode::Unauthorized.code ||
                             code == ResponseCode::ProxyAuthorizationRequired.code;
   return code < 400 || code > 599 || (asksForLogin && spec && spec->GetFlag());
}

void ClientResponseImpl::Close() {
   const Source source = std::exchange(_source, {});
   if (!source.stream) {
      return;
   }
   if (_state == State::kReading) {
      Service::LogTo(responseLog, Logger::kWarning,
                     "Closing Response processing in unexpected state: %1",
                     static_cast<int32_t>(_state));
   }
   if (_state != State::kEndedClean || !AllowsReuse(source.spec.Get())) {
      // Who closes first in the ordinary way keeps a port for a minute, and there are no 500 a
      // second of them.
      if (_state == State::kEndedClean &&
          GetStatus().code != ResponseCode::SwitchingProtocols.code) {
         if (auto* const pooled = dynamic_cast<HttpConnectionPoolImpl::Cnx*>(source.stream.Get())) {
            pooled->FreePortOnClose();
         } else {
            System::FreePortOnClose(source.stream.Get());
         }
      }
      source.stream->Close();
   } else if (source.pool) {
      source.pool->ReturnConnection(source.stream.Get());
   }
}

void ClientResponseImpl::FinalDecRef() {
   Close();
}

void MakeClientResponse(ClientResponseImpl::Source source, ResponseHeadReader& head,
                        bool requestWasHead, CookieStore* store, Ref<ClientResponse>& out) {
   for (const Ref<Cookie>& cookie : head.GetHeader().GetCookies()) {
      if (store) {
         store->AddCookie(cookie.Get());
      }
   }
   out = new ClientResponseImpl(std::move(source), std::move(head.GetHeader()), requestWasHead,
                                head.GetRest());
}

void CreateClientResponse(System::Stream* stream, CookieStore* store, Ref<ClientResponse>& out) {
   ResponseHeadReader head;
   for (auto result = ResponseHeadReader::Result::kIncomplete;
        result != ResponseHeadReader::Result::kComplete;) {
      const int32_t count = stream->Read(head.GetSpace(), head.GetSpaceLeft());
      if (count <= 0) {
         throw MalformedHeaderException(
               ASPrint("Remote server closed connection after %1 response bytes read",
                       head.GetTotalReceived()));
      }
      result = head.Received(count);
      if (result == ResponseHeadReader::Result::kZeroByte) {
         throw MalformedHeaderException("Invalid value 0");
      }
      if (result == ResponseHeadReader::Result::kTooLong) {
         throw MalformedHeaderException("Header was too big");
      }
   }
   MakeClientResponse({stream, nullptr, nullptr}, head, false, store, out);
}

}  // namespace Tarvex::Http
