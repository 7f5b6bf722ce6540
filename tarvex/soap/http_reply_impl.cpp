/*
 * Sends a SOAP envelope as an HTTP response in one of two ways. WriteReply and WriteFault build
 * the text in memory and pass it to Send, while Write streams a body piece by piece until a flush
 * adds the end of the envelope. Both ways share a flag that tells whether the start has been
 * written. Once an asynchronous send has begun, further writes and resets throw IOException.
 */
#include "tarvex/soap/http_reply_impl.h"

#include "tarvex/http/message/constants.h"
#include "tarvex/http/server/server_settings.h"
#include "tarvex/soap/envelope.h"

namespace Tarvex::Soap {

using Service::Logger;
using Service::LogTo;

namespace {

void LogFailure(Logger* logger, const Exception& exception) {
   LogTo(logger, Logger::kVerbose, "Failed to write reply to connection; %1", &exception);
}

}  // namespace

void HttpReplyImpl::Write(const char* data, int32_t length) {
   if (_isSending) {
      throw IOException("The reply has been sent already; cannot write more");
   }
   if (!_isEnvelopeStarted) {
      WriteText(_response.Get(), kEnvelopeStart);
      _isEnvelopeStarted = true;
   }
   _response->Write(data, length);
}

void HttpReplyImpl::Close() {
   // The pending write completes the response itself, so closing here would cut it off.
   if (!_isSending) {
      _response->Close();
   }
}

void HttpReplyImpl::WriteReply(Xml::Node* body) {
   // Failures go to the log and not to the caller, who cannot tell from the return whether the
   // reply went out.
   try {
      const Ref<StringWriter> text = CreateStringWriter();
      if (!_isEnvelopeStarted) {
         WriteText(text.Get(), kEnvelopeStart);
      }
      WriteBodyNodes(body, text.Get(), _logger.Get());
      WriteText(text.Get(), kEnvelopeEnd);
      Send(text);
   } catch (const Exception& exception) {
      LogFailure(_logger.Get(), exception);
   }
}

void HttpReplyImpl::Send(const Ref<StringWriter>& text) {
   if (_isSending) {
      throw IOException("The reply has been sent already; cannot write more");
   }
   const std::string& data = text->GetString();
   // When Write has already begun the envelope, even a short rest takes the asynchronous path
   // below.
   if (!_isEnvelopeStarted && data.size() <= Http::GetBufferSize() - Http::kBufferReserve) {
      // One block, which goes without waiting.
      _isEnvelopeStarted = true;
      WriteText(_response.Get(), data);
      _response->Complete();
      return;
   }
   // The callback holds the text, because the data pointer refers into it until the write is over.
   // It takes the logger and not this object, which may be gone by then.
   _response->AsyncWrite(data.data(), static_cast<int64_t>(data.size()),
                         [text, logger = _logger](Http::Response* response, Exception* exception) {
                            try {
                               if (exception) {
                                  exception->Throw();
                               }
                               response->Complete();
                            } catch (const Exception& fault) {
                               LogFailure(logger.Get(), fault);
                            }
                         });
   _isSending = true;
}

void HttpReplyImpl::WriteFault(FaultCode code, const std::string& faultString,
                               const std::string& faultActor, Xml::Node* detail) {
   Ref<Xml::Node> fault;
   // An unknown code throws here, before the status is changed and outside the try block of
   // WriteReply, so the caller sees it.
   BuildFaultNode(code, faultString, faultActor, detail, fault);
   _response->SetStatus(Http::ResponseCode::InternalServerError);
   WriteReply(fault.Get());
}

void HttpReplyImpl::CreateFaultDetailNode(Ref<Xml::ElementNode>& detail) {
   BuildFaultDetailNode(detail);
}

void HttpReplyImpl::Flush(const Http::ResponseCode::Info& status) {
   // The head of a longer reply goes out while it is written.
   _response->SetStatus(status);
   // Goes through this object's own Write, so that a reply without any body still gets the start
   // of its envelope.
   WriteText(this, kEnvelopeEnd);
   _response->Complete();
}

void HttpReplyImpl::FlushResponse() {
   Flush(Http::ResponseCode::Ok);
}

void HttpReplyImpl::FlushFault() {
   Flush(Http::ResponseCode::InternalServerError);
}

void HttpReplyImpl::Reset(void (Http::Response::*reset)()) {
   if (_isSending) {
      throw IOException("Data already transmitted; cannot reset.");
   }
   (_response.Get()->*reset)();
   _response->SetCacheable(false);
   _response->SetContentType(std::string(Http::MediaType::kXml), "utf-8");
   _isEnvelopeStarted = false;
}

void HttpReplyImpl::ResetResponse() {
   Reset(&Http::Response::Reset);
}

void HttpReplyImpl::ResetFault() {
   Reset(&Http::Response::ResetToError);
}

void HttpReplyImpl::ResetFaultAndClose() {
   Reset(&Http::Response::ResetToErrorAndClose);
}

}  // namespace Tarvex::Soap
