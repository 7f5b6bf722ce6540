#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>

#include "tarvex/core/stream.h"
#include "tarvex/core/work_queue.h"
#include "tarvex/http/server/request_impl.h"
#include "tarvex/http/server/server_settings.h"
#include "tarvex/platform/deadline.h"

namespace Tarvex::Http {

class HttpSvcImpl;

// One client's connection: reads a request, has it answered, then reads the next one. Its reading
// side belongs to one pool thread after another; while a request is being answered, nobody touches
// it, so the answer may come from any thread, also before the handler has returned. Between
// requests it waits with a small buffer.
//
// The input buffer travels: the connection reads the head into `_input` and hands it to the
// request, whose body is read through it. After the answer, Discard takes it back, with what has
// come of the next request.
class HttpConnection : public ObjectImpl {
public:
   HttpConnection(HttpSvcImpl* service, System::Stream* stream);

   // Waits for the first request.
   void Start();

   const HttpSvcConfig& GetConfig() const { return *_config; }
   Service::Logger* GetLogger() const { return _logger.Get(); }
   System::Stream* GetStream() const { return _stream.Get(); }

   // For the response to the current request:
   // Whether the service would answer another one.
   bool IsServed() const;
   void SetWriteTimeout(bool isAuthenticated);
   // All of it has been written. Called once, from any thread.
   void ResponseCompleted(RequestImpl* request, bool close, bool isAuthenticated);
   // It will never be complete.
   void Abandon();

private:
   void WaitForRequest();
   void OnBeginningRead(Exception* exception, int32_t count);
   void BeginHead();
   void ReadHead();
   void OnHeadRead(Exception* exception, int32_t count);
   // Returns false when the head needs more bytes.
   bool TryHead();
   void Answer(RequestHeader head, Exception* fault);
   void Dispatch(RequestImpl* request, const Ref<Response>& response);
   void LogRefusal(RequestImpl* request, const std::string& reason);
   // Reads the rest of a body, so that the next request can be found.
   void Discard(const Ref<RequestImpl>& request, RequestBody* body);
   // What the client has sent when its connection ends.
   enum class Input {
      kRead,
      kUnread,
      kBeingRead,  // by a handler that has answered already
   };
   // Closes so that the client gets all that was written: a reset, the answer to input that nobody
   // reads, would take it away.
   void CloseAfterAnswer(Input input);

   const Ref<HttpSvcImpl> _service;
   const std::shared_ptr<const HttpSvcConfig> _config;
   const Ref<Service::Logger> _logger;
   const Ref<System::Stream> _stream;

   InputBuffer _input;
   // Of the next request: most fit in, and the service reads them more cheaply than it says that
   // there is something to read.
   char _beginning[512];
   std::optional<RequestHeadReader> _head;  // of the head that is being read
   Platform::Deadline _readDeadline;        // of the head, or of a body to discard
   bool _isAuthenticated = false;
   // What the stream's time-outs are set to; setting them costs a lock.
   const char* _readPhase = nullptr;
   int64_t _readTimeout = -1;
   int64_t _writeTimeout = -1;

   void SetReadTimeout(int64_t timeout, Service::Logger::LogLevel level, const char* phase);
   // Gives the next read what is left until `_readDeadline`. When that is nothing, closes the
   // stream and returns false.
   bool LimitRead(Service::Logger::LogLevel level, const char* phase);
   void StartReadDeadline() {
      _readDeadline = Platform::Deadline(std::chrono::microseconds(GetReadTimeout()));
   }
   int64_t GetReadTimeout() const {
      return _isAuthenticated ? _config->authenticatedReadTimeout : _config->readTimeout;
   }
};

}  // namespace Tarvex::Http
