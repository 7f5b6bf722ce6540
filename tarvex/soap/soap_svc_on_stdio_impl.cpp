#include "tarvex/soap/soap_svc_on_stdio_impl.h"

#include <cstdlib>

#include "tarvex/core/app.h"
#include "tarvex/core/process_pool.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/soap/stdio_soap_request.h"

namespace Tarvex::Soap {

using Service::Logger;
using Service::LogTo;

void SoapSvcOnStdioImpl::Start() {
   System::GetProcessPool()->PostLongTask(
         [self = Ref<SoapSvcOnStdioImpl>(this)] { self->ServeRequest(); });
}

Ref<Reader> SoapSvcOnStdioImpl::CreateInput() {
   Ref<Reader> input;
   System::GetSystemFactorySafe()->CreateConsoleReader(input);
   return input;
}

void SoapSvcOnStdioImpl::ServeRequest() {
   try {
      Dispatch();
      return;
   } catch (const InvalidRequestException& exception) {
      LogTo(_logger.Get(), Logger::kError, "Client sent us an invalid SOAP request: %1",
            &exception);
   } catch (const Exception& exception) {
      LogTo(_logger.Get(), Logger::kError, "Exception while dispatching SOAP request: %1",
            &exception);
   } catch (...) {
      LogTo(_logger.Get(), Logger::kError, "Unknown exception while dispatching SOAP request");
   }
   ExitWithStatus(ExitStatus::kNoReply);
}

void SoapSvcOnStdioImpl::Dispatch() {
   if (!_dispatcher) {
      throw InvalidStateException("No dispatcher has been set");
   }
   const Ref<Reader> input = CreateInput();
   const Ref<StdioReply> reply = CreateReply();
   reply->SetCompletionCallback([self = Ref<SoapSvcOnStdioImpl>(this)](ExitStatus status) {
      LogTo(self->_logger.Get(), Logger::kVerbose, "Request complete");
      self->ExitWithStatus(status);
   });
   constexpr int64_t kIdleTimeout = 30'000'000;
   Ref<Session> session;
   CreateSession(kIdleTimeout, session);
   std::optional<std::string> soapAction;
   GetSoapAction(soapAction);
   const auto request = MakeRef<StdioSoapRequest>(_logger.Get(), input.Get(), soapAction);
   LogTo(_logger.Get(), Logger::kVerbose, "Dispatching stdin request");
   _dispatcher->Dispatch(request.Get(), reply.Get(), session.Get());
   LogTo(_logger.Get(), Logger::kVerbose, "Request dispatch complete");
}

void SoapSvcOnStdioImpl::ExitWithStatus(ExitStatus status) {
   const auto code = static_cast<int32_t>(status);
   LogTo(_logger.Get(), Logger::kTrivia, "Stdin request completed, exit status %1", code);
   LogTo(_logger.Get(), Logger::kTrivia, "Server stopping...");
   if (Service::App* const app = Service::GetApp()) {
      app->SetExitCode(code);  // the pool's end may take the main thread to the end of the process
      app->StopThreadPool();
   }
   LogTo(_logger.Get(), Logger::kTrivia, "Server exiting...");
   std::_Exit(code);
}

void CreateSoapSvcOnStdio(Logger* logger, Ref<SoapSvc>& out) {
   out = MakeRef<SoapSvcOnStdioImpl>(logger->CreateLogger("SoapSvcOnStdio").Get());
}

}  // namespace Tarvex::Soap
