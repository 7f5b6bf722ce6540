#include "tarvex/http/server/response_impl.h"

#include <algorithm>
#include <charconv>

#include "tarvex/core/thread_pool.h"
#include "tarvex/http/message/header_text.h"
#include "tarvex/http/message/http_date.h"
#include "tarvex/http/server/http_connection.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/session/session.h"
#include "tarvex/stream/stream_control.h"
#include "tarvex/system/clock.h"

namespace Tarvex::Http {

using Service::Logger;
using Service::LogTo;
using System::Stream;
using System::Synchronized;

namespace {

constexpr char kConnection[] = "Connection";

// The line of the current second, which most responses share.
std::string_view GetDateLine() {
   thread_local int64_t second = -1;
   thread_local std::string line;
   const System::DateTime now = System::GetUtcDateTime();
   if (const int64_t current = now.GetUtcTime() / 1'000'000; current != second) {
      line = ASPrint("Date: %1\r\n", HttpDateFormatter(now));
      second = current;
   }
   return line;
}

template <typename Number>
void AppendNumber(std::string& out, Number number, int base = 10) {
   char digits[24];
   char* const end = std::to_chars(digits, std::end(digits), number, base).ptr;
   std::transform(digits, end, digits, Ascii_ToUpper);
   out.append(digits, end);
}

}  // namespace

ResponseImpl::ResponseImpl(HttpConnection* connection, RequestImpl* request,
                           const ClientTraits& traits)
      : _connection(connection),
        _request(request),
        _stream(connection->GetStream()),
        _traits(traits),
        _isHead(request->GetMethod() == HTTP_METHOD_HEAD),
        _blockSize(GetBufferSize() - kBufferReserve) {
   _header.Clear();
}

ResponseImpl::~ResponseImpl() {
   if (_state != State::kCompleted) {
      // Nobody can end it any more.
      _connection->Abandon();
   }
   if (_session) {
      _session->RemoveLease();
   }
}

void ResponseImpl::RequireHeadNotSent() const {
   if (_state != State::kPending) {
      throw IOException("Header already sent to client.");
   }
}

void ResponseImpl::RequireResettable() const {
   if (_state != State::kPending) {
      throw IOException("Data already transmitted; cannot reset.");
   }
}

void ResponseImpl::AddCookie(Cookie* cookie) {
   CheckHeaderText(cookie->ToString());
   const Synchronized lock(this);
   RequireHeadNotSent();
   _header.AddCookie(cookie);
}

void ResponseImpl::SetCookie(Cookie* cookie) {
   CheckHeaderText(cookie->ToString());
   const Synchronized lock(this);
   RequireHeadNotSent();
   _header.RemoveCookies(cookie->GetName());
   _header.AddCookie(cookie);
}

void ResponseImpl::SetField(const std::string& name, const std::string& value) {
   CheckHeaderText(name);
   CheckHeaderText(value);
   int64_t length = 0;
   if (Ascii_EqualIgnoringCase(name, "Content-Length")) {
      const auto parsed = std::from_chars(value.data(), value.data() + value.size(), length);
      if (parsed.ec != std::errc() || parsed.ptr != value.data() + value.size() || length < 0) {
         throw InvalidArgumentException("Content-Length is not a length");
      }
      SetContentLength(length);
      return;
   }
   const Synchronized lock(this);
   RequireHeadNotSent();
   // How the body is framed is decided here.
   if (!Ascii_EqualIgnoringCase(name, "Transfer-Encoding")) {
      _header.SetField(name, value);
   }
}

void ResponseImpl::SetKeepAlive(bool keepAlive) {
   LogTo(_connection->GetLogger(), Logger::kTrivia, "HTTP Response: SetKeepAlive(%1)", keepAlive);
   const Synchronized lock(this);
   RequireHeadNotSent();
   _header.SetField(kConnection, keepAlive ? "Keep-Alive" : "close");
}

void ResponseImpl::SetCacheable(bool cacheable) {
   const Synchronized lock(this);
   RequireHeadNotSent();
   if (cacheable) {
      _header.RemoveField("Cache-Control");
   } else {
      _header.SetField("Cache-Control", "no-cache");
   }
}

void ResponseImpl::SetContentType(const std::string& type, const std::string& charset) {
   SetField("Content-Type", charset.empty() ? type : type + "; charset=" + charset);
}

void ResponseImpl::SetContentLength(int64_t length) {
   RequireHeadNotSent();
   LogTo(_connection->GetLogger(), Logger::kTrivia, "HTTP Response: Setting Content-Length: %1",
         length);
   _announced = length;
}

void ResponseImpl::SetStatus(const ResponseCode::Info& status) {
   CheckHeaderText(status.reason);
   _status = status;
}

void ResponseImpl::SetSession(Session* session) {
   if (_session == session) {
      return;
   }
   if (session) {
      session->AddLease();
   }
   const Ref<Session> old = std::exchange(_session, Ref<Session>(session));
   if (old) {
      old->RemoveLease();
   }
}

void ResponseImpl::Reset() {
   RequireResettable();
   _status = ResponseCode::Ok;
   _announced = -1;
   _bodyBytes = 0;
   _block.clear();
}

void ResponseImpl::ResetToError() {
   Reset();
   _status = ResponseCode::InternalServerError;
}

void ResponseImpl::ResetToErrorAndClose() {
   ResetToError();
   SetKeepAlive(false);
}

void ResponseImpl::SendError(const ResponseCode::Info& status, const std::string& text) {
   RequireHeadNotSent();
   Reset();
   SetKeepAlive(false);
   SetStatus(status);
   SetContentType("text/plain", "utf-8");
   Write(text.data(), static_cast<int32_t>(text.size()));
   Complete();
}

void ResponseImpl::SendEmpty(const ResponseCode::Info& status, const char* field,
                             const std::string& value) {
   CheckHeaderText(value);
   Reset();
   SetKeepAlive(false);
   SetStatus(status);
   SetField(field, value);
   Complete();
}

void ResponseImpl::Redirect(const std::string& location) {
   RequireHeadNotSent();
   SendEmpty(ResponseCode::SeeOther, "Location", location);
}

void ResponseImpl::SendUnauthorized(const std::string& realm) {
   SendEmpty(ResponseCode::Unauthorized, "WWW-Authenticate", "Basic realm=\"" + realm + "\"");
}

void ResponseImpl::SendContinue() {
   if (_state != State::kPending) {
      throw IOException("Cannot send continue -- not in state where output is valid.");
   }
   _connection->SetWriteTimeout(IsAuthenticated());
   constexpr std::string_view kText = "HTTP/1.1 100 Continue\r\n\r\n";
   _stream->Write(kText.data(), kText.size());
   _request->ContinueSent();
}

bool ResponseImpl::IsResponseComplete() {
   return _state == State::kLastBlockSent || _state == State::kCompleted ||
          _state == State::kFailed;
}

bool ResponseImpl::IsAuthenticated() {
   Ref<SessionAuthData> data;
   if (!_isAuthenticated && _session) {
      _session->GetAuthData(data);
   }
   return _isAuthenticated || data;
}

void ResponseImpl::RequireWritable(int64_t length) {
   if (IsResponseComplete()) {
      throw IOException("response has been sent already and completed; cannot write more");
   }
   const int64_t limit = _connection->GetConfig().maxBufferedResponseBytes;
   if (_traits.NeedsContentLength && _announced < 0 && !_isHead && _bodyBytes + length > limit) {
      LogTo(_connection->GetLogger(), Logger::kWarning,
            "Response body length exceeds configured maximum, %1, for a client  that requires "
            "Content-Length",
            limit);
      throw IOException("Write would exceeded maximum buffered response size");
   }
}

int64_t ResponseImpl::TakeIntoBlock(const char* data, int64_t length) {
   if (_announced >= 0) {
      length =
            std::min(length, _announced - _bodyBytes);  // more would be read as the next response
   }
   if (!_isHead) {
      if (!_traits.NeedsContentLength || _announced >= 0) {
         length = std::min(length, static_cast<int64_t>(_blockSize - _block.size()));
      }
      _block.append(data, static_cast<size_t>(length));
   }
   _bodyBytes += length;
   return length;
}

// What begins here ends in SendLastBlock, also when nothing was written.
std::string_view ResponseImpl::BuildBlock(bool last) {
   const Synchronized lock(this);
   if (!_isTimeoutSet) {
      _connection->SetWriteTimeout(IsAuthenticated());
      _isTimeoutSet = true;
   }
   _wire.clear();
   const bool withHead = _state == State::kPending;
   if (withHead) {
      const bool isChunked = !last && _traits.UnderstandsChunking && _announced < 0;
      bool canKeepAlive = _traits.CanKeepAlive && !_request->EndsConnection();
      std::string connection;
      if (!last && !isChunked) {
         canKeepAlive = canKeepAlive && _announced >= 0;
         _header.SetField(kConnection, canKeepAlive ? "Keep-Alive" : "close");
      } else if (!canKeepAlive || !_header.GetField(kConnection, connection)) {
         _header.SetField(kConnection, canKeepAlive ? "Keep-Alive" : "close");
      }
      if (isChunked) {
         _header.SetField("Transfer-Encoding", "chunked");
      }
      AppendHead(last);
      _state = isChunked ? State::kChunked : State::kPlain;
      if (last && _block.size() > _blockSize) {
         return _wire;  // the long body follows by itself
      }
   }
   if (_state == State::kChunked && !_block.empty()) {
      AppendNumber(_wire, _block.size(), 16);
      _wire += "\r\n";
   } else if (!withHead && _state == State::kPlain) {
      std::swap(_wire, _block);
      return _wire;
   }
   _wire += _block;
   if (_state == State::kChunked) {
      _wire += _block.empty() ? "" : "\r\n";
      _wire += last ? "0\r\n\r\n" : "";
   }
   _block.clear();
   return _wire;
}

void ResponseImpl::AppendHead(bool last) {
   _wire += "HTTP/1.1 ";
   AppendNumber(_wire, _status.code);
   _wire += ' ';
   _wire += _status.reason;
   _wire += "\r\n";
   _wire += GetDateLine();
   for (const Ref<Cookie>& cookie : _header.GetCookies()) {
      _wire += "Set-Cookie: " + cookie->ToString() + "\r\n";
   }
   _header.AppendFields(_wire);
   // An answer to HEAD has the length that the body would have. Else only what comes counts.
   if (last && !(_isHead && _announced >= 0)) {
      _announced = _bodyBytes;
   }
   if (_announced >= 0) {
      _wire += "Content-Length: ";
      AppendNumber(_wire, _announced);
      _wire += "\r\n";
   }
   _wire += "\r\n";
}

void ResponseImpl::Write(const char* data, int32_t length) {
   RequireWritable(length);
   while (length > 0) {
      const auto taken = static_cast<int32_t>(TakeIntoBlock(data, length));
      data += taken;
      length -= taken;
      if (IsAnnouncedLengthReached()) {
         LogTo(_connection->GetLogger(), Logger::kVerbose,
               "HTTP Response: Auto-completing at %1/%2 bytes", _bodyBytes, _announced);
         SendLastBlock();
         return;
      }
      if (length > 0) {
         const std::string_view block = BuildBlock(false);
         _stream->Write(block.data(), static_cast<int32_t>(block.size()));
      }
   }
}

void ResponseImpl::Flush() {
   const bool isHeld = _traits.NeedsContentLength && _announced < 0;
   if (!_isHead && !isHeld && !IsResponseComplete() && !_block.empty()) {
      const std::string_view block = BuildBlock(false);
      _stream->Write(block.data(), static_cast<int32_t>(block.size()));
   }
}

void ResponseImpl::Complete() {
   LogTo(_connection->GetLogger(), Logger::kTrivia, "HTTP Response: Complete (processed %1 bytes)",
         _bodyBytes);
   if (_state == State::kFailed) {
      throw IOException("Cannot complete -- response is in error state");
   }
   if (!IsResponseComplete()) {
      SendLastBlock();
   }
}

void ResponseImpl::Close() {
   if (!IsResponseComplete()) {
      _state = State::kCompleted;
      _connection->Abandon();
   }
}

void ResponseImpl::AsyncWrite(const char* data, int64_t length, const WriteCallback& callback) {
   RequireWritable(length);
   _callback = callback;
   _data = data;
   _left = length;
   _isInCall = true;
   ContinueWrite();
}

bool ResponseImpl::Send(std::string_view data, bool isBody) {
   while (!data.empty()) {
      constexpr size_t kMost = 1 << 30;
      const auto length = static_cast<int32_t>(std::min(data.size(), kMost));
      const int32_t written = System::TryWrite(_stream.Get(), data.data(), length);
      if (written > 0) {
         data.remove_prefix(static_cast<size_t>(written));
         if (isBody) {
            _data += written;
            _left -= written;
            _bodyBytes += written;
         }
         continue;
      }
      _isInCall = false;  // what follows completes on the pool
      const Ref<ResponseImpl> self(this);
      _stream->AsyncWrite(
            data.data(), length,
            [self, rest = data.substr(static_cast<size_t>(length)), isBody, length](
                  Stream*, Exception* exception) {
               if (!exception && !rest.empty() && !isBody && !self->Send(rest, false)) {
                  return;
               }
               self->OnSent(exception, isBody ? length : 0);
            });
      return false;
   }
   return true;
}

void ResponseImpl::OnSent(Exception* exception, int64_t bodyBytes) {
   if (exception) {
      _state = State::kFailed;
      FinishWrite(exception);
      return;
   }
   _data += bodyBytes;
   _left -= bodyBytes;
   _bodyBytes += bodyBytes;
   ContinueWrite();
}

// Goes on until something has to wait, or all is done: also after the last block.
void ResponseImpl::ContinueWrite() {
   while (_state != State::kLastBlockSent) {
      if (_left > 0 && !IsAnnouncedLengthReached()) {
         if (_state == State::kPlain && _block.empty() && !_isHead) {
            // With the head gone, the caller's data go as they are.
            const int64_t length =
                  _announced >= 0 ? std::min(_left, _announced - _bodyBytes) : _left;
            if (!Send({_data, static_cast<size_t>(length)}, true)) {
               return;
            }
            continue;
         }
         const int64_t taken = TakeIntoBlock(_data, _left);
         _data += taken;
         _left -= taken;
         if (_left > 0 && !IsAnnouncedLengthReached() && !Send(BuildBlock(false), false)) {
            return;
         }
      } else if (IsAnnouncedLengthReached()) {
         LogTo(_connection->GetLogger(), Logger::kVerbose,
               "HTTP Response: Auto-completing at %1/%2 bytes", _bodyBytes, _announced);
         SendLastBlock();
         return;
      } else {
         FinishWrite(nullptr);
         return;
      }
   }
   // A long body comes behind its head.
   if (!_block.empty()) {
      _wire = std::exchange(_block, std::string());
      if (!Send(_wire, false)) {
         return;
      }
   }
   EndResponse();
}

void ResponseImpl::SendLastBlock() {
   const std::string_view block = BuildBlock(true);
   _state = State::kLastBlockSent;
   if (Send(block, false)) {
      ContinueWrite();
   }
}

void ResponseImpl::EndResponse() {
   const bool isShort = _announced > _bodyBytes && !_isHead;
   const bool close = isShort || !_header.IsConnectionKeepAlive();
   const bool isAuthenticated = IsAuthenticated();
   _state = State::kCompleted;
   // The next request may begin, and end, before this returns.
   _connection->ResponseCompleted(_request.Get(), close, isAuthenticated);
   FinishWrite(nullptr);
}

void ResponseImpl::FinishWrite(Exception* exception) {
   if (!_callback) {
      return;
   }
   const Ref<ResponseImpl> self(this);
   if (_isInCall) {
      _isInCall = false;
      System::GetThreadPoolOrApps()->GetIoQueue()->Post([self] { self->FinishWrite(nullptr); });
      return;
   }
   // It may start the next write, or release the last reference.
   const WriteCallback callback = std::exchange(_callback, nullptr);
   callback(this, exception);
}

}  // namespace Tarvex::Http
