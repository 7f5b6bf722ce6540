#pragma once

#include <string>

#include "tarvex/core/reader_writer.h"
#include "tarvex/http/message/method.h"

namespace Tarvex::Http {

// A request for a client to send. Set its fields, write its body, and hand it over; then leave it
// alone until it is answered. Read, it gives the bytes that are sent: a head, then the body, never
// both in one read. The first read ends the writing (IOException).
class TARVEX_API ClientRequest : public virtual Reader, public virtual Writer {
public:
   virtual const std::string& GetUri() = 0;
   // Replaces the field with this very name, case included. A Content-Length counts only without a
   // body. Throws InvalidArgumentException for a text that holds CR, LF or NUL.
   virtual void SetField(const std::string& name, const std::string& value) = 0;
   // Has the next read begin at the first byte again.
   virtual void Reset() = 0;
   void Close() override = 0;
};

// Throws InvalidArgumentException when the URI holds CR, LF or NUL. OPTIONS, TRACE and PATCH cannot
// be sent: the first read throws NotSupportedException.
TARVEX_API void CreateHttpRequest(HttpMethod method, const std::string& uri,
                                  Ref<ClientRequest>& out);

}  // namespace Tarvex::Http
