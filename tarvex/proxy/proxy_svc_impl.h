#pragma once

#include <atomic>
#include <chrono>
#include <memory>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/proxy/client_blacklist.h"
#include "tarvex/proxy/endpoint_table.h"
#include "tarvex/proxy/proxy_settings.h"
#include "tarvex/proxy/proxy_svc.h"
#include "tarvex/proxy/request_buffer.h"
#include "tarvex/proxy/ssl_context_pool.h"
#include "tarvex/stream/accept_loop.h"

namespace Tarvex::Http {

// Accepts clients and gives each its handler. Also keeps what the handlers share. The object's own
// lock guards what a host may change meanwhile.
class ProxySvcImpl : public virtual ProxySvc,
                     public System::RWLockableObjectImpl,
                     public System::AcceptLoop {
public:
   // The views may be null.
   struct Views {
      Ref<Service::Config::View> http;  // "tarvex/http"
      Ref<Service::Config::View> ssl;   // "tarvex/ssl"
   };

   ProxySvcImpl(Service::Logger* logger, System::ServerSocket* socket, Ssl::SSLContext* sslContext,
                int32_t httpsPort, bool useSSL, ConnectionsPerEndpoint* connections,
                const ProxySettings& settings, const Views& views);

   void Start() override;
   void Stop() override;
   void AddEndpoint(EndpointSpec* spec) override;
   void RemoveEndpoint(const std::string& serverNamespace) override;
   void SetEndpoints(const std::vector<Ref<EndpointSpec>>& specs) override;
   void GetEndpoints(std::vector<Ref<EndpointSpec>>& out) override;
   void FindEndpoint(const std::string& path, bool exactOnly, Ref<EndpointSpec>& out) override;
   void SetRedirectLocalClients(bool redirect) override;
   bool GetRedirectLocalClients() override;
   void SetSSLContext(Ssl::SSLContext* context) override;
   std::string ToString() const override;

   // For the handlers. What never changes:
   const ProxySettings& GetSettings() const { return _settings; }
   const RequestBuffer::Settings& GetBufferSettings() const { return _bufferSettings; }
   size_t GetMaxCertificateSize() const { return _maxCertificateSize; }
   int64_t GetReadTimeout() const { return _readTimeout; }
   int64_t GetWriteTimeout() const { return _writeTimeout; }
   int32_t GetHttpsPort() const { return _httpsPort; }
   bool UsesSSL() const { return _useSSL; }
   const std::string& GetClientCAListFile() const { return _clientCAListFile; }
   ConnectionsPerEndpoint* GetConnectionsPerEndpoint() const { return _connections.Get(); }
   // As EndpointTable::FindForTarget.
   bool FindEndpointForTarget(const std::string& target, Ref<EndpointSpec>& out);
   // For a new connection over TLS. It has no context when the proxy has none.
   std::shared_ptr<CtxLease> MakeCtxLease();

private:
   // Counts one client, until the last reference goes.
   class ClientSlot;

   bool HasTls() const TARVEX_REQUIRES_SHARED(this) { return _sslContext || _sslContextPool; }

   bool IsStopped() const;
   // While clients are below their limit, one accept is pending or about to be retried.
   void IssueAccept();
   bool OnAccepted() override;
   void OnReady(System::Stream* stream, Exception* exception) override;
   void OnAcceptFailed(const Exception& exception, bool isFinal) override;
   void HandlerDone();

   void HandleAcceptedStream(System::Stream* stream, const Ref<Object>& slot);
   bool IsBlacklisted(System::Stream* stream);
   void OnHandshake(System::Stream* stream, const Ref<Object>& slot, Exception* exception);
   void StartHandler(System::Stream* stream, const Ref<Object>& slot);

   const Ref<Service::Logger> _logger;
   const ProxySettings _settings;
   const int32_t _httpsPort;
   const bool _useSSL;
   const Ref<ConnectionsPerEndpoint> _connections;  // may be null
   const int64_t _readTimeout;                      // microseconds, here and below
   const int64_t _writeTimeout;
   const int32_t _maxConnections;        // 0 for no limit
   const std::string _clientCAListFile;  // empty for none
   const size_t _maxCertificateSize;     // of a client's, in Base64
   const RequestBuffer::Settings _bufferSettings;

   ClientBlacklist _blacklist;
   std::atomic<int32_t> _numHandlers{0};  // counted only with a limit

   mutable Platform::Mutex _acceptLock;
   Ref<System::ServerSocket> _socket TARVEX_GUARDED_BY(_acceptLock);  // null once stopped

   EndpointTable _endpoints TARVEX_GUARDED_BY(this);
   // At most one of the two.
   Ref<Ssl::SSLContext> _sslContext TARVEX_GUARDED_BY(this);
   Ref<SSLContextPool> _sslContextPool TARVEX_GUARDED_BY(this);
   bool _redirectLocalClients TARVEX_GUARDED_BY(this) = false;
};

}  // namespace Tarvex::Http
