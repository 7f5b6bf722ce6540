#pragma once

#include <optional>
#include <string>

#include "tarvex/soap/soap.h"
#include "tarvex/soap/stdio_reply.h"

namespace Tarvex::Soap {

// Serves the one request of a process, and ends the process with it.
class SoapSvcOnStdioImpl : public ObjectImpl, public virtual SoapSvc {
public:
   explicit SoapSvcOnStdioImpl(Service::Logger* logger) : _logger(logger) {}

   void SetDispatcher(SoapDispatcher* dispatcher) override { _dispatcher = dispatcher; }
   void Start() override;
   // The reply ends the process.
   void Stop() override {}

protected:
   virtual Ref<StdioReply> CreateReply() { return MakeRef<StdioReply>(_logger.Get()); }
   virtual Ref<Reader> CreateInput();
   virtual void GetSoapAction(std::optional<std::string>&) {}
   virtual void ServeRequest();

   [[noreturn]] void ExitWithStatus(ExitStatus status);
   Service::Logger* GetLogger() const { return _logger.Get(); }

private:
   void Dispatch();

   const Ref<Service::Logger> _logger;
   Ref<SoapDispatcher> _dispatcher;
};

}  // namespace Tarvex::Soap
