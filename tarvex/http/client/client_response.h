#pragma once

#include <string>

#include "tarvex/core/reader_writer.h"
#include "tarvex/core/stream.h"
#include "tarvex/http/message/cookie.h"
#include "tarvex/http/message/response_code.h"

namespace Tarvex::Http {

// The answer to a request. Read gives its body, decoded, and waits for it; -1 is the end, and only
// a body that was read up to there leaves a connection that can be used again. Close settles that,
// and so does the release of the last reference; mind that the request's PendingRequestItem holds
// one as well. One thread at a time.
class TARVEX_API ClientResponse : public virtual Reader {
public:
   virtual const ResponseCode::Info& GetStatus() = 0;
   // False when there is no such field. Names are compared without regard to case; repeated fields
   // come joined, as in "a,b".
   virtual bool GetField(const std::string& name, std::string& value) = 0;
};

// Reads the head of a response from a stream and waits for it. Its cookies go to the store, which
// may be null. The stream stays open when the response ends in a way that allows another one.
TARVEX_API void CreateClientResponse(System::Stream* stream, CookieStore* store,
                                     Ref<ClientResponse>& out);

}  // namespace Tarvex::Http
