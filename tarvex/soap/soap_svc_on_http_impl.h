#pragma once

#include <memory>
#include <string>

#include "tarvex/core/config.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/http/server/http_session_map.h"
#include "tarvex/http/server/http_svc.h"
#include "tarvex/http/server/request_handler_mixin.h"
#include "tarvex/soap/body_spool.h"
#include "tarvex/soap/parse_queue.h"
#include "tarvex/soap/soap.h"

namespace Tarvex::Soap {

// What the services of a process share.
struct SoapSvcSurroundings {
   Ref<Service::Config::View> settings;  // null for the defaults
   Ref<Http::HttpSessionMap> sessions;
   Ref<BodySpool> spool;
   Ref<ParseQueue> queue;
};

class SoapSvcOnHttpImpl : public ObjectImpl, public virtual SoapSvc {
public:
   class RequestHandlerImpl;

   // Registers its handler with the HTTP service. The root is a full path, or empty for none.
   SoapSvcOnHttpImpl(Service::Logger* logger, Http::HttpSvc* httpSvc, const std::string& wsdlRoot,
                     const SoapSvcSurroundings& surroundings);

   void SetDispatcher(SoapDispatcher* dispatcher) override;
   void Start() override;
   void Stop() override;

private:
   const SoapSvcSurroundings _surroundings;
   // Null once it is stopped.
   Ref<Http::HttpSvc> _httpSvc;
   Ref<RequestHandlerImpl> _handler;
};

// POST is a SOAP request; GET gives the service's state, and the files of the WSDL root.
class SoapSvcOnHttpImpl::RequestHandlerImpl : public System::LockableObjectImpl,
                                              public Http::RequestHandlerMixin {
public:
   RequestHandlerImpl(Service::Logger* logger, const std::string& wsdlRoot,
                      const SoapSvcSurroundings& surroundings);

   void SetDispatcher(SoapDispatcher* dispatcher);

   void HandlePost(Http::Request* request, Http::Response* response) override;
   void HandleGet(Http::Request* request, Http::Response* response) override;
   void AddUrlHandler(const std::string&, const Http::UrlHandler&) override {}
   void RemoveUrlHandler(const std::string&) override {}
   bool FindUrlHandler(const std::string&, Http::UrlHandler&) override { return false; }

private:
   Ref<SoapDispatcher> GetDispatcher();
   void SetResponseFields(Http::Request* request, Http::Response* response);
   // Hands the request to the dispatcher, and cuts the reply off when that fails.
   void Serve(Http::Request* request, Http::Response* response, const Ref<SpooledBody>& body,
              const std::shared_ptr<ParseTurn>& turn);
   void Dispatch(Http::Request* request, Http::Response* response, Reply* reply,
                 const Ref<SpooledBody>& body, const std::shared_ptr<ParseTurn>& turn);
   bool HandleServiceStateRequest(Http::Request* request, Http::Response* response);
   // The path of the file that a target asks for; empty when there is none.
   std::string FindFile(const std::string& target) const;

   const std::string _wsdlRoot;
   const bool _enableChunkedResponses;
   const std::string _serviceState;
   const Ref<Http::HttpSessionMap> _sessions;
   const Ref<BodySpool> _spool;
   const Ref<ParseQueue> _queue;
   const uint64_t _longestBody;
   Ref<SoapDispatcher> _dispatcher TARVEX_GUARDED_BY(this);
};

}  // namespace Tarvex::Soap
