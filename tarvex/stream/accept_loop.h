#pragma once

#include "tarvex/core/rare_line.h"
#include "tarvex/core/stream.h"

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
   // told once a minute: a log would see nothing else.
   virtual void OnAcceptFailed(const Exception& error, bool isFinal) = 0;

private:
   void Fail(ServerSocket* socket, int64_t retryDelay, const Exception& error);

   Service::RareLine _failureLine;
};

}  // namespace Tarvex::System
