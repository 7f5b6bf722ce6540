/*
 * Carries one client's connection from request to request. A head is read into the input buffer
 * until it is complete; then a request is made, given the buffer and passed to the handler that
 * the routes name. When the answer has been written, the connection either closes or reads away
 * the rest of the body, takes the buffer back and waits again. Within a request, reads are first
 * tried without waiting; when nothing is there, an asynchronous read takes over, whose callback
 * holds a reference that keeps the connection alive.
 */
#include "tarvex/http/server/http_connection.h"

#include "tarvex/core/op_id_scope.h"
#include "tarvex/core/process_pool.h"
#include "tarvex/core/utf.h"
#include "tarvex/http/message/exceptions.h"
#include "tarvex/http/server/http_svc_impl.h"
#include "tarvex/http/server/response_impl.h"
#include "tarvex/stream/final_close.h"
#include "tarvex/stream/stream_control.h"

namespace Tarvex::Http {

using Service::Logger;
using Service::LogTo;
using System::Stream;

namespace {

// What a client does, or leaves undone, is no fault of the server's: it is logged as verbose.
constexpr char kReadingRequest[] = "Timed out reading HTTP request.";
constexpr char kBetweenRequests[] = "Timed out reading between HTTP requests.";

}  // namespace

HttpConnection::HttpConnection(HttpSvcImpl* service, Stream* stream)
      : _service(service),
        _config(service->GetSharedConfig()),
        _logger(service->GetConnectionLogger()),
        _stream(stream) {}

void HttpConnection::SetReadTimeout(int64_t timeout, Logger::LogLevel level, const char* phase) {
   // The phase is compared by its address and kept, so it has to be a string that lives on, such
   // as a literal. A changed level alone would not reach the stream; here each phase goes with one
   // level.
   if (timeout != _readTimeout || phase != _readPhase) {
      _readTimeout = timeout;
      _readPhase = phase;
      _stream->SetReadTimeout(timeout, level, phase);
   }
}

// The time-out is one for the whole: a client that sends a byte now and then would otherwise hold
// the connection for days.
bool HttpConnection::LimitRead(Logger::LogLevel level, const char* phase) {
   if (_readDeadline.IsOver()) {
      LogTo(_logger.Get(), level, phase);
      _stream->Close();
      return false;
   }
   // The reads share one deadline: if 30 seconds are allowed and 20 have passed, the next read
   // gets 10.
   SetReadTimeout(_readDeadline.GetLeft().count(), level, phase);
   return true;
}

void HttpConnection::SetWriteTimeout(bool isAuthenticated) {
   const int64_t timeout =
         isAuthenticated ? _config->authenticatedWriteTimeout : _config->writeTimeout;
   // Start sets the stream's time-out without noting it here, so the first call gets through even
   // with the same value and brings the phase for answers.
   if (timeout != _writeTimeout) {
      _writeTimeout = timeout;
      _stream->SetWriteTimeout(timeout, Logger::kVerbose, "Timed out writing HTTP response.");
   }
}

void HttpConnection::Start() {
   SetReadTimeout(_config->readTimeout, Logger::kVerbose, "HTTP client never sent a request.");
   _stream->SetWriteTimeout(_config->writeTimeout, Logger::kVerbose,
                            "Timed out sending HTTP response.");
   // The first request is often there already.
   const int32_t count = System::TryRead(_stream.Get(), _beginning, sizeof _beginning);
   if (count > 0) {
      OnBeginningRead(nullptr, count);
   } else {
      // A count of zero or less is not looked into here: if the stream has ended or failed, the
      // asynchronous read reports it.
      WaitForRequest();
   }
}

void HttpConnection::WaitForRequest() {
   const Ref<HttpConnection> self(this);
   const Service::OpIdScope nobodys;  // the next request has nothing to do with the last one
   if (!_input.IsEmpty()) {
      // The client did not wait for the answer. A work item of its own, so that it takes its turn.
      System::GetProcessPool()->GetIoQueue()->Post([self] { self->BeginHead(); });
      return;
   }
   // While idle, the connection gives up its buffer and waits with `_beginning`; OnBeginningRead
   // makes room again. This read runs under the time-out that Start or Discard has set, as the
   // deadline begins with the first bytes.
   _input.Release();
   _stream->AsyncRead(_beginning, sizeof _beginning,
                      [self](Stream*, Exception* exception, int32_t count) {
                         self->OnBeginningRead(exception, count);
                      });
}

void HttpConnection::OnBeginningRead(Exception* exception, int32_t count) {
   if (exception) {
      LogTo(_logger.Get(), Logger::kVerbose, "Failed to read request; stream: %1, error: %2",
            static_cast<const Object*>(_stream.Get()), exception->what());
   }
   if (exception || count == 0) {
      _stream->Close();
      return;
   }
   _input.Prepare();
   memcpy(_input.GetRoom(), _beginning, static_cast<size_t>(count));
   _input.Add(static_cast<size_t>(count));
   BeginHead();
}

void HttpConnection::BeginHead() {
   // The clock starts when something has arrived, so idle time does not count towards the head.
   // The buffer may hold a complete head already, from the first read or from a client that did
   // not wait, so it is tried before more is read.
   StartReadDeadline();
   _head.emplace(_input);
   if (!TryHead()) {
      ReadHead();
   }
}

void HttpConnection::ReadHead() {
   for (;;) {
      _input.Prepare();
      const auto room = static_cast<int32_t>(_input.GetRoomSize());
      const int32_t count = System::TryRead(_stream.Get(), _input.GetRoom(), room);
      if (count <= 0) {
         // The deadline is looked at before a wait, not before bytes that are there already.
         if (!LimitRead(Logger::kVerbose, kReadingRequest)) {
            return;
         }
         const Ref<HttpConnection> self(this);
         _stream->AsyncRead(_input.GetRoom(), room,
                            [self](Stream*, Exception* exception, int32_t read) {
                               self->OnHeadRead(exception, read);
                            });
         return;
      }
      _input.Add(static_cast<size_t>(count));
      if (TryHead()) {
         return;
      }
   }
}

void HttpConnection::OnHeadRead(Exception* exception, int32_t count) {
   const uint64_t length = _input.GetData().size();
   // An end after part of a head is logged as premature; an end with nothing in the buffer closes
   // quietly.
   if (exception || (count == 0 && length > 0)) {
      const std::string closed =
            ASPrint("The HTTP client closed the stream prematurely after %1 bytes.", length);
      LogTo(_logger.Get(), Logger::kVerbose, "Failed to read header on stream %1: %2",
            static_cast<const Object*>(_stream.Get()), exception ? exception->what() : closed);
   }
   if (exception || count == 0) {
      _stream->Close();
      return;
   }
   _input.Add(static_cast<size_t>(count));
   if (!TryHead()) {
      ReadHead();
   }
}

// Returns true also for a head that cannot be read, since that has been answered with an error.
// After true, the request has the buffer and another thread may already be going on with the
// connection, so callers return without touching it.
bool HttpConnection::TryHead() {
   RequestHeader head;
   try {
      if (!_head->TryRead(head)) {
         return false;
      }
      Answer(std::move(head), nullptr);
   } catch (Exception& fault) {
      Answer(std::move(head), &fault);
   }
   return true;
}

void HttpConnection::Answer(RequestHeader head, Exception* fault) {
   // The fields are taken out before `head` is moved into the request. A missing field is passed
   // on as null, which tells it from an empty one.
   std::string connection, agent;
   const bool hasConnection = head.GetField("Connection", connection);
   const bool hasAgent = head.GetField("User-Agent", agent);
   const ClientTraits traits =
         ComputeClientTraits(head.GetVersion(), hasConnection ? &connection : nullptr,
                             hasAgent ? &agent : nullptr, *_config);
   // The buffer may already hold the start of the body and of later requests, so it goes along
   // with the request; `_input` stays empty until Discard brings it back.
   const auto request =
         MakeRef<RequestImpl>(_stream.Get(), std::move(head), std::exchange(_input, {}));
   // LimitRead may have cut the stream's time-out down to what was left for the head, so the reads
   // of a body get the full one again. Without a body, the call is saved.
   if (!fault && (request->IsChunked() || request->GetContentLength() > 0)) {
      SetReadTimeout(GetReadTimeout(), Logger::kVerbose, kReadingRequest);
   }
   // From here on all may go on elsewhere: neither is touched once a handler has them.
   const Ref<Response> response = MakeRef<ResponseImpl>(this, request.Get(), traits);
   request->CallHost(_logger.Get(), "Ill-formed header on stream %1: %2", [&] {
      if (!fault) {
         Dispatch(request.Get(), response);
         return;
      }
      // Marks the request, so that ResponseCompleted does not take its input for fully read:
      // behind a broken head, nobody knows where the body ends.
      request->Fail();
      if (dynamic_cast<NotSupportedException*>(fault)) {
         LogRefusal(request.Get(), std::string("HTTP parser failed: ") + fault->what());
         response->SendStatus(ResponseCode::NotImplemented);
      } else {
         response->SendError(ResponseCode::BadRequest, fault->what());
      }
   });
}

void HttpConnection::Dispatch(RequestImpl* request, const Ref<Response>& response) {
   // The shared pointer keeps this table of routes alive during the dispatch, and the reference
   // below does the same for the handler.
   const std::shared_ptr<const HttpRoutes> routes = _service->GetRoutes();
   if (!routes) {
      LogTo(_logger.Get(), Logger::kVerbose, "Ignored pending request. State: %1", "not-ready");
      response->Close();
      return;
   }
   const std::string target = request->GetURI();
   if (!System::IsValidUTF8(target)) {
      response->SendError(ResponseCode::BadRequest, "Invalid UTF-8");
      return;
   }
   // Set before the handler is looked up, so that they are there for it as well as for the 404 and
   // 501 answers. The refusal of invalid UTF-8 comes before them.
   for (const auto& [name, value] : _config->responseHeaders) {
      response->SetField(name, value);
   }
   const Ref<RequestHandler> handler = routes->Find(target);
   if (!handler) {
      response->SendStatus(ResponseCode::NotFound);
      return;
   }
   const auto refuse = [&](const char* reason) {
      LogRefusal(request, reason);
      response->SendStatus(ResponseCode::NotImplemented);
   };
   switch (request->GetMethod()) {
      case HTTP_METHOD_GET:
         return handler->HandleGet(request, response.Get());
      case HTTP_METHOD_HEAD:
         return handler->HandleHead(request, response.Get());
      case HTTP_METHOD_POST:
         return handler->HandlePost(request, response.Get());
      case HTTP_METHOD_PUT:
         return handler->HandlePut(request, response.Get());
      case HTTP_METHOD_DELETE:
         return handler->HandleDelete(request, response.Get());
      case HTTP_METHOD_OPTIONS:
      case HTTP_METHOD_PATCH: {
         const bool isPatch = request->GetMethod() == HTTP_METHOD_PATCH;
         // PATCH and OPTIONS need the extended interface; for a handler without it, the client
         // gets 501.
         auto* const extended = dynamic_cast<RequestHandlerEx*>(handler.Get());
         if (!extended) {
            return refuse(isPatch ? "PATCH method not supported with this Request Handler."
                                  : "OPTIONS method not supported with this Request Handler.");
         }
         return isPatch ? extended->HandlePatch(request, response.Get())
                        : extended->HandleOptions(request, response.Get());
      }
      default:
         return refuse("Unknown method in HTTP parser");
   }
}

// Whatever strangers may ask for is no fault of the server.
void HttpConnection::LogRefusal(RequestImpl* request, const std::string& reason) {
   std::string client;
   request->GetClientAddress(client);
   LogTo(_logger.Get(), Logger::kVerbose, "%1 (from %2)", reason, client);
}

bool HttpConnection::IsServed() const {
   return _service->IsStarted();
}

void HttpConnection::Abandon() {
   _stream->Close();
}

void HttpConnection::ResponseCompleted(RequestImpl* request, bool close, bool isAuthenticated) {
   // Once a request was authenticated, the connection keeps the time-outs for authenticated
   // clients. This comes first because the deadline below is computed from it.
   _isAuthenticated = _isAuthenticated || isAuthenticated;
   // No body comes back while a handler still reads it, though the answer is finished. The
   // connection then ends whatever `close` says, as the start of the next request cannot be found.
   RequestBody* const body = request->TakeBody();
   if (!body) {
      CloseAfterAnswer(Input::kBeingRead);
   } else if (close) {
      const bool isRead = body->IsComplete() && !request->HasFailed();
      CloseAfterAnswer(isRead ? Input::kRead : Input::kUnread);
   } else {
      StartReadDeadline();
      Discard(Ref<RequestImpl>(request), body);
   }
}

// To its end, however long it is: the answer has said that the connection goes on.
void HttpConnection::Discard(const Ref<RequestImpl>& request, RequestBody* body) {
   constexpr int kMostReads = 16;  // then others have their turn
   int reads = 0;
   char scratch[16'384];
   try {
      while (!body->IsComplete()) {
         if (body->Take(scratch, sizeof scratch) > 0 || body->IsComplete()) {
            continue;
         }
         // Through the buffer, also data: what comes behind them is the next request.
         InputBuffer& input = body->GetInput();
         input.Prepare();
         const auto room = static_cast<int32_t>(input.GetRoomSize());
         // After 16 reads the count is taken as 0, which leads to an asynchronous read even if
         // data are there and gives the thread back. The callback enters Discard with a new count
         // but under the same deadline.
         const int32_t count =
               ++reads <= kMostReads ? System::TryRead(_stream.Get(), input.GetRoom(), room) : 0;
         if (count > 0) {
            input.Add(static_cast<size_t>(count));
            continue;
         }
         if (!LimitRead(Logger::kTrivia, kBetweenRequests)) {
            return;
         }
         // The callback holds the request too, because `body` is a bare pointer and must stay
         // valid until the read is done.
         const Ref<HttpConnection> self(this);
         _stream->AsyncRead(input.GetRoom(), room,
                            [self, request, body](Stream*, Exception* exception, int32_t read) {
                               if (exception || read == 0) {
                                  self->_stream->Close();
                                  return;
                               }
                               body->GetInput().Add(static_cast<size_t>(read));
                               self->Discard(request, body);
                            });
         return;
      }
   } catch (const Exception&) {
      CloseAfterAnswer(Input::kUnread);  // the framing is broken
      return;
   }
   // What is left behind the body is the start of the next request. It has to be in `_input`
   // before WaitForRequest, which looks there to decide whether to read at all. The time-out is
   // set anew, as the deadline may have left little of it.
   _input = std::exchange(body->GetInput(), {});
   SetReadTimeout(GetReadTimeout(), Logger::kTrivia, kBetweenRequests);
   WaitForRequest();
}

void HttpConnection::CloseAfterAnswer(Input input) {
   // A plain close will do when the body has been read and nothing more has come. Even one more
   // byte, say of a request sent ahead, takes the longer way.
   if (input == Input::kRead && !System::HasInput(_stream.Get())) {
      _stream->Close();
      return;
   }
   const Ref<System::FinalClose> close =
         MakeRef<System::FinalClose>(_stream.Get(), System::FinalClose::kUnlimited);
   // While a handler still reads from the stream, a second reader would take bytes away from it,
   // so nothing is read away then.
   if (close->Begin() && input != Input::kBeingRead) {
      close->ReadAway();
   }
}

}  // namespace Tarvex::Http
