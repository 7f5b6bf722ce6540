/*
 * Finds request heads in a connection's bytes and gives hosts the request: its fields, its client
 * and its body. What the input holds behind the head becomes the start of the body. _use lets one
 * reader at a time have that body: BeginRead claims it, EndRead gives it back, and TakeBody takes
 * it for good. Read and TryRead share the loop in Fill, while AsyncRead goes round through
 * Continue and the stream's callbacks to Finish. Both ways withhold data once another user has
 * logged in to a session of the request.
 */
#include "tarvex/http/server/request_impl.h"

#include <algorithm>
#include <limits>

#include "tarvex/core/logger.h"
#include "tarvex/core/process_pool.h"
#include "tarvex/core/string_util.h"
#include "tarvex/http/message/exceptions.h"
#include "tarvex/http/server/http_svc.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/logging/log_exception.h"
#include "tarvex/stream/stream_control.h"
#include "tarvex/stream/tcp_addresses.h"

namespace Tarvex::Http {

using Platform::MutexLock;
using Service::Logger;
using System::Stream;

namespace {

constexpr char kClosedEarly[] = "The HTTP client closed the stream prematurely.";
constexpr char kLostSession[] = "Another user has logged in to the session of the request.";

bool IsLoopback(const std::string& address) {
   return address.starts_with("127.") || address == "::1";
}

}  // namespace

bool RequestHeadReader::TryRead(RequestHeader& out) {
   const std::string_view data = _input.GetData();
   const size_t seen = _scanner.GetLength();
   // Only the bytes that came since the last call are scanned, so a head that trickles in is not
   // scanned from the start again.
   _scanner.Feed(data.data() + seen, data.size() - seen);
   if (!_scanner.IsComplete()) {
      if (_scanner.IsTooLong()) {
         throw MalformedHeaderException("Request header unexpectedly large");
      }
      return false;
   }
   const size_t start = _scanner.GetLeadingLength();
   const std::string_view head = data.substr(start, _scanner.GetLength() - start);
   // head still points into the input while Parse runs, so Consume must leave these bytes where
   // they are.
   _input.Consume(_scanner.GetLength());
   out.Parse(head);
   return true;
}

uint64_t RequestImpl::MakeNumber() {
   static std::atomic<uint64_t> last{0};
   return ++last;
}

std::string RequestImpl::GetURI() {
   return _head.GetQuery().empty() ? _head.GetPath() : _head.GetPath() + "?" + _head.GetQuery();
}

// The parser hands cookies over from the last to the first.
bool RequestImpl::GetCookie(const std::string& name, Ref<Cookie>& out) {
   const auto& cookies = _head.GetCookies();
   const auto found = std::find_if(cookies.rbegin(), cookies.rend(),
                                   [&](const Ref<Cookie>& one) { return one->GetName() == name; });
   if (found == cookies.rend()) {
      return false;
   }
   out = *found;
   return true;
}

void RequestImpl::GetCookies(std::list<Ref<Cookie>>& out) {
   out.assign(_head.GetCookies().begin(), _head.GetCookies().end());
}

bool RequestImpl::IsExpect100Continue() {
   std::string value;
   return _head.GetField("Expect", value) && Ascii_EqualIgnoringCase(value, "100-continue");
}

bool RequestImpl::GetBasicCredentials(std::string& user, std::string& password) {
   constexpr std::string_view kBasic = "Basic ";
   std::string value;
   if (!_head.GetField("Authorization", value) || !value.starts_with(kBasic)) {
      return false;
   }
   try {
      const std::string credentials = StringUtil::Base64Decode(value.substr(kBasic.size()));
      // The first colon divides, so "u:a:b" is user "u" with password "a:b". Both outputs stay
      // untouched when the result is false.
      const size_t colon = credentials.find(':');
      if (colon == credentials.npos) {
         return false;
      }
      user = credentials.substr(0, colon);
      password = credentials.substr(colon + 1);
      return true;
   } catch (const Base64FormatException&) {
      return false;
   }
}

void RequestImpl::GetNativeObject(const std::type_info& kind, Ref<System::BindingInfo>& local,
                                  Ref<System::BindingInfo>& peer) {
   _stream->GetNativeObject(kind, local, peer);
}

void RequestImpl::GetClientAddress(std::string& out) {
   out.clear();
   Ref<System::BindingInfo> local, peer;
   bool isTrusted = false;
   if (const auto addresses = System::GetTcpAddresses(_stream.Get())) {
      out = addresses->peer;
      isTrusted = IsLoopback(out);
   } else if (_stream->GetNativeObject(typeid(System::NamedPipeBindingInfo), local, peer)) {
      out = dynamic_cast<System::NamedPipeBindingInfo&>(*peer).GetPipeName();
      isTrusted = true;
   }
   std::string forwarded;
   if (!_head.GetField("X-Forwarded-For", forwarded) || forwarded.empty()) {
      return;
   }
   if (isTrusted) {
      std::vector<std::string> addresses;
      StringUtil::Tokenize(forwarded, addresses, ", \r\n\t\f");
      for (auto address = addresses.rbegin(); address != addresses.rend(); ++address) {
         out = *address;
         if (!IsLoopback(out)) {
            break;
         }
      }
   }
   if (forwarded != out) {
      Service::LogDefault(Logger::kVerbose, "Request's X-Forwarded-For : '%1'", forwarded);
   }
}

void RequestImpl::JoinSession(Session* session, int32_t login) {
   if (!session) {
      return;
   }
   std::vector<JoinedSession> old;  // released without the lock
   const MutexLock lock(_mutex);
   // The copy holds a second reference to the sessions erased below, so erasing cannot destroy one
   // under _mutex. old is declared before lock and therefore goes after it.
   old = _sessions;
   // A long request may come to many sessions, or to one again and again. Those that it has lost
   // stay, or it could go on.
   std::erase_if(_sessions, [session](const JoinedSession& joined) {
      return (joined.session == session || joined.session->IsClosed()) &&
             joined.login >= joined.session->GetFirstLogin();
   });
   _sessions.push_back({Ref<Session>(session), login});
}

void RequestImpl::LogIn(const std::string& sessionId, int32_t login) {
   const MutexLock lock(_mutex);
   for (JoinedSession& joined : _sessions) {
      if (joined.session->GetId() == sessionId) {
         joined.login = std::max(joined.login, login);
      }
   }
}

bool RequestImpl::HasLostSession() const {
   const MutexLock lock(_mutex);
   return std::any_of(_sessions.begin(), _sessions.end(), [](const JoinedSession& joined) {
      // With the cookie of login 2 in a session whose first login is now 3, the request has lost
      // it.
      return joined.login < joined.session->GetFirstLogin();
   });
}

void RequestImpl::BeginRead() {
   Use free = Use::kFree;
   // On failure free receives the state that was found, which tells a read under way from a body
   // that has been taken.
   if (!_use.compare_exchange_strong(free, Use::kReading)) {
      if (free == Use::kReading) {
         throw InProgressException();
      }
      throw IOException("The request has been answered already");
   }
}

void RequestImpl::EndRead(bool failed) {
   _hasFailed = _hasFailed || failed;
   // Freed last: whoever claims the body next must already see the failure.
   _use = Use::kFree;
}

void RequestImpl::AsyncRead(char* buffer, uint64_t length, const ReadCallback& callback) {
   // Throws to the caller when the body is in use, whereas failures of the read itself go to the
   // callback. The fields set below belong to whoever holds kReading.
   BeginRead();
   _callback = callback;
   _buffer = buffer;
   _length = length;
   _isInCall = true;
   Continue();
}

void RequestImpl::Continue() {
   try {
      if (_hasFailed) {
         throw IOException("The body could not be read");
      }
      const size_t taken = _body.Take(_buffer, _length);
      if (taken > 0 || _body.IsComplete() || _length == 0) {
         Finish(nullptr, taken);
         return;
      }
      const Ref<RequestImpl> self(this);
      _isInCall = false;  // what follows completes on the pool
      if (const uint64_t left = _body.GetDataLeft()) {
         // Keeps the count within int32_t: with 5 GiB wanted and 3 GiB left, 1 GiB is asked for
         // and the caller gets a shorter read.
         constexpr uint64_t kMost = 1 << 30;
         _stream->AsyncRead(_buffer, static_cast<int32_t>(std::min({_length, left, kMost})),
                            [self](Stream*, Exception* exception, int32_t count) {
                               self->OnDataRead(exception, count);
                            });
      } else {
         // Take gave nothing and no data is due, so this is a chunked body whose next framing is
         // not all here. OnInputRead adds the bytes and comes back to Continue.
         InputBuffer& input = _body.GetInput();
         input.Prepare();
         _stream->AsyncRead(input.GetRoom(), static_cast<int32_t>(input.GetRoomSize()),
                            [self](Stream*, Exception* exception, int32_t count) {
                               self->OnInputRead(exception, count);
                            });
      }
   } catch (Exception& exception) {
      Finish(&exception, 0);
   }
}

void RequestImpl::OnDataRead(Exception* exception, int32_t count) {
   if (exception) {
      Finish(exception, 0);
   } else if (count == 0) {
      Exception closed(kClosedEarly);
      Finish(&closed, 0);
   } else {
      // These bytes went straight to the caller's buffer, past Take, and have yet to be counted.
      _body.Skip(static_cast<uint64_t>(count));
      Finish(nullptr, static_cast<uint64_t>(count));
   }
}

void RequestImpl::OnInputRead(Exception* exception, int32_t count) {
   if (exception || count == 0) {
      OnDataRead(exception, count);
   } else {
      _body.GetInput().Add(static_cast<size_t>(count));
      Continue();
   }
}

void RequestImpl::Finish(Exception* exception, uint64_t count) {
   // Still inside AsyncRead, so the callback is posted: one that starts the next read would
   // otherwise nest deeper with every piece already in the buffer. The exception is cloned, since
   // the caught one is gone when Continue returns.
   if (_isInCall) {
      _isInCall = false;
      const Ref<RequestImpl> self(this);
      const std::shared_ptr<Exception> copy(exception ? exception->Clone() : nullptr);
      System::GetProcessPool()->GetIoQueue()->Post(
            [self, copy, count] { self->Finish(copy.get(), count); });
      return;
   }
   if (!exception && HasLostSession()) {
      // The data is withheld even though the read went well. The second call has an exception and
      // so does not check again.
      Exception lost(kLostSession);
      Finish(&lost, 0);
      return;
   }
   // It may start the next read, or answer the request.
   const ReadCallback callback = std::exchange(_callback, nullptr);
   EndRead(exception != nullptr);
   if (callback) {
      CallHost(Service::GetDefaultLoggerSafe(), "The reader of a request failed on stream %1: %2",
               [&] { callback(this, exception, count); });
   }
}

void RequestImpl::HostFailed(Logger* logger, const char* message) {
   _hasHostFailed = true;
   LogHostFailure(logger, message, this);
   if (_answers == 0) {
      _stream->Close();
   }
}

void LogHostFailure(Logger* logger, const char* message, const Request* request) {
   const auto* const own = dynamic_cast<const RequestImpl*>(request);
   const Object* const stream = own ? own->GetStream() : nullptr;
   const auto log = [&](Logger::LogLevel level, const PrintFormatter& error) {
      LogTo(logger, level, message, stream, error);
   };
   try {
      // Throws again what the surrounding catch holds, to sort it by type. Outside a catch this
      // would end the process.
      throw;
   } catch (const Exception& error) {
      if (own && own->HasFailed()) {
         // Most hosts let through what reads and writes throw when the client has gone.
         log(Logger::kVerbose, error.what());
         return;
      }
      log(Logger::kError, &error);
   } catch (...) {
      WithCurrentException([&](const PrintFormatter& error) { log(Logger::kError, error); });
   }
}

int32_t RequestImpl::Read(char* buffer, int32_t length) {
   if (length < 1) {
      return -1;
   }
   constexpr int32_t kNoLimit = std::numeric_limits<int32_t>::max();
   const int32_t count = Fill(buffer, length, kNoLimit, [this](char* out, int32_t room) {
      const int32_t read = _stream->Read(out, room);
      if (read <= 0) {
         throw Exception(kClosedEarly);
      }
      return read;
   });
   return count > 0 ? count : -1;
}

int32_t RequestImpl::TryRead(char* buffer, int32_t length) {
   constexpr int32_t kMostPieces = 64;
   return Fill(buffer, length, kMostPieces, [this](char* out, int32_t room) {
      // A negative result becomes 0, which Fill takes as nothing there for now; below 0 it would
      // spoil the counts.
      return std::max(System::TryRead(_stream.Get(), out, room), 0);
   });
}

template <typename ReadStream>
int32_t RequestImpl::Fill(char* buffer, int32_t length, int32_t mostPieces,
                          const ReadStream& readStream) {
   BeginRead();
   int32_t done = 0;
   try {
      // With length 100, a plain body of 80 and 30 of it in the buffer, the first round takes 30,
      // the second reads up to min(70, 50) = 50 directly, and the third finds the body complete.
      for (int32_t pieces = 0; done < length && pieces < mostPieces && !_hasFailed; ++pieces) {
         const auto room = static_cast<size_t>(length - done);
         const size_t taken = _body.Take(buffer + done, room);
         done += static_cast<int32_t>(taken);
         if (taken > 0) {
            continue;
         }
         if (_body.IsComplete()) {
            break;
         }
         InputBuffer& input = _body.GetInput();
         const uint64_t left = _body.GetDataLeft();
         int32_t read = 0;
         if (left > 0) {
            read = readStream(buffer + done, static_cast<int32_t>(std::min<uint64_t>(room, left)));
            _body.Skip(static_cast<uint64_t>(read));
            done += read;
         } else {
            input.Prepare();
            read = readStream(input.GetRoom(), static_cast<int32_t>(input.GetRoomSize()));
            input.Add(static_cast<size_t>(read));
         }
         if (read == 0) {
            break;
         }
      }
      // Checked after the reads, since the login may have come while they waited.
      if (HasLostSession()) {
         throw Exception(kLostSession);
      }
   } catch (...) {
      // Without this _use would stay at kReading and later reads would throw InProgressException.
      EndRead(true);
      throw;
   }
   if (_body.GetInput().IsEmpty()) {
      _body.GetInput().Release();
   }
   // Worked out before EndRead, after which the body may belong to somebody else.
   const bool isOver = done == 0 && _body.IsComplete();
   EndRead(false);
   return isOver ? -1 : done;
}

bool RequestImpl::EndsConnection() {
   // With both chunks and a length, two readers may disagree on where the body ends.
   if (_hasFailed || (_head.IsChunked() && _head.GetContentLength() >= 0)) {
      return true;
   }
   Use free = Use::kFree;
   // Claims the body for a moment to look at its length. A read under way gives true, since the
   // rest is not settled; a body already taken gives false.
   if (!_use.compare_exchange_strong(free, Use::kReading)) {
      return free == Use::kReading;
   }
   const uint64_t length = _body.GetLength();
   _use = Use::kFree;
   // 65,536 unread bytes keep the connection and 65,537 end it, while chunks are not judged by
   // size here. A client never told to continue may send its body or leave it out, so the next
   // bytes could be either.
   return (length > RequestBody::kMostDiscarded && length != RequestBody::kUnknown) ||
          (length > 0 && IsExpect100Continue() && !_isContinueSent);
}

RequestBody* RequestImpl::TakeBody() {
   Use free = Use::kFree;
   // kTaken is never undone. The pointer is into this request, which must outlive its use.
   return _use.compare_exchange_strong(free, Use::kTaken) ? &_body : nullptr;
}

void CreateRequest(System::Stream* stream, Ref<Request>& out) {
   InputBuffer input;
   RequestHeadReader reader(input);
   RequestHeader head;
   input.Prepare();
   do {
      const int32_t count =
            stream->Read(input.GetRoom(), static_cast<int32_t>(input.GetRoomSize()));
      if (count <= 0 && input.IsEmpty()) {
         throw MalformedHeaderException("header not found");
      }
      if (count <= 0) {
         throw Exception(ASPrint("The HTTP client closed the stream prematurely after %1 bytes.",
                                 static_cast<uint64_t>(input.GetData().size())));
      }
      input.Add(static_cast<size_t>(count));
   } while (!reader.TryRead(head));
   // Bytes behind the head go along in input. reader refers to it but is not used again.
   out = MakeRef<RequestImpl>(stream, std::move(head), std::move(input));
}

}  // namespace Tarvex::Http
