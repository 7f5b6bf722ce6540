#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/weak_link.h"
#include "tarvex/http/message/header.h"
#include "tarvex/http/server/request_impl.h"
#include "tarvex/http/server/response.h"
#include "tarvex/http/server/response_framing.h"
#include "tarvex/http/server/send_file.h"
#include "tarvex/platform/file.h"
#include "tarvex/stream/stream_control.h"

namespace Tarvex::Http {

class HttpConnection;

// Shapes the head, and writes what the framing makes of head and body.
class ResponseImpl : public WeakLinkableImpl<System::LockableObjectImpl>, public virtual Response {
public:
   ResponseImpl(HttpConnection* connection, RequestImpl* request, const ClientTraits& traits);

   void AddCookie(Cookie* cookie) override;
   void SetCookie(Cookie* cookie) override;
   void SetField(const std::string& name, const std::string& value) override;
   void SendError(const ResponseCode::Info& status, const std::string& text) override {
      SendWhole(status, "Content-Type", "text/plain; charset=utf-8", text);
   }
   void SendStatus(const ResponseCode::Info& status) override { SendError(status, ""); }
   void Redirect(const std::string& location) override;
   void SendUnauthorized(const std::string& realm) override;
   void SendContinue() override;
   void SetCacheable(bool cacheable) override;
   void SetContentType(const std::string& type, const std::string& charset) override;
   void SetContentLength(int64_t length) override;
   void EnableChunking() override {}
   void Complete() override;
   void Flush() override;
   bool IsResponseComplete() override;
   bool IsHeaderSent() override { return _state != State::kPending; }
   void SetStatus(const ResponseCode::Info& status) override;
   void SetSession(Session* session) override;
   Session* GetSession() override { return _session.Get(); }
   void Reset() override;
   void ResetToError() override;
   void ResetToErrorAndClose() override;
   void SetAuthenticated() override { _isAuthenticated = true; }
   void AsyncWrite(const char* data, int64_t length, const WriteCallback& callback) override;
   void Write(const char* data, int32_t length) override;
   void Close() override;

   // Sends the file from its position on as the body whose length was announced, and completes the
   // response. Holds no thread while the client takes its time.
   void SendFile(Platform::FileDescriptor file);

   RequestImpl* GetRequest() const { return _request.Get(); }

protected:
   ~ResponseImpl() override;

private:
   enum class State {
      kPending,  // the head has not been sent
      kHeadSent,
      kLastBlockSent,  // or on its way
      kCompleted,      // the connection serves others now
      kFailed,
   };

   // Framing and stream belong to one call at a time, and then to the end of the response.
   enum class Turn {
      kFree,
      kTaken,
      kTakenBeforeEnd,  // Complete has been called meanwhile
      kEnd,             // for good
   };

   // False when the response has ended. InProgressException while another call has its turn.
   bool TakeTurn();
   void EndTurn();
   // For calls that need the turn no longer than they last.
   template <typename Function>
   void InTurn(const char* refusal, const Function& function);
   // For those that go on by themselves, and end the turn then.
   template <typename Function>
   void BeginInTurn(const Function& function);

   void RequireHeadNotSent() const;
   void RequireResettable() const;
   // For so many bytes of a body that is held until its length is known.
   void RequireRoom(int64_t length);
   void CountHeld(int64_t size);
   // Of a host that has released the response before its end.
   void LogNoAnswer();
   void SetKeepAlive(bool keepAlive);
   // An answer of its own, with one field and a text.
   void SendWhole(const ResponseCode::Info& status, const char* field, const std::string& value,
                  const std::string& text);
   // Whether the client or a time-out knows who it is.
   bool IsAuthenticated();

   // For what is written next. Closed when a session of the request has become another user's: then
   // the host meets what it does when its client has left.
   System::Stream* GetStream();
   // With the head in front of the first.
   std::string_view GetNextBlock();
   void WriteBody(const char* data, int64_t length);
   void WriteBlock();

   using WriteFunction = int32_t (*)(System::Stream*, const char*, int32_t);
   // Writes without waiting. True when all is gone; else the rest follows, and then ContinueWrite
   // or a failure.
   bool Send(std::string_view data, WriteFunction write = System::TryWrite);
   void OnSent(Exception* exception, std::string_view rest);
   void ContinueWrite();
   void ContinueFile();
   void ContinueFilePiece();
   // Of the caller's data.
   std::string_view TakeData(int64_t length);
   void FinishWrite(Exception* exception);
   void AutoComplete();
   void CompleteInTurn();
   void SendLastBlock();
   void EndResponse();

   Ref<HttpConnection> _connection;
   const Ref<RequestImpl> _request;
   const Ref<System::Stream> _stream;
   std::atomic<Turn> _turn{Turn::kFree};
   ResponseFraming _framing;                // belongs to whom _turn says
   int64_t _held = 0;                       // of its body, as far as others have to know
   Header _header TARVEX_GUARDED_BY(this);  // a login on another thread sets its cookie here
   ResponseCode::Info _status TARVEX_GUARDED_BY(this) = ResponseCode::Ok;
   Ref<Session> _session;
   std::atomic<State> _state{State::kPending};
   bool _isAuthenticated = false;
   Platform::FileDescriptor _file;     // while the body comes from there
   std::unique_ptr<FilePiece> _piece;  // for streams that take no files
   // Of the asynchronous write that has its turn.
   WriteCallback _callback;
   const char* _data = nullptr;
   int64_t _left = 0;
   bool _isInCall = false;  // the caller of AsyncWrite is still on the stack
};

}  // namespace Tarvex::Http
