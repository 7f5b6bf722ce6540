#pragma once

#include "tarvex/soap/soap_svc_on_stdio_impl.h"

namespace Tarvex::Soap {

// The same behind a web server, which says in the environment what the client sent.
class CgiSoapSvcImpl : public SoapSvcOnStdioImpl {
public:
   using SoapSvcOnStdioImpl::SoapSvcOnStdioImpl;

protected:
   Ref<StdioReply> CreateReply() override { return MakeRef<CgiReply>(GetLogger()); }
   // Ends with the body: web servers need not end the input there.
   Ref<Reader> CreateInput() override;
   void GetSoapAction(std::optional<std::string>& action) override;
   void ServeRequest() override;

private:
   [[noreturn]] void Refuse(const Http::ResponseCode::Info& status, const std::string& fields,
                            const std::string& message, const char* end);
};

}  // namespace Tarvex::Soap
