/*
 * Ends a request for a connection, by cancelling it or with a result, and hands the outcome to its
 * callback, through the process pool's step queue when it is posted.
 */
#include "tarvex/http/client/pending_connection_request.h"

#include <utility>

#include "tarvex/core/process_pool.h"
#include "tarvex/pool/step_queue.h"

namespace Tarvex::Http {

using System::Stream;

bool HttpConnectionPoolImpl::PendingConnectionRequest::Cancel(Exception* reason) {
   _connect->Cancel();
   // Leaving the queue settles who calls back. If the request is gone from it, nothing may be
   // posted here, or the callback would be used twice.
   if (!_pool->RemovePendingRequest(this)) {
      return false;
   }
   PostComplete(nullptr, reason ? reason->Clone() : new CanceledException);
   return true;
}

void HttpConnectionPoolImpl::PendingConnectionRequest::Complete(Stream* stream, Exception* error) {
   // The callback may hold what holds this request.
   const ConnectionCallback callback = std::exchange(_callback, nullptr);
   callback(stream, error);
}

void HttpConnectionPoolImpl::PendingConnectionRequest::PostComplete(Stream* stream,
                                                                    Exception* error) {
   // The item keeps the request and the stream until it has run, and frees the exception with its
   // last copy.
   System::GetStepQueue(System::GetProcessPool())
         ->Post([self = Ref<PendingConnectionRequest>(this), kept = Ref<Stream>(stream),
                 failure = std::shared_ptr<Exception>(error)] {
            self->Complete(kept.Get(), failure.get());
         });
}

}  // namespace Tarvex::Http
