/*
 * Declares the route table and the service that first fills it, then serves from it. Handlers are
 * registered into _routes under the mutex. Start lets _served point to the same table; from then
 * on registration throws, so requests can read it without locking. The settings are fixed at
 * construction.
 */
#pragma once

#include <map>
#include <memory>
#include <string>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/http/server/http_svc.h"
#include "tarvex/http/server/server_settings.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/stream/accept_loop.h"

namespace Tarvex::Http {

// Who serves which path. Never changes once requests are looked up in it.
struct HttpRoutes {
   // For what Request::GetURI gives. Null when nobody serves it.
   Ref<RequestHandler> Find(const std::string& uri) const;

   std::map<std::string, Ref<RequestHandler>> handlers;  // by GetComparedTarget
   // Null if none was set; Find then gives null for a path without a handler.
   Ref<RequestHandler> defaultHandler;
};

class HttpSvcImpl : public ObjectImpl, public virtual HttpSvc, public System::AcceptLoop {
public:
   HttpSvcImpl(System::ServerSocket* socket, Service::Logger* logger, Service::Config::View* view,
               const std::vector<ResponseHeaderDefinition>& headers);

   void Start() override;
   void Stop() override;
   void SetDefaultRequestHandler(RequestHandler* handler) override;
   RequestHandler* GetDefaultRequestHandler() override;
   void SetRequestHandler(const std::string& path, RequestHandler* handler) override;
   int64_t GetReadTimeout() override { return _config->readTimeout; }
   int64_t GetWriteTimeout() override { return _config->writeTimeout; }
   int64_t GetAuthenticatedReadTimeout() override { return _config->authenticatedReadTimeout; }
   int64_t GetAuthenticatedWriteTimeout() override { return _config->authenticatedWriteTimeout; }
   std::string ToString() const override;

   // Copy the pointer to keep the settings beyond the life of the service.
   const std::shared_ptr<const HttpSvcConfig>& GetSharedConfig() const { return _config; }
   Service::Logger* GetConnectionLogger() const { return _connectionLogger.Get(); }
   bool IsStarted() const { return _isStarted; }
   // Null unless the service is started.
   std::shared_ptr<const HttpRoutes> GetRoutes() const { return _served.load(); }

private:
   // Register leads to kReady if there is a socket, Start to kStarted, and Stop back to kNotReady,
   // then for good.
   enum class OpState { kNotReady, kReady, kStarted };

   static const char* GetStateName(OpState state);

   bool OnAccepted() override { return true; }
   void OnReady(System::Stream* stream, Exception* exception) override;
   void OnAcceptFailed(const Exception& exception, bool isFinal) override;
   // Of a failed accept. When the socket was closed on purpose, it is no fault.
   Service::Logger::LogLevel GetFaultLevel() const TARVEX_REQUIRES(_mutex);
   void Register(const std::function<void(HttpRoutes&)>& change);

   const Ref<Service::Logger> _logger;
   const Ref<Service::Logger> _connectionLogger;
   // Declared after _logger, which its construction uses: members are made in the order of their
   // declaration.
   const std::shared_ptr<const HttpSvcConfig> _config;
   mutable Platform::Mutex _mutex;
   Ref<System::ServerSocket> _socket TARVEX_GUARDED_BY(_mutex);
   // Stop puts an empty table in its place, so it is not null.
   std::shared_ptr<HttpRoutes> _routes TARVEX_GUARDED_BY(_mutex);
   OpState _state TARVEX_GUARDED_BY(_mutex) = OpState::kNotReady;
   // Changed under the mutex together with _state, but read without it.
   std::atomic<bool> _isStarted{false};
   // What requests see.
   std::atomic<std::shared_ptr<const HttpRoutes>> _served;
};

}  // namespace Tarvex::Http
