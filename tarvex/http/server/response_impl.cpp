#include "tarvex/http/server/response_impl.h"

#include <algorithm>
#include <charconv>
#include <chrono>

#include "tarvex/core/process_pool.h"
#include "tarvex/core/rare_line.h"
#include "tarvex/http/message/header_text.h"
#include "tarvex/http/message/http_date.h"
#include "tarvex/http/server/http_connection.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/session/session.h"
#include "tarvex/system/date_time.h"

namespace Tarvex::Http {

using Service::Logger;
using Service::LogTo;
using System::Stream;
using System::Synchronized;

namespace {

constexpr size_t kMostWritten = 1 << 30;  // by one call of a stream
// By one that waits: each has the whole write time-out, and a client that reads is not to lose it.
constexpr size_t kMostAwaited = 65'536;

constexpr char kConnection[] = "Connection";

constexpr char kHeadSent[] = "Header already sent to client.";
constexpr char kCannotReset[] = "Data already transmitted; cannot reset.";
constexpr char kNoContinue[] = "Cannot send continue -- not in state where output is valid.";
constexpr char kIsComplete[] = "response has been sent already and completed; cannot write more";

// Of all bodies that are held until their lengths are known.
constinit std::atomic<int64_t> heldBytes{0};

// The line of the current second, which most responses share.
std::string_view GetDateLine() {
   thread_local int64_t second = -1;
   thread_local std::string line;
   const auto now = std::chrono::system_clock::now().time_since_epoch();
   if (const int64_t current = now / std::chrono::seconds(1); current != second) {
      // Not for each response: the calendar has one lock for the whole process.
      line = ASPrint("Date: %1\r\n",
                     HttpDateFormatter(System::DateTimeFromUtc(current * 1'000'000, false)));
      second = current;
   }
   return line;
}

void CheckCookie(Cookie* cookie) {
   if (!cookie) {
      throw InvalidArgumentException("The cookie is null");
   }
   CheckHeaderText(cookie->ToString());
}

}  // namespace

ResponseImpl::ResponseImpl(HttpConnection* connection, RequestImpl* request,
                           const ClientTraits& traits)
      : _connection(connection),
        _request(request),
        _stream(connection->GetStream()),
        _framing(traits, request->GetMethod() == HTTP_METHOD_HEAD,
                 GetBufferSize() - kBufferReserve) {
   _header.Clear();
}

ResponseImpl::~ResponseImpl() {
   CountHeld(0);
   if (_state != State::kCompleted) {
      // Nobody can end it any more.
      LogNoAnswer();
      _connection->Abandon();
   }
   if (_session) {
      _session->RemoveLease();
   }
}

void ResponseImpl::LogNoAnswer() {
   if (_state == State::kFailed || _request->HasFailed() || _request->HasHostFailed() ||
       System::HasPeerEnded(_stream.Get())) {
      return;  // said elsewhere, or nobody's fault
   }
   const std::string target = _request->GetRawURI();
   static constinit Service::RareLine line;
   LogTo(_connection->GetLogger(), line.GetLevel(Logger::kWarning, Logger::kVerbose),
         "Nobody has answered %1 %2: its response was released before it was complete",
         httpMethodNames[_request->GetMethod()], target.substr(0, target.find('?')));
}

bool ResponseImpl::TakeTurn() {
   Turn turn = Turn::kFree;
   if (!_turn.compare_exchange_strong(turn, Turn::kTaken)) {
      if (turn == Turn::kTaken) {
         throw InProgressException();
      }
      return false;
   }
   if (_state == State::kCompleted || _state == State::kFailed) {
      _turn = Turn::kEnd;
      return false;
   }
   return true;
}

void ResponseImpl::EndTurn() {
   Turn turn = Turn::kTaken;
   if (_turn.compare_exchange_strong(turn, Turn::kFree) || turn == Turn::kEnd) {
      return;
   }
   _turn = Turn::kEnd;
   if (_state == State::kCompleted || _state == State::kFailed) {
      return;
   }
   try {
      CompleteInTurn();
   } catch (const std::exception& fault) {
      // Who called Complete has gone on.
      LogTo(_connection->GetLogger(), Logger::kError, "Cannot complete a response: %1",
            fault.what());
      _connection->Abandon();
   }
}

template <typename Function>
void ResponseImpl::InTurn(const char* refusal, const Function& function) {
   if (!TakeTurn()) {
      throw IOException(refusal);
   }
   try {
      function();
   } catch (...) {
      EndTurn();
      throw;
   }
   EndTurn();
}

template <typename Function>
void ResponseImpl::BeginInTurn(const Function& function) {
   try {
      function();
   } catch (...) {
      // Nobody knows how much has been written.
      _state = State::kFailed;
      _connection->Abandon();
      throw;
   }
}

void ResponseImpl::RequireHeadNotSent() const {
   if (_state != State::kPending) {
      throw IOException(kHeadSent);
   }
}

void ResponseImpl::RequireResettable() const {
   if (_state != State::kPending) {
      throw IOException(kCannotReset);
   }
}

void ResponseImpl::AddCookie(Cookie* cookie) {
   CheckCookie(cookie);
   const Synchronized lock(this);
   RequireHeadNotSent();
   _header.AddCookie(cookie);
}

void ResponseImpl::SetCookie(Cookie* cookie) {
   CheckCookie(cookie);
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
   InTurn(kHeadSent, [&] {
      RequireHeadNotSent();
      LogTo(_connection->GetLogger(), Logger::kTrivia, "HTTP Response: Setting Content-Length: %1",
            length);
      _framing.Announce(length);
   });
}

void ResponseImpl::SetStatus(const ResponseCode::Info& status) {
   CheckHeaderText(status.reason);
   const Synchronized lock(this);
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
   InTurn(kCannotReset, [&] {
      RequireResettable();
      SetStatus(ResponseCode::Ok);
      _framing.Reset();
      CountHeld(0);
   });
}

void ResponseImpl::ResetToError() {
   Reset();
   SetStatus(ResponseCode::InternalServerError);
}

void ResponseImpl::ResetToErrorAndClose() {
   ResetToError();
   SetKeepAlive(false);
}

void ResponseImpl::SendWhole(const ResponseCode::Info& status, const char* field,
                             const std::string& value, const std::string& text) {
   CheckHeaderText(status.reason);
   CheckHeaderText(value);
   InTurn(kHeadSent, [&] {
      RequireHeadNotSent();
      _framing.Reset();
      CountHeld(0);
      SetKeepAlive(false);
      SetStatus(status);
      SetField(field, value);
      WriteBody(text.data(), static_cast<int64_t>(text.size()));
      Complete();  // when this turn ends
   });
}

void ResponseImpl::Redirect(const std::string& location) {
   SendWhole(ResponseCode::SeeOther, "Location", location, "");
}

void ResponseImpl::SendUnauthorized(const std::string& realm) {
   SendWhole(ResponseCode::Unauthorized, "WWW-Authenticate",
             "Basic realm=" + QuoteHeaderText(realm), "");
}

void ResponseImpl::SendContinue() {
   InTurn(kNoContinue, [&] {
      if (_state != State::kPending) {
         throw IOException(kNoContinue);
      }
      _connection->SetWriteTimeout(IsAuthenticated());
      constexpr std::string_view kText = "HTTP/1.1 100 Continue\r\n\r\n";
      _stream->Write(kText.data(), kText.size());
      _request->ContinueSent();
   });
}

bool ResponseImpl::IsResponseComplete() {
   const Turn turn = _turn;
   return turn == Turn::kTakenBeforeEnd || turn == Turn::kEnd || _state == State::kCompleted ||
          _state == State::kFailed;
}

bool ResponseImpl::IsAuthenticated() {
   Ref<SessionAuthData> data;
   if (!_isAuthenticated && _session) {
      _session->GetAuthData(data);
   }
   return _isAuthenticated || data;
}

void ResponseImpl::CountHeld(int64_t size) {
   heldBytes += size - std::exchange(_held, size);
}

void ResponseImpl::RequireRoom(int64_t length) {
   if (!_framing.IsHeld()) {
      return;
   }
   constexpr int64_t kSmall = 65'536;  // nobody's answer fails for others' then
   constexpr int64_t kMostLargest = 4;
   const int64_t limit = _connection->GetConfig().maxBufferedResponseBytes;
   const int64_t before = _held;
   const int64_t size = _framing.GetTaken() + std::max<int64_t>(length, 0);
   CountHeld(size);
   if (size <= limit && (size <= kSmall || heldBytes / kMostLargest <= limit)) {
      return;
   }
   CountHeld(before);
   static constinit Service::RareLine line;
   LogTo(_connection->GetLogger(), line.GetLevel(Logger::kWarning, Logger::kVerbose),
         "Response body length exceeds configured maximum, %1%2, for a client  that requires "
         "Content-Length",
         limit, size <= limit ? " for each of four" : "");
   throw IOException("Write would exceeded maximum buffered response size");
}

System::Stream* ResponseImpl::GetStream() {
   if (_request->HasLostSession()) {
      _connection->Abandon();
   }
   return _stream.Get();
}

std::string_view ResponseImpl::GetNextBlock() {
   if (_state == State::kPending) {
      _connection->SetWriteTimeout(IsAuthenticated());
      const Synchronized lock(this);
      _framing.BuildHead(_status, GetDateLine(), _header,
                         _connection->IsServed() && !_request->EndsConnection());
      _state = State::kHeadSent;
   }
   return _framing.Next();
}

void ResponseImpl::Write(const char* data, int32_t length) {
   InTurn(kIsComplete, [&] {
      RequireRoom(length);
      WriteBody(data, length);
   });
}

// Waits for the client with each block but the last, which goes as that of AsyncWrite does.
void ResponseImpl::WriteBody(const char* data, int64_t length) {
   while (length > 0) {
      const int64_t taken = _framing.Take(data, length);
      data += taken;
      length -= taken;
      if (_framing.IsAnnouncedReached()) {
         AutoComplete();
         return;
      }
      if (length > 0) {
         WriteBlock();
      }
   }
}

void ResponseImpl::WriteBlock() {
   std::string_view rest = GetNextBlock();
   while (!rest.empty()) {
      const size_t length = std::min(rest.size(), kMostAwaited);
      try {
         GetStream()->Write(rest.data(), static_cast<int32_t>(length));
      } catch (...) {
         _request->Fail();
         _connection->Abandon();  // what came behind a gap would look whole
         throw;
      }
      rest.remove_prefix(length);
      if (rest.empty()) {
         rest = _framing.Next();  // a long block comes behind its head
      }
   }
}

void ResponseImpl::Flush() {
   if (!IsResponseComplete()) {
      InTurn(kIsComplete, [&] {
         if (_framing.CanFlush()) {
            WriteBlock();
         }
      });
   }
}

// During a write it only leaves word, and EndTurn goes on. The write may also fail meanwhile.
void ResponseImpl::Complete() {
   Turn turn = _turn;
   do {
      if (IsResponseComplete()) {
         return;
      }
   } while (!_turn.compare_exchange_weak(
         turn, turn == Turn::kTaken ? Turn::kTakenBeforeEnd : Turn::kEnd));
   if (turn == Turn::kFree) {
      CompleteInTurn();
   }
}

void ResponseImpl::CompleteInTurn() {
   LogTo(_connection->GetLogger(), Logger::kTrivia, "HTTP Response: Complete (processed %1 bytes)",
         _framing.GetTaken());
   SendLastBlock();
}

void ResponseImpl::Close() {
   if (!IsResponseComplete()) {
      _state = State::kCompleted;
      _connection->Abandon();
   }
}

void ResponseImpl::AsyncWrite(const char* data, int64_t length, const WriteCallback& callback) {
   if (!TakeTurn()) {
      throw IOException(kIsComplete);
   }
   try {
      RequireRoom(length);
   } catch (...) {
      EndTurn();
      throw;
   }
   BeginInTurn([&] {
      _request->AnswerBegins();
      _callback = callback ? callback : [](Response*, Exception*) {};
      _data = data;
      _left = length;
      _isInCall = true;
      ContinueWrite();
   });
}

void ResponseImpl::SendFile(Platform::FileDescriptor file) {
   if (!TakeTurn()) {
      throw IOException(kIsComplete);
   }
   BeginInTurn([&] {
      _request->AnswerBegins();
      _file = std::move(file);
      if (Send(GetNextBlock(), System::TryWriteAhead)) {
         ContinueWrite();
      }
   });
}

// Each turn sends so much at most, then others have theirs.
void ResponseImpl::ContinueFile() {
   constexpr int64_t kMostInTurn = 2 << 20;
   const int64_t length = _framing.GetDirectLength(kMostInTurn);
   const int32_t sent =
         length > 0 ? System::TrySendFile(GetStream(), _file.Get(), static_cast<int32_t>(length))
                    : -1;
   if (sent < 0) {
      ContinueFilePiece();  // goes on, or finds out what is wrong
      return;
   }
   _framing.Skip(sent);
   if (_framing.IsAnnouncedReached()) {
      AutoComplete();
      return;
   }
   // Until there is room.
   _stream->AsyncWrite(nullptr, 0, [self = Ref<ResponseImpl>(this)](Stream*, Exception* exception) {
      self->OnSent(exception, {});
   });
}

void ResponseImpl::ContinueFilePiece() {
   if (!_piece) {
      _piece = std::make_unique<FilePiece>();
   }
   std::string_view piece;
   try {
      piece = _piece->Read(_file);
   } catch (const Exception& fault) {
      LogTo(_connection->GetLogger(), Logger::kError, "Cannot send the rest of a file: %1",
            fault.what());
   }
   if (piece.empty()) {
      // Less than was announced, which the client can tell.
      _turn = Turn::kEnd;
      SendLastBlock();
      return;
   }
   _data = piece.data();
   _left = static_cast<int64_t>(piece.size());
   System::GetProcessPool()->GetIoQueue()->Post(
         [self = Ref<ResponseImpl>(this)] { self->ContinueWrite(); });
}

// What does not go at once is written by the stream, and OnSent comes next.
bool ResponseImpl::Send(std::string_view data, WriteFunction write) {
   while (!data.empty()) {
      const auto length = static_cast<int32_t>(std::min(data.size(), kMostWritten));
      const int32_t written = write(GetStream(), data.data(), length);
      if (written > 0) {
         data.remove_prefix(static_cast<size_t>(written));
         continue;
      }
      _isInCall = false;  // what follows completes on the pool
      const size_t awaited = std::min(data.size(), kMostAwaited);
      _stream->AsyncWrite(data.data(), static_cast<int32_t>(awaited),
                          [self = Ref<ResponseImpl>(this), rest = data.substr(awaited)](
                                Stream*, Exception* exception) { self->OnSent(exception, rest); });
      return false;
   }
   return true;
}

void ResponseImpl::OnSent(Exception* exception, std::string_view rest) {
   if (exception) {
      _request->Fail();
      _state = State::kFailed;
      _connection->Abandon();  // the host may keep the response
      FinishWrite(exception);
   } else if (Send(rest)) {
      ContinueWrite();
   }
}

// Sends the caller's data, or what is left behind the last block, until something has to wait; then
// OnSent calls it again. Ends in FinishWrite, AutoComplete or EndResponse.
void ResponseImpl::ContinueWrite() {
   std::string_view next;
   do {
      if (_state == State::kLastBlockSent) {
         next = _framing.Next();
         if (next.empty()) {
            EndResponse();
            return;
         }
      } else if (_framing.IsAnnouncedReached()) {
         AutoComplete();
         return;
      } else if (_file && _left <= 0) {
         ContinueFile();
         return;
      } else if (_left <= 0) {
         FinishWrite(nullptr);
         return;
      } else if (const int64_t direct = _framing.GetDirectLength(_left)) {
         // With the head gone, the caller's data go as they are.
         next = TakeData(direct);
         _framing.Skip(direct);
      } else {
         TakeData(_framing.Take(_data, _left));
         next = _left > 0 && !_framing.IsAnnouncedReached() ? GetNextBlock() : "";
      }
   } while (Send(next));
}

std::string_view ResponseImpl::TakeData(int64_t length) {
   _left -= length;
   return {std::exchange(_data, _data + length), static_cast<size_t>(length)};
}

void ResponseImpl::AutoComplete() {
   LogTo(_connection->GetLogger(), Logger::kVerbose,
         "HTTP Response: Auto-completing at %1/%2 bytes", _framing.GetTaken(),
         _framing.GetAnnounced());
   _turn = Turn::kEnd;
   SendLastBlock();
}

// What it cannot send at once follows by itself: ContinueWrite goes on to EndResponse.
void ResponseImpl::SendLastBlock() {
   _framing.End();
   const std::string_view block = GetNextBlock();
   _state = State::kLastBlockSent;
   _request->AnswerBegins();
   // The end of the connection follows at once, and can share the packet.
   if (Send(block, _framing.CanGoOn() ? System::TryWrite : System::TryWriteAhead)) {
      ContinueWrite();
   }
}

void ResponseImpl::EndResponse() {
   const bool isAuthenticated = IsAuthenticated();
   _state = State::kCompleted;
   // The next request may begin, and end, before this returns.
   _connection->ResponseCompleted(_request.Get(), !_framing.CanGoOn(), isAuthenticated);
   FinishWrite(nullptr);
}

void ResponseImpl::FinishWrite(Exception* exception) {
   const Ref<ResponseImpl> self(this);
   WriteCallback callback = std::exchange(_callback, nullptr);
   const bool isInCall = std::exchange(_isInCall, false);
   EndTurn();  // from here on the next write may have its own
   if (!callback) {
      return;
   }
   // It may start the next write, or release the last reference.
   const auto call = [self, callback = std::move(callback)](Exception* fault) {
      self->_request->CallHost(self->_connection->GetLogger(),
                               "The writer of a response failed on stream %1: %2", [&] {
                                  const ScopeGuard end([&] { self->_request->AnswerEnds(); });
                                  callback(self.Get(), fault);
                               });
   };
   if (isInCall) {
      System::GetProcessPool()->GetIoQueue()->Post([call] { call(nullptr); });
   } else {
      call(exception);
   }
}

}  // namespace Tarvex::Http
