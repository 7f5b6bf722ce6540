/*
 * Puts a SOAP service on an HTTP server. A POST passes HandlePost, which checks its length and has
 * the body collected, then the parse queue, then Serve and Dispatch, which find the session and
 * call the dispatcher. The later steps may run after HandlePost has returned, so references keep
 * the handler, the request and the response alive. A GET is answered with the state document or a
 * file below the WSDL root. The settings for bodies and chunking are read when the service is
 * made, those for sessions at Start. After Stop the service cannot be started again.
 */
#include "tarvex/soap/soap_svc_on_http_impl.h"

#include <algorithm>

#include "tarvex/core/app_settings.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/core/string_util.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/http/message/constants.h"
#include "tarvex/http/server/document_roots.h"
#include "tarvex/http/server/request_impl.h"
#include "tarvex/http/server/resolve_session.h"
#include "tarvex/http/server/send_file.h"
#include "tarvex/lib/host/uuid.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/memory.h"
#include "tarvex/platform/path.h"
#include "tarvex/soap/collect_body.h"
#include "tarvex/soap/constants.h"
#include "tarvex/soap/http_reply_impl.h"
#include "tarvex/soap/soap_request_impl.h"
#include "tarvex/system/file.h"
#include "tarvex/xml/document_handler.h"

namespace Tarvex::Soap {

using Http::Request;
using Http::Response;
using Service::Logger;
using Service::LogTo;
using System::Synchronized;

namespace {

constexpr char kClientCookie[] = "ostrel_client";
constexpr std::string_view kWsdlQuery = "?wsdl";
constexpr int32_t kHttp11 = 0x110;

// The handler keeps the result, so all state answers of one service carry the same id, and a new
// service shows a new one.
std::string MakeServiceState() {
   const std::unique_ptr<char, decltype(&free)> id(UUID_CreateRandom(), free);
   return ASPrint(
         "<?xml version=\"1.0\" encoding=\"UTF-8\"?><service><instanceId>%1</instanceId></service>",
         id.get());
}

// Keeps a missing field (nullopt) apart from one that is present but empty.
std::optional<std::string> GetField(Request* request, const char* name) {
   std::string value;
   return request->GetField(name, value) ? std::optional(value) : std::nullopt;
}

// A missing cookie gives an empty string, not nullopt, so GetOstrelClient of the request returns
// true either way.
std::string GetClientKind(Request* request) {
   Ref<Http::Cookie> cookie;
   return request->GetCookie(kClientCookie, cookie) ? cookie->GetValue() : "";
}

Ref<SoapSvc> MakeSoapSvcOnHttp(Logger* logger, Http::HttpSvc* httpSvc,
                               const std::string& wsdlRoot) {
   return MakeRef<SoapSvcOnHttpImpl>(
         logger, httpSvc, wsdlRoot,
         SoapSvcSurroundings{Service::GetAppSettings(), &Http::GetHttpSessionMap(), GetBodySpool(),
                             GetParseQueue()});
}

}  // namespace

// --- The service ---

SoapSvcOnHttpImpl::SoapSvcOnHttpImpl(Logger* logger, Http::HttpSvc* httpSvc,
                                     const std::string& wsdlRoot,
                                     const SoapSvcSurroundings& surroundings)
      : _surroundings(surroundings),
        _httpSvc(httpSvc),
        _handler(new RequestHandlerImpl(logger, wsdlRoot, surroundings)) {
   _httpSvc->SetDefaultRequestHandler(_handler.Get());
}

// Does nothing after Stop, which has dropped the handler.
void SoapSvcOnHttpImpl::SetDispatcher(SoapDispatcher* dispatcher) {
   if (_handler) {
      _handler->SetDispatcher(dispatcher);
   }
}

void SoapSvcOnHttpImpl::Start() {
   if (!_httpSvc) {
      throw InvalidStateException("The SOAP service has been stopped");
   }
   // The parameters belong to the session map, which several services may share: the last one to
   // start sets them for all. Values already there go in as the fallbacks of the settings.
   Http::HttpSessionParameters parameters = _surroundings.sessions->GetParameters();
   const auto read = [this](const char* key, auto& value) {
      value = Service::ReadSetting(_surroundings.settings.Get(), key, value);
   };
   read("tarvex/soap/sessionTimeout", parameters.sessionTimeout);
   read("tarvex/soap/maxSessionCount", parameters.maxSessionCount);
   read("tarvex/soap/csrfTokenHeaderName", parameters.csrfTokenHeaderName);
   // Must come before the HTTP service starts, so that the first request already meets these
   // limits.
   _surroundings.sessions->SetParameters(parameters);
   _httpSvc->Start();
}

// A second call finds no service and does nothing. Requests still under way hold references to the
// handler, which may therefore outlive this call.
void SoapSvcOnHttpImpl::Stop() {
   if (_httpSvc) {
      _httpSvc->Stop();
      _httpSvc.Reset();
      _handler.Reset();
   }
}

// --- Its requests ---

SoapSvcOnHttpImpl::RequestHandlerImpl::RequestHandlerImpl(Logger* logger,
                                                          const std::string& wsdlRoot,
                                                          const SoapSvcSurroundings& surroundings)
      : RequestHandlerMixin(logger),
        _wsdlRoot(wsdlRoot),
        _enableChunkedResponses(Service::ReadSetting(surroundings.settings.Get(),
                                                     "tarvex/soap/enableChunkedResponses", true)),
        _serviceState(MakeServiceState()),
        _sessions(surroundings.sessions),
        _spool(surroundings.spool),
        _queue(surroundings.queue),
        _longestBody(std::min(Xml::GetLongestText(surroundings.settings.Get()),
                              surroundings.spool->GetLongestBody())) {
   LogTo(logger, Logger::kInfo, "enableChunkedResponses: %1", _enableChunkedResponses);
}

void SoapSvcOnHttpImpl::RequestHandlerImpl::SetDispatcher(SoapDispatcher* dispatcher) {
   Ref<SoapDispatcher> kept(dispatcher);  // the old one goes without the lock
   // Declared after kept and so destroyed before it: the lock is released first, then the
   // reference to the old dispatcher.
   const Synchronized lock(this);
   _dispatcher.Swap(kept);
}

// The returned reference keeps the dispatcher alive for a request in progress, even if
// SetDispatcher replaces it meanwhile.
Ref<SoapDispatcher> SoapSvcOnHttpImpl::RequestHandlerImpl::GetDispatcher() {
   const Synchronized lock(this);
   return _dispatcher;
}

void SoapSvcOnHttpImpl::RequestHandlerImpl::SetResponseFields(Request* request,
                                                              Response* response) {
   response->SetCacheable(false);
   response->SetContentType(std::string(Http::MediaType::kXml), "utf-8");
   // HTTP/1.0 has no chunked encoding, so older clients get a plain response.
   if (_enableChunkedResponses && request->GetVersion() >= kHttp11) {
      response->EnableChunking();
   }
}

// A client gets neither a thread nor a session before all of its request is there and its turn has
// come.
void SoapSvcOnHttpImpl::RequestHandlerImpl::HandlePost(Request* request, Response* response) {
   SetResponseFields(request, response);
   // The limit is the lower one of what the settings and the spool allow. Only a declared length
   // can be judged here; for chunked bodies the limit goes to CollectBody. The refusal precedes
   // 100 Continue, so a client that asks first is not told to send a body in vain.
   if (!request->IsChunked() && request->GetContentLength() > static_cast<int64_t>(_longestBody)) {
      response->SendStatus(Http::ResponseCode::RequestEntityTooLarge);
      return;
   }
   if (request->IsExpect100Continue() && request->GetVersion() >= kHttp11) {
      response->SendContinue();
   }
   CollectBody(request, response, _longestBody, _spool.Get(), _queue.Get(),
               [self = Ref<RequestHandlerImpl>(this), keptRequest = Ref<Request>(request),
                keptResponse = Ref<Response>(response)](const Ref<SpooledBody>& body) {
                  // Copies all it uses, because it may wait in the queue when the reference to the
                  // body is no longer valid.
                  self->_queue->Run(*body, [=](const std::shared_ptr<ParseTurn>& turn) {
                     self->Serve(keptRequest.Get(), keptResponse.Get(), body, turn);
                  });
               });
}

// Catches whatever a dispatcher throws, also types that are no Exception, and closes the reply, so
// that the client sees the connection end. A reply that was complete before the throw still
// arrives.
void SoapSvcOnHttpImpl::RequestHandlerImpl::Serve(Request* request, Response* response,
                                                  const Ref<SpooledBody>& body,
                                                  const std::shared_ptr<ParseTurn>& turn) {
   const auto reply = MakeRef<HttpReplyImpl>(response, GetLogger());
   try {
      Dispatch(request, response, reply.Get(), body, turn);
   } catch (...) {
      Http::LogHostFailure(GetLogger(), "Exception while dispatching SOAP request on stream %1: %2",
                           request);
      reply->Close();
   }
}

void SoapSvcOnHttpImpl::RequestHandlerImpl::Dispatch(Request* request, Response* response,
                                                     Reply* reply, const Ref<SpooledBody>& body,
                                                     const std::shared_ptr<ParseTurn>& turn) {
   const Ref<SoapDispatcher> dispatcher = GetDispatcher();
   // Checked before the session is resolved, so that a request nobody can answer does not use up
   // one of a limited number of sessions.
   if (!dispatcher) {
      LogTo(GetLogger(), Logger::kError, "No dispatcher has been set");
      response->SendStatus(Http::ResponseCode::InternalServerError);
      return;
   }
   Ref<Session> session;
   if (Http::ResolveSession(*_sessions, request, std::string(kSessionCookie), response, session) ==
       Http::NoSession) {
      // Happens, for instance, when maxSessionCount is 1 and a logged-in user holds that session.
      response->SendStatus(Http::ResponseCode::ServiceUnavailable);
      return;
   }
   const auto soapRequest = MakeRef<SoapRequestImpl>(request, GetField(request, "SOAPAction"),
                                                     GetField(request, "User-Agent"),
                                                     GetClientKind(request), body, turn);
   // Runs also when the dispatcher throws. It is declared after soapRequest, so the request still
   // exists then.
   const ScopeGuard end([&] {
      soapRequest->EndTurn();  // also of a host that keeps the request unread
      // The heap of each thread would keep its last document.
      constexpr int64_t kLarge = 1 << 20;
      // The size adds bodies and their documents: 200'000 for a body and 900'000 for its document
      // make 1'100'000, which is above 1'048'576, so memory is returned; with a document of
      // 800'000 it is not. What is parsed after the dispatcher has returned is not counted.
      if (const int64_t size = soapRequest->GetParsedSize(); size > kLarge) {
         Platform::ReturnFreeMemory(size);
      }
   });
   dispatcher->Dispatch(soapRequest.Get(), reply, session.Get());
}

// With a file api/service.wsdl in the root, /api/service?wsdl gives that file, while /api/service
// gives the state even if a file of that name exists.
void SoapSvcOnHttpImpl::RequestHandlerImpl::HandleGet(Request* request, Response* response) {
   const std::string target = request->GetURI();
   std::string path = FindFile(target);
   // A WSDL file goes before the state of a service that bears the name.
   if (!(target.ends_with(kWsdlQuery) && !path.empty()) &&
       HandleServiceStateRequest(request, response)) {
      return;
   }
   // Must come before the test of the path, which is empty as well when there is no root: such a
   // service answers 501, not 404.
   if (_wsdlRoot.empty()) {
      LogTo(GetLogger(), Logger::kVerbose, "Empty WSDL root, failing");
      response->SendStatus(Http::ResponseCode::NotImplemented);
      return;
   }
   if (path.empty()) {
      response->SendStatus(Http::ResponseCode::NotFound);
      return;
   }
   SetResponseFields(request, response);
   Http::SendFile(path, response);
}

std::string SoapSvcOnHttpImpl::RequestHandlerImpl::FindFile(const std::string& target) const {
   std::string name = target;
   if (name.ends_with(kWsdlQuery)) {
      // In /api/service?wsdl, 17 characters long, position 17 - 5 = 12 holds the question mark,
      // and the name becomes /api/service.wsdl. Other queries stay part of the name and so find no
      // ordinary file.
      name[name.size() - kWsdlQuery.size()] = '.';
   }
   // Asked of the name as it came, before it is normalised: /api/../api/a.xsd is refused although
   // it leads back into the root.
   if (_wsdlRoot.empty() || Http::HasParentStep(name)) {
      return "";
   }
   const std::string path = Platform::NormalisePath(Platform::JoinPath(_wsdlRoot, name));
   Platform::FileStatus status;
   // The file system is asked only about paths within the root. A folder counts as nothing found.
   const bool isFile = Http::IsWithin(path, _wsdlRoot) && Platform::GetFileStatus(path, status) &&
                       status.type == Platform::FileType::kRegular;
   return isFile ? path : "";
}

// Looks only at what precedes a query or fragment: /x/service and /service?x=1 match, /services
// does not. When it returns false the response is untouched, and HandleGet can go on to the files.
bool SoapSvcOnHttpImpl::RequestHandlerImpl::HandleServiceStateRequest(Request* request,
                                                                      Response* response) {
   const std::string target = request->GetURI();
   if (!std::string_view(target).substr(0, target.find_first_of("?#")).ends_with("/service")) {
      return false;
   }
   Ref<Session> session;
   // Everybody may know the state, also without a session.
   (void)Http::ResolveSession(*_sessions, request, std::string(kSessionCookie), response, session);
   response->SetContentType(std::string(Http::MediaType::kXml), "utf-8");
   response->SetCacheable(false);
   // The length is known, so this response is not chunked even where chunking is enabled.
   response->SetContentLength(static_cast<int64_t>(_serviceState.size()));
   response->Write(_serviceState.data(), static_cast<int32_t>(_serviceState.size()));
   LogTo(GetLogger(), Logger::kVerbose, "Responded to service state request");
   return true;
}

// --- The factories ---

void CreateSoapSvcOnHttp(Logger* logger, Http::HttpSvc* httpSvc, Ref<SoapSvc>& out) {
   // Without a root, GET serves the state only and answers 501 to other targets.
   out = MakeSoapSvcOnHttp(logger, httpSvc, "");
}

void CreateSoapSvcOnHttp(Logger* logger, Http::HttpSvc* httpSvc, const std::string& wsdlRoot,
                         Ref<SoapSvc>& out) {
   Ref<System::File> root;
   System::GetSystemFactorySafe()->GetFile(wsdlRoot, root);
   // Checked before the HTTP service is used: on failure its default handler and out stay as they
   // were.
   if (!root->Exists() || !root->IsDirectory()) {
      throw NotFoundException("Tarvex::Soap::CreateSoapSvcOnHttp: wsdlRoot = " + wsdlRoot);
   }
   out = MakeSoapSvcOnHttp(logger, httpSvc, root->GetPath());
}

}  // namespace Tarvex::Soap
