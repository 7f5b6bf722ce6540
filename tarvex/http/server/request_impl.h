#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "tarvex/core/op_id_scope.h"
#include "tarvex/core/stream.h"
#include "tarvex/http/message/head_scanner.h"
#include "tarvex/http/server/request.h"
#include "tarvex/http/server/request_body.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/session/session.h"
#include "tarvex/system/impersonation_end.h"

namespace Tarvex::Http {

// Finds the head of a request in a connection's input, to which bytes are added bit by bit.
class RequestHeadReader {
public:
   explicit RequestHeadReader(InputBuffer& input) : _input(input) {}

   // Reads the head and takes it off the input once it is there. Throws what RequestHeader::Parse
   // throws.
   bool TryRead(RequestHeader& out);

private:
   InputBuffer& _input;
   HeadScanner _scanner{HeadScanner::Kind::kRequest, InputBuffer::kCapacity};
};

class RequestImpl : public ObjectImpl, public virtual Request {
public:
   RequestImpl(System::Stream* stream, RequestHeader head, InputBuffer input)
         : _head(std::move(head)), _stream(stream), _body(_head, std::move(input)) {}

   bool GetContentType(std::string& out) override { return _head.GetContentType(out); }
   bool GetContentLength(int64_t& out) override { return _head.TryGetContentLength(out); }
   int64_t GetContentLength() override { return _head.GetContentLength(); }
   std::string GetURI() override;
   std::string GetRawURI() override { return _head.GetRawURI(); }
   bool GetCookie(const std::string& name, Ref<Cookie>& out) override;
   void GetCookies(std::list<Ref<Cookie>>& out) override;
   bool IsExpect100Continue() override;
   bool IsChunked() override { return _head.IsChunked(); }
   HttpMethod GetMethod() override { return _head.GetMethod(); }
   int32_t GetVersion() override { return _head.GetVersion(); }
   bool GetField(const std::string& name, std::string& out) override {
      return _head.GetField(name, out);
   }
   void GetFields(FieldMap& out) override { _head.GetFields(out); }
   const FieldMap& GetParameters() override { return _head.GetParameters(); }
   bool IsKeepAlive() override { return _head.IsConnectionKeepAlive(); }
   bool GetBasicCredentials(std::string& user, std::string& password) override;
   void GetNativeObject(const std::type_info& kind, Ref<System::BindingInfo>& local,
                        Ref<System::BindingInfo>& peer) override;
   void GetClientAddress(std::string& out) override;
   void AsyncRead(char* buffer, uint64_t length, const ReadCallback& callback) override;
   int32_t Read(char* buffer, int32_t length) override;
   // What is there already: 0 when only AsyncRead can say more, -1 at the end. Of a client that
   // sends crumbs not all at once, since others may wait for the caller.
   int32_t TryRead(char* buffer, int32_t length);
   void Close() override {}

   // The client has gone, or nobody can tell where its next request begins.
   void Fail() { _hasFailed = true; }
   bool HasFailed() const { return _hasFailed; }
   // Something that the host threw has been logged.
   bool HasHostFailed() const { return _hasHostFailed; }
   System::Stream* GetStream() const { return _stream.Get(); }
   // The client has been told to send its body.
   void ContinueSent() { _isContinueSent = true; }
   // Something is on its way to the client, and what follows it will end the answer.
   void AnswerBegins() { ++_answers; }
   void AnswerEnds() { --_answers; }
   // Calls the host's handler, or a callback of the request or its response. A client may provoke
   // what they throw, so that only ends the connection, unless an answer is on its way.
   template <typename Call>
   void CallHost(Service::Logger* logger, const char* message, const Call& call) {
      const uint64_t outer = std::exchange(Service::currentRequest, _number);
      try {
         const System::ImpersonationEnd end;  // the next request is another user's
         call();
      } catch (...) {
         HostFailed(logger, message);
      }
      Service::currentRequest = outer;
   }
   // Has come to the session with the cookie of that login, 0 for none.
   void JoinSession(Session* session, int32_t login);
   // Has logged in there itself.
   void LogIn(const std::string& sessionId, int32_t login);
   // Whether another user has since logged in to one of its sessions: then it reads no further, and
   // nobody answers.
   bool HasLostSession() const;
   // What Service::currentRequest is for those who work for it.
   uint64_t GetNumber() const { return _number; }
   // Whether no further request can follow on the connection: nobody could tell where it begins,
   // or too much of this one's body is unread.
   bool EndsConnection();
   // Gives the connection's input back, with what is left of the body. Null while somebody reads.
   // Whoever reads later gets an exception.
   RequestBody* TakeBody();

private:
   enum class Use { kFree, kReading, kTaken };

   struct JoinedSession {
      Ref<Session> session;
      int32_t login;
   };

   // Reads until the buffer is full, the body ends, the stream gives 0 bytes, or so many pieces
   // have come; -1 when there is no more. While a client is slow, its connection then has no
   // buffer, except between two chunks.
   template <typename ReadStream>
   int32_t Fill(char* buffer, int32_t length, int32_t mostPieces, const ReadStream& readStream);
   void BeginRead();
   void EndRead(bool failed);
   void Continue();
   void OnDataRead(Exception* exception, int32_t count);
   void OnInputRead(Exception* exception, int32_t count);
   void Finish(Exception* exception, uint64_t count);
   void HostFailed(Service::Logger* logger, const char* message);

   static uint64_t MakeNumber();

   const uint64_t _number = MakeNumber();
   const RequestHeader _head;
   const Ref<System::Stream> _stream;
   RequestBody _body;  // belongs to whom _use says
   std::atomic<Use> _use{Use::kFree};
   std::atomic<bool> _hasFailed{false};
   std::atomic<bool> _hasHostFailed{false};
   std::atomic<bool> _isContinueSent{false};
   std::atomic<int32_t> _answers{0};
   mutable Platform::Mutex _mutex;
   std::vector<JoinedSession> _sessions TARVEX_GUARDED_BY(_mutex);
   // Of the asynchronous read under way.
   ReadCallback _callback;
   char* _buffer = nullptr;
   uint64_t _length = 0;
   bool _isInCall = false;  // the caller of AsyncRead is still on the stack
};

// For catch (...) around a host's function that serves a request. The message gets the stream and
// what was thrown.
void LogHostFailure(Service::Logger* logger, const char* message, const Request* request);

}  // namespace Tarvex::Http
