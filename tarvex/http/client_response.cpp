#include <algorithm>
#include <cstring>

#include "tarvex/core/logger.h"
#include "tarvex/http/client_response_impl.h"
#include "tarvex/http/exceptions.h"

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
   if (_chunks.GetDataLeft() == 0) {
      ReadChunkFraming();
      if (_chunks.IsComplete()) {
         EndBody();
         return -1;
      }
   }
   const uint64_t wanted = std::min<uint64_t>(std::max(length, 0), _chunks.GetDataLeft());
   const int32_t count = ReadSome(buffer, static_cast<int32_t>(wanted));
   if (count <= 0 && length > 0) {
      throw TruncatedResponseException(
            Describe("While reading chunk, a truncated HTTP response was received"));
   }
   _chunks.SkipData(count);
   return count;
}

void ClientResponseImpl::ReadChunkFraming() {
   size_t framingLength = 0;
   for (;;) {
      const size_t taken =
            _chunks.ReadFraming({_buffer + _position, static_cast<size_t>(_count - _position)});
      _position += static_cast<int32_t>(taken);
      framingLength += taken;
      if (_chunks.GetFault() != ChunkDecoder::Fault::kNone) {
         ThrowChunkFault(framingLength);
      }
      if (_chunks.GetDataLeft() > 0 || _chunks.IsComplete()) {
         return;
      }
      _position = 0;
      _count = 0;
      _count = _source.stream->Read(_buffer, kBufferSize);
      if (_count <= 0) {
         _count = 0;
         ThrowTruncatedFraming();
      }
   }
}

void ClientResponseImpl::ThrowTruncatedFraming() const {
   if (_chunks.IsBehindLastChunk()) {
      throw TruncatedResponseException(
            "While reading last chunk, received truncated HTTP response");
   }
   throw TruncatedResponseException(Describe(
         _chunks.IsAtTerminal() ? "While reading chunk terminal, truncated HTTP response"
                                : "While determining chunk size, truncated HTTP response"));
}

void ClientResponseImpl::ThrowChunkFault(size_t framingLength) const {
   switch (_chunks.GetFault()) {
      case ChunkDecoder::Fault::kTerminal:
         throw InvalidStateException(Describe("Chunk terminals absent"));
      case ChunkDecoder::Fault::kTrailer:
         throw InvalidStateException(Describe("Invalid chunk trailer"));
      default:
         throw InvalidStateException(Describe(framingLength >= ChunkDecoder::kMaxSizeLine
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
