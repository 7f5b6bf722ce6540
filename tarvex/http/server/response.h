#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/exception.h"
#include "tarvex/core/functor.h"
#include "tarvex/core/reader_writer.h"
#include "tarvex/core/weak_link.h"
#include "tarvex/http/message/cookie.h"
#include "tarvex/http/message/response_code.h"

namespace Tarvex {
class Session;
}

namespace Tarvex::Http {

// The answer to one request. Set status, fields and cookies, write the body, then call `Complete`;
// a response that is released before that closes the connection. What shapes the head throws
// IOException once the head has been sent, and InvalidArgumentException for a text that holds CR,
// LF or NUL.
//
// `Write` and `Flush` wait until the client takes what they send, `AsyncWrite` and `Complete`
// don't. What is written is collected: the last bytes leave with the next full buffer, `Flush` or
// `Complete`.
class TARVEX_API Response : public virtual Writer, public virtual WeakLinkable {
public:
   using WriteCallback = Functor<void, Response*, Exception*>;

   virtual void AddCookie(Cookie* cookie) = 0;
   // Replaces the cookies of the same name.
   virtual void SetCookie(Cookie* cookie) = 0;
   virtual void SetField(const std::string& name, const std::string& value) = 0;
   // Whole answers, after which the connection closes. Fields and cookies that were set stay.
   virtual void SendError(const ResponseCode::Info& status, const std::string& text) = 0;
   virtual void SendStatus(const ResponseCode::Info& status) = 0;
   virtual void Redirect(const std::string& location) = 0;
   virtual void SendUnauthorized(const std::string& realm) = 0;
   // Tells a client that waits for it to send its body.
   virtual void SendContinue() = 0;
   virtual void SetCacheable(bool cacheable) = 0;
   virtual void SetContentType(const std::string& type, const std::string& charset) = 0;
   // Announces the length of the body. When it is reached, the response is complete.
   virtual void SetContentLength(int64_t length) = 0;
   // Has no effect: the framing follows from what the client can take.
   virtual void EnableChunking() = 0;
   // Does nothing once an `AsyncWrite` has failed, as when the client has left.
   virtual void Complete() = 0;
   // Sends what has been written so far.
   void Flush() override = 0;
   virtual bool IsResponseComplete() = 0;
   virtual bool IsHeaderSent() = 0;
   // Behind 204 and 304 no body is sent, whatever is written.
   virtual void SetStatus(const ResponseCode::Info& status) = 0;
   // Takes a lease on the session for as long as it is attached.
   virtual void SetSession(Session* session) = 0;
   // Null when there is none. No reference is added.
   virtual Session* GetSession() = 0;
   // Forget status and body. The second and third set status 500.
   virtual void Reset() = 0;
   virtual void ResetToError() = 0;
   virtual void ResetToErrorAndClose() = 0;
   // From now on the time-outs of authenticated clients hold.
   virtual void SetAuthenticated() = 0;
   // The data must stay valid until the callback, which runs once on a pool thread and is told of a
   // failure. `Complete` may follow at once; another write before the callback throws
   // InProgressException if this one still needs its data. After a failure each throws IOException.
   virtual void AsyncWrite(const char* data, int64_t length, const WriteCallback& callback) = 0;
};

}  // namespace Tarvex::Http
