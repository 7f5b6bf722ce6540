#pragma once

#include <functional>
#include <string>

#include "tarvex/http/message/response_code.h"
#include "tarvex/soap/soap.h"

namespace Tarvex::Soap {

// What a process that answers one request says to the one that started it.
enum class ExitStatus : int32_t { kReply = 0, kFault = 1, kNoReply = 2 };

// Collects the whole reply, then writes it to standard output.
class StdioReply : public ObjectImpl, public virtual Reply {
public:
   // Hears what became of the reply, once.
   using CompletionCallback = std::function<void(ExitStatus)>;

   explicit StdioReply(Service::Logger* logger);

   void SetCompletionCallback(const CompletionCallback& callback) { _onComplete = callback; }

   void Write(const char* data, int32_t length) override;
   void Close() override;
   void WriteReply(Xml::Node* body) override;
   void WriteFault(FaultCode code, const std::string& faultString, const std::string& faultActor,
                   Xml::Node* detail) override;
   void CreateFaultDetailNode(Ref<Xml::ElementNode>& detail) override;
   void FlushResponse() override;
   void FlushFault() override;
   void ResetResponse() override { Reset(false); }
   void ResetFault() override { Reset(true); }
   void ResetFaultAndClose() override { Reset(true); }

protected:
   // Writes all that makes up the reply.
   virtual void CompleteResponse();
   void FinishOutput();

   Service::Logger* GetLogger() const { return _logger.Get(); }
   bool IsFault() const { return _isFault; }

private:
   void Reset(bool isFault);
   // Completes the response, and tells how that went.
   void Complete();

   const Ref<Service::Logger> _logger;
   std::string _output;
   bool _isFault = false;
   CompletionCallback _onComplete;
};

// Puts the header of a CGI program in front.
class CgiReply : public StdioReply {
public:
   using StdioReply::StdioReply;

protected:
   void CompleteResponse() override;
};

// `fields` holds whole lines.
void WriteCgiHeader(Writer* writer, const Http::ResponseCode::Info& status,
                    const std::string& contentType, const std::string& fields);

}  // namespace Tarvex::Soap
