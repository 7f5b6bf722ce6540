#pragma once

#include <memory>

#include "tarvex/http/client/response_head_reader.h"
#include "tarvex/http/client/user_agent_impl.h"
#include "tarvex/platform/deadline.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/pool/scheduled_item.h"

namespace Tarvex::Http {

// A request under way. One step follows the other, each begun by the completion of the one before:
// get a connection, write the request piece by piece, read the head of the answer. Whoever ends the
// request, by any way, takes the connection from the steps; a completion that comes later finds
// another one or none, and does nothing.
class UserAgentImpl::AsyncSendRequestHelper : public ObjectImpl,
                                              public virtual PendingRequestItem,
                                              public System::ScheduledItemMixin {
public:
   AsyncSendRequestHelper(HttpConnectionPool* pool, ConnectionSpec* spec, CookieStore* store,
                          ClientRequest* request, const ResponseCallback& callback)
         : _pool(pool), _spec(spec), _cookieStore(store), _request(request), _callback(callback) {}

   // A caller who waits for the answer anyway may write the request and read the answer's head
   // himself.
   void Start(bool mayWait);

   bool Cancel(Exception* reason) override;
   bool Cancel() override { return Cancel(nullptr); }

   // Throws the failure of the request.
   Ref<ClientResponse> Wait(const Platform::Deadline& deadline);

private:
   // The numbers stand in the log.
   enum class State : int32_t {
      kStarted = 1,
      kRetrying = 2,
      kWritten = 3,  // at least the first piece
      kFinished = 4,
   };

   void GetConnection();
   void OnConnection(System::Stream* stream, Exception* error);
   void WriteNext(System::Stream* stream, bool isFirst);
   void OnWriteDone(System::Stream* stream, Exception* error);
   void OnWriteFailed(System::Stream* stream, const Exception& error);
   // Whether the server has answered what it got of the request.
   bool ReadEarlyAnswer(System::Stream* stream);
   void ReadNext(System::Stream* stream);
   void OnReadDone(System::Stream* stream, Exception* error, int32_t count);
   // Whether the head of the answer is complete.
   bool ReceiveHead(System::Stream* stream, int32_t count);
   void Succeed(System::Stream* stream);

   bool IsCurrent(System::Stream* stream);
   void RetryOrFail(System::Stream* stream, const Exception& error);
   // Ends the request unless it has ended. Finish has to follow then.
   bool SetError(std::unique_ptr<Exception> error);
   // Calls back, as a work item of its own: what the callback throws is no failure of the request.
   void Finish();

   const Ref<HttpConnectionPool> _pool;
   const Ref<ConnectionSpec> _spec;
   const Ref<CookieStore> _cookieStore;
   const Ref<ClientRequest> _request;

   // These belong to the step in progress.
   ResponseHeadReader _head;  // its buffer also carries the pieces of the request
   bool _isSynchronous = false;
   bool _isHeadRequest = false;
   bool _endsConnection = false;  // which does not go back to the pool then
   bool _hasReadTimeout = false;

   ResponseCallback _callback;  // taken by the one who ends the request
   Platform::Mutex _mutex;
   Platform::ConditionVariable _finished;
   State _state TARVEX_GUARDED_BY(_mutex) = State::kStarted;
   bool _isConnecting TARVEX_GUARDED_BY(_mutex) = true;
   Ref<PendingRequestItem> _pendingConnection TARVEX_GUARDED_BY(_mutex);
   Ref<System::Stream> _stream TARVEX_GUARDED_BY(_mutex);
   // One of them is set when the request ends, and stays.
   Ref<ClientResponse> _response TARVEX_GUARDED_BY(_mutex);
   std::unique_ptr<Exception> _error TARVEX_GUARDED_BY(_mutex);
};

}  // namespace Tarvex::Http
