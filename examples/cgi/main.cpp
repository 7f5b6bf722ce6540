// A SOAP service as a CGI program: the web server starts it for each request. It greets whom the
// request names:
//
//    <greet><name>Ada</name></greet>   ->   <greeting>Hello, Ada</greeting>

#include <cstdio>

#include "tarvex/tarvex.h"

using namespace Tarvex;

namespace {

class Greeter : public ObjectImpl, public Soap::SoapDispatcher {
public:
   void Dispatch(Soap::SoapRequest* request, Soap::Reply* reply, Session*) override {
      Ref<Xml::ElementNode> body, greeting;
      Ref<Xml::Node> header;
      std::string bodyNamespace, name;
      try {
         Soap::ParseSoapBody(Service::GetDefaultLoggerSafe(), request, body, header, bodyNamespace);
      } catch (const Soap::InvalidRequestException& error) {
         reply->WriteFault(Soap::ClientFaultCode, error.what(), "", nullptr);
         return;
      }
      if (!Xml::EvaluateSimplePath(body.Get(), "greet/name", name)) {
         reply->WriteFault(Soap::ClientFaultCode, "Whom shall I greet?", "", nullptr);
         return;
      }
      Ref<Xml::TextNode> text;
      Xml::CreateTextNode(text);
      text->SetText("Hello, " + name);
      Xml::CreateElementNode("", "greeting", greeting);
      greeting->AppendChild(text.Get());
      reply->WriteReply(greeting.Get());
   }
};

}  // namespace

int main() {
   try {
      Ref<Service::Config> config;
      Ref<Service::Config::View> settings;
      Service::CreateScratchConfig(config);
      config->GetRootView(settings);
      // The log would be mixed with the reply.
      settings->Set("log/outputToConsole", "false");
      settings->Set("log/outputToFiles", "false");
      Service::InitApp(config.Get());
      Ref<Soap::SoapSvc> service;
      Soap::CreateCgiSoapSvc(Service::GetDefaultLoggerSafe(), service);
      service->SetDispatcher(MakeRef<Greeter>().Get());
      service->Start();
   } catch (const std::exception& error) {
      fprintf(stderr, "%s\n", error.what());
      System::QuickExit(2);
   }
   // The reply ends the process.
   Service::GetApp()->RunMainThreadQueue();
   Service::GetApp()->Shutdown();
}
