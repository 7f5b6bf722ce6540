/*
 * Starts a SOAP service on HTTP and answers its two operations. StartSoapService reads the
 * settings, binds the port, puts the SOAP service on an HTTP service on that socket and hands it a
 * dispatcher. The dispatcher parses a request, picks the operation by namespace and element name,
 * and replies with a response or a fault. A login is kept in the session's authentication data,
 * where a later echo in the same session finds the user's name.
 */
#include "soap_service.h"

#include <crypt.h>

#include <cstring>

#include "bind_port.h"

using namespace Tarvex;
using Service::Logger;

namespace {

constexpr char kNamespace[] = "urn:tarvex:demo";

Service::StaticLogger soapLog("Soap");

// Makes the session that it is given to one of a user.
class User : public ObjectImpl, public virtual SessionAuthData {
public:
   explicit User(const std::string& name) : _name(name) {}

   std::string GetUserName() override { return _name; }
   void SessionClosed() override {}
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

private:
   const std::string _name;
};

class EchoDispatcher : public ObjectImpl, public Soap::SoapDispatcher {
public:
   EchoDispatcher(const std::string& user, const std::string& passwordHash)
         : _user(user), _passwordHash(passwordHash) {}

   void Dispatch(Soap::SoapRequest* request, Soap::Reply* reply, Session* session) override {
      Ref<Xml::ElementNode> body;
      Ref<Xml::Node> header;
      std::string bodyNamespace;
      try {
         Soap::ParseSoapBody(soapLog, request, body, header, bodyNamespace);
      } catch (const Soap::InvalidRequestException& error) {
         reply->WriteFault(Soap::ClientFaultCode, error.what(), "", nullptr);
         return;
      }
      // A body in another namespace yields an empty name, so even its "echo" ends in the fault
      // below.
      const std::string operation = bodyNamespace == kNamespace ? body->GetName() : "";
      if (operation == "echo") {
         Echo(body.Get(), reply, session);
      } else if (operation == "login") {
         Login(body.Get(), reply, session);
      } else {
         reply->WriteFault(Soap::ClientFaultCode, "There is no such operation", "", nullptr);
      }
   }

private:
   // The path starts at the body's own name: for an echo body, "text" is looked up as "echo/text".
   // The outcome isn't checked, so a missing element raises no fault here.
   static std::string GetText(Xml::ElementNode* body, const std::string& name) {
      std::string text;
      Xml::EvaluateSimplePath(body, body->GetName() + "/" + name, text);
      return text;
   }

   static Ref<Xml::ElementNode> MakeResponse(const std::string& name) {
      Ref<Xml::ElementNode> response;
      Xml::CreateElementNode("", name, response);
      // As the default namespace it also covers the children that AddText creates without a
      // prefix.
      response->SetAttribute("xmlns", kNamespace);
      return response;
   }

   static void AddText(Xml::ElementNode* parent, const std::string& name,
                       const std::string& value) {
      Ref<Xml::ElementNode> element;
      Xml::CreateElementNode("", name, element);
      Ref<Xml::TextNode> text;
      Xml::CreateTextNode(text);
      text->SetText(value);
      element->AppendChild(text.Get());
      parent->AppendChild(element.Get());
   }

   static void Echo(Xml::ElementNode* body, Soap::Reply* reply, Session* session) {
      const Ref<Xml::ElementNode> response = MakeResponse("echoResponse");
      AddText(response.Get(), "text", GetText(body, "text"));
      // Before a login the session has no user, and the response then goes without the "user"
      // element.
      if (Ref<SessionAuthData> user; session->GetAuthData(user), user) {
         AddText(response.Get(), "user", user->GetUserName());
      }
      reply->WriteReply(response.Get());
   }

   // The client gets a cookie, which leads its next requests to the same session.
   void Login(Xml::ElementNode* body, Soap::Reply* reply, Session* session) {
      const std::string user = GetText(body, "user");
      // crypt_r works in this buffer instead of a static one, so logins on several threads don't
      // disturb each other. The hash may point into it and must not be used after it is gone.
      crypt_data scratch{};
      // The stored hash also serves as the setting: crypt_r takes method and salt from it, so the
      // right password gives the same string again.
      const char* const hash =
            crypt_r(GetText(body, "password").c_str(), _passwordHash.c_str(), &scratch);
      // The null check must come before the comparison, as a std::string can't be compared with a
      // null pointer.
      if (user != _user || !hash || _passwordHash != hash) {
         reply->WriteFault(Soap::ClientFaultCode, "Wrong name or password", "", nullptr);
         return;
      }
      session->SetAuthData(MakeRef<User>(user).Get());
      reply->WriteReply(MakeResponse("loginResponse").Get());
   }

   const std::string _user;
   const std::string _passwordHash;
};

}  // namespace

Ref<Soap::SoapSvc> StartSoapService(const std::filesystem::path& folder) {
   Ref<Service::Config::View> settings;
   Service::GetApp()->GetConfig()->GetRootView(settings);
   std::string documents = "wsdl", address = "127.0.0.1", user, passwordHash;
   int32_t port = 8081;
   settings->Get("soap/documents", documents);
   settings->Get("soap/address", address);
   settings->Get("soap/port", port);
   settings->Get("soap/user", user);
   settings->Get("soap/passwordHash", passwordHash);

   const Ref<System::TCPServerSocket> socket = BindPort(address, port, "soap");
   Ref<Http::HttpSvc> http;
   Http::CreateHttpSvc(socket.Get(), nullptr, Http::GetDefaultResponseHeadersDefinitions(), http);
   Ref<Soap::SoapSvc> service;
   Soap::CreateSoapSvcOnHttp(soapLog, http.Get(), folder / documents, service);
   // Before Start, so that the first request finds a dispatcher.
   service->SetDispatcher(MakeRef<EchoDispatcher>(user, passwordHash).Get());
   service->Start();
   LogTo(soapLog, Logger::kInfo, "Answering SOAP on port %1 of %2", port, address);
   return service;
}
