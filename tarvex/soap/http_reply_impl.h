#pragma once

#include <string>

#include "tarvex/http/server/response.h"
#include "tarvex/soap/soap.h"

namespace Tarvex::Soap {

// Writes the reply as the body of an HTTP response.
class HttpReplyImpl : public ObjectImpl, public virtual Reply {
public:
   HttpReplyImpl(Http::Response* response, Service::Logger* logger)
         : _response(response), _logger(logger) {}

   void Write(const char* data, int32_t length) override;
   // Cuts off a reply that has not been ended.
   void Close() override;
   // Holds no thread while the client takes its time.
   void WriteReply(Xml::Node* body) override;
   void WriteFault(FaultCode code, const std::string& faultString, const std::string& faultActor,
                   Xml::Node* detail) override;
   void CreateFaultDetailNode(Ref<Xml::ElementNode>& detail) override;
   void FlushResponse() override;
   void FlushFault() override;
   void ResetResponse() override;
   void ResetFault() override;
   void ResetFaultAndClose() override;

private:
   void Flush(const Http::ResponseCode::Info& status);
   void Reset(void (Http::Response::*reset)());
   void Send(const Ref<StringWriter>& text);

   const Ref<Http::Response> _response;
   const Ref<Service::Logger> _logger;
   bool _isEnvelopeStarted = false;
   bool _isSending = false;  // all of the reply; the response is busy with it
};

}  // namespace Tarvex::Soap
