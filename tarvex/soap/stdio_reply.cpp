#include "tarvex/soap/stdio_reply.h"

#include "tarvex/core/system_factory.h"
#include "tarvex/http/message/constants.h"
#include "tarvex/soap/envelope.h"

namespace Tarvex::Soap {

using Service::Logger;
using Service::LogTo;

namespace {

Ref<Writer> OpenOutput() {
   Ref<Writer> writer;
   System::GetSystemFactorySafe()->CreateConsoleWriter(writer);
   return writer;
}

}  // namespace

StdioReply::StdioReply(Logger* logger) : _logger(logger) {
   Reset(false);
}

void StdioReply::Write(const char* data, int32_t length) {
   LogTo(_logger.Get(), Logger::kTrivia, "Write %1 bytes", length);
   _output.append(data, static_cast<size_t>(length));
   if (_logger->IsLevel(Logger::kTrivia)) {
      LogTo(_logger.Get(), Logger::kTrivia, "Wrote %1",
            std::string(data, static_cast<size_t>(length)));
   }
}

void StdioReply::Close() {
   LogTo(_logger.Get(), Logger::kTrivia, "StdioReply: Close");
}

void StdioReply::WriteReply(Xml::Node* body) {
   LogTo(_logger.Get(), Logger::kTrivia, "StdioReply: WriteReply");
   WriteBodyNodes(body, this, _logger.Get());
   Complete();
}

void StdioReply::WriteFault(FaultCode code, const std::string& faultString,
                            const std::string& faultActor, Xml::Node* detail) {
   LogTo(_logger.Get(), Logger::kTrivia, "StdioReply: WriteFault");
   Ref<Xml::Node> fault;
   BuildFaultNode(code, faultString, faultActor, detail, fault);
   _isFault = true;
   WriteReply(fault.Get());
}

void StdioReply::CreateFaultDetailNode(Ref<Xml::ElementNode>& detail) {
   LogTo(_logger.Get(), Logger::kTrivia, "StdioReply: CreateFaultDetailNode");
   BuildFaultDetailNode(detail);
}

void StdioReply::FlushResponse() {
   LogTo(_logger.Get(), Logger::kTrivia, "StdioReply: FlushResponse");
   _isFault = false;
   Complete();
}

void StdioReply::FlushFault() {
   LogTo(_logger.Get(), Logger::kTrivia, "StdioReply: FlushFault");
   _isFault = true;
   Complete();
}

void StdioReply::Reset(bool isFault) {
   LogTo(_logger.Get(), Logger::kTrivia, "StdioReply: Reset");
   _isFault = isFault;
   _output.clear();
   WriteText(this, kEnvelopeStart);
}

void StdioReply::Complete() {
   ExitStatus status = _isFault ? ExitStatus::kFault : ExitStatus::kReply;
   try {
      CompleteResponse();
   } catch (const Exception& exception) {
      LogTo(_logger.Get(), Logger::kError, "Failed to write the reply: %1", &exception);
      status = ExitStatus::kNoReply;
   }
   if (_onComplete) {
      _onComplete(status);
   }
}

void StdioReply::CompleteResponse() {
   LogTo(_logger.Get(), Logger::kTrivia, "StdioReply: CompleteResponse");
   FinishOutput();
}

void StdioReply::FinishOutput() {
   WriteText(this, kEnvelopeEnd);
   WriteText(OpenOutput().Get(), _output);
}

void CgiReply::CompleteResponse() {
   LogTo(GetLogger(), Logger::kTrivia, "CgiReply: CompleteResponse");
   WriteCgiHeader(OpenOutput().Get(),
                  IsFault() ? Http::ResponseCode::InternalServerError : Http::ResponseCode::Ok,
                  std::string(Http::MediaType::kXml), "");
   FinishOutput();
}

void WriteCgiHeader(Writer* writer, const Http::ResponseCode::Info& status,
                    const std::string& contentType, const std::string& fields) {
   WriteText(writer, ASPrint("Content-Type: %1\r\nStatus: %2 %3\r\n%4\r\n", contentType,
                             status.code, status.reason, fields));
}

}  // namespace Tarvex::Soap
