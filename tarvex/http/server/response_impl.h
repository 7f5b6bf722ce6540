#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/weak_link.h"
#include "tarvex/http/message/header.h"
#include "tarvex/http/server/request_impl.h"
#include "tarvex/http/server/response.h"
#include "tarvex/http/server/server_settings.h"

namespace Tarvex::Http {

class HttpConnection;

// Collects a block of the body, and writes it when it is full or the response ends: behind the head
// if that has not been sent. A body that fits into one block goes with its length. Longer ones go
// in chunks if the client understands them, else they end with the connection, unless their length
// was announced.
class ResponseImpl : public WeakLinkableImpl<System::LockableObjectImpl>, public virtual Response {
public:
   ResponseImpl(HttpConnection* connection, RequestImpl* request, const ClientTraits& traits);

   void AddCookie(Cookie* cookie) override;
   void SetCookie(Cookie* cookie) override;
   void SetField(const std::string& name, const std::string& value) override;
   void SendError(const ResponseCode::Info& status, const std::string& text) override;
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

protected:
   ~ResponseImpl() override;

private:
   enum class State {
      kPending,  // the head has not been sent
      kChunked,
      kPlain,
      kLastBlockSent,  // or on its way
      kCompleted,      // the connection serves others now
      kFailed,
   };

   void RequireHeadNotSent() const;
   void RequireResettable() const;
   void RequireWritable(int64_t length);
   void SetKeepAlive(bool keepAlive);
   void SendEmpty(const ResponseCode::Info& status, const char* field, const std::string& value);
   // Whether the client or a time-out knows who it is.
   bool IsAuthenticated();

   // Takes body bytes into the block, as many as fit; at most what was announced.
   int64_t TakeIntoBlock(const char* data, int64_t length);
   bool IsAnnouncedLengthReached() const { return _announced >= 0 && _bodyBytes >= _announced; }
   // The block as it goes to the client, with all that stands around it.
   std::string_view BuildBlock(bool last);
   void AppendHead(bool last);

   // Writes without waiting. True when all is gone; else the rest follows, and then ContinueWrite
   // or a failure.
   bool Send(std::string_view data, bool isBody);
   void OnSent(Exception* exception, int64_t bodyBytes);
   void ContinueWrite();
   void FinishWrite(Exception* exception);
   void SendLastBlock();
   void EndResponse();

   Ref<HttpConnection> _connection;
   const Ref<RequestImpl> _request;
   const Ref<System::Stream> _stream;
   const ClientTraits _traits;
   const bool _isHead;  // the body is counted, but not sent
   const size_t _blockSize;
   // Guarded by the response's lock, since a login on another thread sets its cookie here.
   Header _header;
   ResponseCode::Info _status = ResponseCode::Ok;
   Ref<Session> _session;
   std::atomic<State> _state{State::kPending};
   int64_t _announced = -1;  // the length of the body
   int64_t _bodyBytes = 0;
   std::string _block;
   std::string _wire;
   bool _isAuthenticated = false;
   bool _isTimeoutSet = false;
   // Of the asynchronous write under way.
   WriteCallback _callback;
   const char* _data = nullptr;
   int64_t _left = 0;
   bool _isInCall = false;  // the caller of AsyncWrite is still on the stack
};

}  // namespace Tarvex::Http
