/*
 * Serves one SOAP request as a CGI program: the environment supplies the method, the action and
 * the length of the body, and the base class does the rest over standard input and output.
 * ServeRequest lets only POST through to it; all else ends in Refuse, which replies in plain text
 * and ends the process.
 */
#include "tarvex/soap/cgi_soap_svc_impl.h"

#include <charconv>
#include <cstdlib>

#include "tarvex/core/system_factory.h"
#include "tarvex/http/message/constants.h"
#include "tarvex/soap/stdio_soap_request.h"

namespace Tarvex::Soap {

using Service::Logger;
using Service::LogTo;

namespace {

// Keeps a variable that is not set apart from one that is empty.
std::optional<std::string> GetVariable(const char* name) {
   const char* const value = std::getenv(name);
   return value ? std::optional<std::string>(value) : std::nullopt;
}

}  // namespace

Ref<Reader> CgiSoapSvcImpl::CreateInput() {
   const Ref<Reader> input = SoapSvcOnStdioImpl::CreateInput();
   const std::string length = GetVariable("CONTENT_LENGTH").value_or("");
   const char* const end = length.data() + length.size();
   uint64_t count = 0;
   const auto result = std::from_chars(length.data(), end, count);
   // The whole text has to be a number that fits. An empty text, "-1", "12a" and a number beyond
   // 64 bits all fail here, and the input is then used without a limit.
   if (result.ec != std::errc() || result.ptr != end) {
      return input;
   }
   return MakeRef<LimitedReader>(input.Get(), count);
}

void CgiSoapSvcImpl::GetSoapAction(std::optional<std::string>& action) {
   action = GetVariable("HTTP_SOAPACTION");
   // The size is checked so that a lone quote is not taken for both the first and the last.
   // `"urn:a"` becomes `urn:a`, and `""` becomes an action that is set but empty.
   if (action && action->size() >= 2 && action->front() == '"' && action->back() == '"') {
      action = action->substr(1, action->size() - 2);
   }
}

void CgiSoapSvcImpl::ServeRequest() {
   const std::optional<std::string> method = GetVariable("REQUEST_METHOD");
   if (!method) {
      // Refuse does not return, so `method` has a value from here on.
      Refuse(Http::ResponseCode::InternalServerError, "",
             "Missing environment variable REQUEST_METHOD", "");
   }
   if (*method != "POST") {
      const auto uri = GetVariable("REQUEST_URI");
      const std::string message =
            uri ? ASPrint("HTTP method %1 not supported for URL: %2", *method, *uri)
                : ASPrint("HTTP method %1 not supported for URL: %2/%3?%4", *method,
                          GetVariable("SCRIPT_NAME").value_or(""),
                          GetVariable("PATH_INFO").value_or(""),
                          GetVariable("QUERY_STRING").value_or(""));
      Refuse(Http::ResponseCode::MethodNotAllowed, "Allow: POST\r\n", message, "\n");
   }
   SoapSvcOnStdioImpl::ServeRequest();
}

void CgiSoapSvcImpl::Refuse(const Http::ResponseCode::Info& status, const std::string& fields,
                            const std::string& message, const char* end) {
   LogTo(GetLogger(), Logger::kWarning, "%1", message);
   // A reply that cannot be written is only logged, so that the process still ends with the status
   // below.
   try {
      Ref<Writer> output;
      System::GetSystemFactorySafe()->CreateConsoleWriter(output);
      WriteCgiHeader(output.Get(), status, std::string(Http::MediaType::kPlain), fields);
      const std::string text = message + end;
      output->Write(text.data(), static_cast<int32_t>(text.size()));
   } catch (const Exception& exception) {
      LogTo(GetLogger(), Logger::kError, "Failed to write the reply: %1", &exception);
   }
   ExitWithStatus(ExitStatus::kNoReply);
}

void CreateCgiSoapSvc(Logger* logger, Ref<SoapSvc>& out) {
   out = MakeRef<CgiSoapSvcImpl>(logger->CreateLogger("CgiSoapSvc").Get());
}

}  // namespace Tarvex::Soap
