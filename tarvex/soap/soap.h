#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/exception.h"
#include "tarvex/core/functor.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/reader_writer.h"
#include "tarvex/http/server/http_svc.h"
#include "tarvex/session/session.h"
#include "tarvex/xml/node.h"

// SOAP 1.1: the host answers each request through a dispatcher, whichever way it came.
namespace Tarvex::Soap {

// The text that a fault carries is the name of its code.
enum FaultCode : int32_t {
   ClientFaultCode = 0,
   ServerFaultCode = 1,
   MustUnderstandFaultCode = 2,
   VersionMismatchFaultCode = 3,
};

// One request. As a Reader it gives the body, which ParseSoapBody understands. The three texts are
// false, with the argument unchanged, when the client sent none. One thread at a time.
class TARVEX_API SoapRequest : public virtual Reader {
public:
   // The count is 0, without an exception, at the end of the body.
   using ReadCallback = Functor<void, SoapRequest*, Exception*, int32_t>;

   virtual bool GetSoapAction(std::string& action) = 0;
   virtual bool GetUserAgent(std::string& agent) = 0;
   virtual bool GetOstrelClient(std::string& client) = 0;
   // One read at a time. The callback runs once, on a pool thread.
   virtual void AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) = 0;
};

// The answer to one request. It ends with exactly one of WriteReply, WriteFault, FlushResponse and
// FlushFault; nobody else ends it. What is written as to a Writer goes into the body of the
// envelope as it is. One thread at a time.
class TARVEX_API Reply : public virtual Writer {
public:
   // The node and its next siblings become the body; null for an empty one.
   virtual void WriteReply(Xml::Node* body) = 0;
   // Without an actor, or details, the fault has no such element.
   virtual void WriteFault(FaultCode code, const std::string& faultString,
                           const std::string& faultActor, Xml::Node* detail) = 0;
   // An empty element for WriteFault, to be filled.
   virtual void CreateFaultDetailNode(Ref<Xml::ElementNode>& detail) = 0;
   // End the reply with the body that was written.
   virtual void FlushResponse() = 0;
   virtual void FlushFault() = 0;
   // Forget what was written, and begin a normal reply or a fault. The last also closes the
   // client's connection afterwards.
   virtual void ResetResponse() = 0;
   virtual void ResetFault() = 0;
   virtual void ResetFaultAndClose() = 0;
};

// What the host does with its requests. It may keep the request and the reply, and end the reply
// later, from any thread.
class TARVEX_API SoapDispatcher : public virtual Object {
public:
   // Called on pool threads, many at once. What it throws, or a callback of its request, is logged,
   // and the client's connection closes unless it has been answered. Read the request before you
   // call a service of the same process: a large one holds up others until then, and you may wait
   // for yourself.
   virtual void Dispatch(SoapRequest* request, Reply* reply, Session* session) = 0;
};

// Set the dispatcher, then start it.
class TARVEX_API SoapSvc : public virtual Object {
public:
   virtual void SetDispatcher(SoapDispatcher* dispatcher) = 0;
   virtual void Start() = 0;
   virtual void Stop() = 0;
};

// The request is no SOAP envelope, or an empty one, or another user has logged in to its session.
TARVEX_EXCEPTION(InvalidRequestException, Exception, "Invalid SOAP request");

// Read a whole document. They throw InvalidRequestException, and what the reader throws. They
// refuse documents beyond `tarvex/xml/doc/maxChars`, `maxNodes` and `maxDepth`.
TARVEX_API void ParseSoapEnvelope(Service::Logger* logger, Reader* reader,
                                  Ref<Xml::ElementNode>& envelope);
// The body is the first element in that of the envelope; the header may be null. The namespace is
// that of the body, and unchanged when it has none. The envelope is not kept, nor what it declared:
// who looks up other namespaces parses the envelope and holds it.
TARVEX_API void ParseSoapBody(Service::Logger* logger, Reader* reader, Ref<Xml::ElementNode>& body,
                              Ref<Xml::Node>& header, std::string& bodyNamespace);

// Answers the requests of an HTTP service that has not been started, but for paths with handlers of
// their own, and starts and stops it. The client of a POST gets a session, with a cookie once it
// has logged in, as Http::ResolveSession says. GET gives the files below `wsdlRoot` as XML,
// "x.wsdl" also by "x?wsdl". A handler at /x.wsdl does not see /x?wsdl; one at /x does. A stopped
// service stays so. Settings are in "tarvex/soap" of the application's configuration:
// "sessionTimeout" (minutes), "maxSessionCount", "csrfTokenHeaderName". The logger may not be null.
TARVEX_API void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* httpSvc,
                                    Ref<SoapSvc>& out);
// NotFoundException when the root is no directory.
TARVEX_API void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* httpSvc,
                                    const std::string& wsdlRoot, Ref<SoapSvc>& out);

// Answers one request: its body is on standard input, the reply goes to standard output. Then the
// process ends at once, with status 0 for a reply, 1 for a fault and 2 when there was none.
// Console logging must be off, or the log is mixed with the reply.
TARVEX_API void CreateSoapSvcOnStdio(Service::Logger* logger, Ref<SoapSvc>& out);
// The same as a CGI program of a web server.
TARVEX_API void CreateCgiSoapSvc(Service::Logger* logger, Ref<SoapSvc>& out);

}  // namespace Tarvex::Soap
