#pragma once

#include <string>

#include "tarvex/core/stream.h"
#include "tarvex/platform/deadline.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::System {

// For services that accept one client after the other on a listening socket. What may pass, such as
// too many open files, is tried again. The loop ends when the socket is closed, by whomever, and
// when somebody else accepts on it.
class AcceptLoop : public virtual Object {
protected:
   // Begins the loop, and goes on after OnAccepted has refused to. The delay before another try is
   // in microseconds.
   void AcceptNext(ServerSocket* socket, int64_t retryDelay);

   // A client has come, though its stream may need time until it can be used. Returns whether the
   // next one may come.
   virtual bool OnAccepted() = 0;
   // Follows each OnAccepted, with the client's stream or the reason why there is none.
   virtual void OnReady(Stream* stream, Exception* error) = 0;
   // No client has come. After a final failure the loop has ended. Others are tried again, and are
   // told once until the reason changes, or a client has come and a minute has passed: where
   // clients take turns with failures, a log would see nothing else.
   virtual void OnAcceptFailed(const Exception& error, bool isFinal) = 0;

private:
   void Fail(ServerSocket* socket, int64_t retryDelay, const Exception& error);
   // Returns whether it differs from the last one. Empty: a client has come.
   bool IsNews(const std::string& failure);

   Platform::Mutex _mutex;
   std::string _lastFailure TARVEX_GUARDED_BY(_mutex);
   bool _hasClientCome TARVEX_GUARDED_BY(_mutex) = false;
   Platform::Deadline _silence TARVEX_GUARDED_BY(_mutex);
};

}  // namespace Tarvex::System
