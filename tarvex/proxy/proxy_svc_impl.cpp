/*
 * Takes connections from one listening socket and turns each into either a running request handler
 * or a closed stream. Start asks for the first accept; its outcome comes back through OnAccepted
 * and OnReady, passes the blacklist and, with TLS, an asynchronous handshake, and ends in
 * StartHandler. A counted slot travels along that path by reference, so that a client's place
 * becomes free however its connection ends. Time-outs and limits are read once, in the
 * constructor. The endpoint table, the TLS contexts and the redirect flag are under the object's
 * own read-write lock, the listening socket under _acceptLock.
 */
#include "tarvex/proxy/proxy_svc_impl.h"

#include "tarvex/core/app_settings.h"
#include "tarvex/core/rare_line.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/proxy/audit_event.h"
#include "tarvex/proxy/head_rewriting.h"
#include "tarvex/proxy/proxy_req_handler.h"
#include "tarvex/ssl/ssl_exceptions.h"
#include "tarvex/stream/keep_alive.h"
#include "tarvex/stream/stream_control.h"
#include "tarvex/stream/tcp_addresses.h"

namespace Tarvex::Http {

using Platform::MutexLock;
using Service::Logger;
using Service::LogTo;
using Service::ReadSetting;
using System::ReadHolder;
using System::Stream;
using System::WriteHolder;
using View = Service::Config::View;

namespace {

// Microseconds.
int64_t ReadMillisecondsSetting(View* view, Logger* logger, const char* key,
                                const char* description, int32_t defaultValue) {
   const int32_t value = ReadSetting(view, key, defaultValue);
   LogTo(logger, Logger::kInfo, "Setting %1 to %2", description,
         value < 0 ? "(disabled)" : ASPrint("%1 ms", value));
   // Widened before it is multiplied: 45'000 becomes 45'000'000, but from 2'147'484 on the product
   // would no longer fit into 32 bits. A negative value keeps its sign; IsBlacklisted, for one,
   // takes a period below 1 as off.
   return value * int64_t{1'000};
}

int32_t ReadMaxConnections(View* view, Logger* logger) {
   const int32_t value = ReadSetting(view, "maxConnections", 0);
   if (value < 0) {
      LogTo(logger, Logger::kWarning, "Max proxy connections (%1) is negative and sets no limit",
            value);
   }
   // The limit must not stay negative. With -5, OnAccepted would not see the 0 that means no limit
   // and would stop accepting at the first client, while OnReady makes slots only above 0, so that
   // nothing would ever start it again.
   const int32_t limit = std::max(value, 0);
   LogTo(logger, Logger::kInfo, "Max proxy connections set to %1",
         limit == 0 ? "(unlimited)" : std::to_string(limit));
   return limit;
}

std::string ReadClientCAListFile(View* view, Logger* logger) {
   const std::optional<std::string> file =
         Service::FindSetting<std::string>(view, "clientCAListFile");
   if (file) {
      LogTo(logger, Logger::kInfo,
            "Client certificate will be requested. CAs certificates will be read from file: %1.",
            *file);
   }
   // A missing setting and one that is set to nothing both end as the empty string; only the log
   // line above tells them apart.
   return file.value_or("");
}

size_t ReadMaxCertificateSize(View* view, Logger* logger) {
   const int32_t size = ReadSetting(view, "clientCertificateMaxSize", 4096);
   LogTo(logger, Logger::kInfo, "Setting max client certificate size to %1", size);
   // Clamped before the cast, since -1 as a size_t would be the largest size there is.
   return static_cast<size_t>(std::max(size, 0));
}

RequestBuffer::Settings MakeBufferSettings(const ProxySettings& settings, size_t certificateSize) {
   // A head may grow while it is rewritten, by a longer URI and by the client's certificate. The
   // first value is the room for both, so the certificate size has to be known before this is
   // called.
   return {GetMaxHeadGrowth(static_cast<size_t>(settings.uriMaxDistensionSize), certificateSize),
           static_cast<size_t>(settings.bufferInitSize),
           static_cast<size_t>(settings.bufferMaxSize), settings.bufferGrowRatio};
}

}  // namespace

// OnReady makes one, the handshake callback holds it meanwhile, and the handler gets it in the
// end. As the destructor does the counting, no way out of these steps has to remember it.
class ProxySvcImpl::ClientSlot : public ObjectImpl {
public:
   // For a client that OnAccepted has counted.
   explicit ClientSlot(ProxySvcImpl* service) : _service(service) {}

private:
   // Runs before _service is released, so the service is still there for HandlerDone even when
   // this slot held the last reference to it.
   ~ClientSlot() override { _service->HandlerDone(); }

   const Ref<ProxySvcImpl> _service;
};

// The members are initialized in the order in which the class declares them, and this order
// matters: _logger comes first because the functions that read settings log through it, and
// _maxCertificateSize comes before _bufferSettings, which is computed from it. Without a TLS
// context the certificate settings are not read at all, and a head gets no room for a certificate.
ProxySvcImpl::ProxySvcImpl(Logger* logger, System::ServerSocket* socket,
                           Ssl::SSLContext* sslContext, int32_t httpsPort, bool useSSL,
                           ConnectionsPerEndpoint* connections, const ProxySettings& settings,
                           const Views& views)
      : _logger(logger ? logger : Service::GetDefaultLoggerSafe()),
        _settings(settings),
        _httpsPort(httpsPort),
        _useSSL(useSSL),
        _connections(connections),
        _readTimeout(ReadMillisecondsSetting(views.http.Get(), _logger.Get(), "readTimeoutMs",
                                             "read timeout", 45'000)),
        _writeTimeout(ReadMillisecondsSetting(views.http.Get(), _logger.Get(), "writeTimeoutMs",
                                              "write timeout", 45'000)),
        _maxConnections(ReadMaxConnections(views.http.Get(), _logger.Get())),
        _clientCAListFile(sslContext ? ReadClientCAListFile(views.http.Get(), _logger.Get()) : ""),
        _maxCertificateSize(sslContext ? ReadMaxCertificateSize(views.http.Get(), _logger.Get())
                                       : 0),
        _bufferSettings(MakeBufferSettings(settings, _maxCertificateSize)),
        _blacklist(_logger.Get(), std::chrono::microseconds(ReadMillisecondsSetting(
                                        views.http.Get(), _logger.Get(), "blacklistPeriodMs",
                                        "blacklist period", 3'000))),
        _socket(socket),
        _endpoints(_logger.Get()) {
   // Both TLS members stay null then, HasTls is false, and the table refuses back ends over TLS
   // until SetSSLContext brings a context.
   if (!sslContext) {
      return;
   }
   const bool usePool = ReadSetting(views.ssl.Get(), "useSSLCtxPool", true);
   LogTo(_logger.Get(), Logger::kInfo, "tarvex/ssl/useSSLCtxPool: %1", usePool);
   // This choice lasts for the life of the proxy: SetSSLContext replaces whichever kind was made
   // here. A proxy that starts without any context takes the way of the single one later.
   if (usePool) {
      _sslContextPool = new SSLContextPool(sslContext);
   } else {
      _sslContext = CopyContext(sslContext);
   }
}

std::string ProxySvcImpl::ToString() const {
   const MutexLock lock(_acceptLock);
   return ASPrint("ProxySvcImpl(_socket = %1)", _socket ? _socket->ToString() : "");
}

void ProxySvcImpl::AddEndpoint(EndpointSpec* spec) {
   // HasTls is asked under the same lock under which the endpoint is added, so the context cannot
   // be exchanged between the test and the insertion.
   const WriteHolder lock(this);
   _endpoints.Add(spec, HasTls());
}

void ProxySvcImpl::RemoveEndpoint(const std::string& serverNamespace) {
   const WriteHolder lock(this);
   _endpoints.Remove(serverNamespace);
}

void ProxySvcImpl::SetEndpoints(const std::vector<Ref<EndpointSpec>>& specs) {
   // One write lock for the whole exchange: a request that looks for its endpoint meanwhile finds
   // the old table or the new one, never a mixture.
   const WriteHolder lock(this);
   _endpoints.Set(specs, HasTls());
}

void ProxySvcImpl::GetEndpoints(std::vector<Ref<EndpointSpec>>& out) {
   const ReadHolder lock(this);
   _endpoints.GetAll(out);
}

void ProxySvcImpl::FindEndpoint(const std::string& path, bool exactOnly, Ref<EndpointSpec>& out) {
   const ReadHolder lock(this);
   _endpoints.Find(path, exactOnly, out);
}

bool ProxySvcImpl::FindEndpointForTarget(const std::string& target, Ref<EndpointSpec>& out) {
   // The caller leaves with a reference of its own, so a request can go on with its endpoint after
   // another thread has removed it from the table.
   const ReadHolder lock(this);
   return _endpoints.FindForTarget(target, out);
}

void ProxySvcImpl::SetRedirectLocalClients(bool redirect) {
   if (_useSSL) {
      throw NotSupportedException("Not Supported");
   }
   const WriteHolder lock(this);
   _redirectLocalClients = redirect;
}

bool ProxySvcImpl::GetRedirectLocalClients() {
   const ReadHolder lock(this);
   return _redirectLocalClients;
}

void ProxySvcImpl::SetSSLContext(Ssl::SSLContext* context) {
   const WriteHolder lock(this);
   // With a single context null is allowed and turns TLS off: later TLS clients fail in
   // HandleAcceptedStream. With a pool null is refused, and the pool in use stays as it is.
   if (!_sslContextPool) {
      _sslContext = context;
   } else if (context) {
      _sslContextPool = new SSLContextPool(context);
   } else {
      throw InvalidArgumentException("The proxy needs a TLS context to make others from");
   }
}

std::shared_ptr<CtxLease> ProxySvcImpl::MakeCtxLease() {
   // The lease gets both pointers, of which at most one is set. The lock keeps them from being
   // replaced, and so perhaps freed, until the lease is built.
   const ReadHolder lock(this);
   return std::make_shared<CtxLease>(_sslContextPool.Get(), _sslContext.Get());
}

void ProxySvcImpl::Start() {
   LogTo(_logger.Get(), Logger::kInfo, "Proxy: Starting new Proxy service");
   IssueAccept();
}

void ProxySvcImpl::Stop() {
   Ref<System::ServerSocket> socket;
   {
      // The member is emptied before the socket is closed, so that the accept which fails through
      // the closing finds IsStopped true and is logged quietly. Closing happens outside the lock
      // because IsStopped and IssueAccept take it too. A second Stop finds null and merely logs.
      const MutexLock lock(_acceptLock);
      socket.Swap(_socket);
   }
   if (socket) {
      socket->Close();
   }
   LogTo(_logger.Get(), Logger::kInfo, "Stopped Proxy service");
}

bool ProxySvcImpl::IsStopped() const {
   const MutexLock lock(_acceptLock);
   return !_socket;
}

void ProxySvcImpl::IssueAccept() {
   Ref<System::ServerSocket> socket;
   {
      // The local reference keeps the socket alive if Stop runs right after the lock is released.
      const MutexLock lock(_acceptLock);
      socket = _socket;
   }
   // What makes an accept fail is often still there at once.
   constexpr int64_t kRetryDelay = 100'000;
   // Null after Stop, so a slot that becomes free later starts no new accept.
   if (socket) {
      AcceptNext(socket.Get(), kRetryDelay);
   }
}

void ProxySvcImpl::OnAcceptFailed(const Exception& exception, bool) {
   // Plain HTTP proxies write no audit event here, as "https.connect" is about TLS clients alone.
   if (_useSSL && _settings.auditLogging) {
      AuditEvent(_logger.Get(), "https.connect", false, {{"reason", "accept(2) failed"}});
   }
   // A socket that was closed on purpose has not failed.
   LogTo(_logger.Get(), IsStopped() ? Logger::kVerbose : Logger::kWarning,
         "Accept on client connection failed: %1", &exception);
}

// When this client is the last for whom there is room, the end of one of them lets the next one in.
bool ProxySvcImpl::OnAccepted() {
   // OnReady makes no slot without a limit either, so nothing would take back what was counted
   // here.
   if (_maxConnections == 0) {
      return true;
   }
   // With a limit of 2 the first client makes the count 1 and accepting goes on; the second makes
   // it 2, and the false returned below pauses it until HandlerDone.
   const int32_t count = ++_numHandlers;
   if (count < _maxConnections) {
      return true;
   }
   static constinit Service::RareLine line;
   // Clients can bring this about as often as they like, so only now and then is it a warning. The
   // static line is shared by all proxies in the process.
   LogTo(_logger.Get(), line.GetLevel(Logger::kWarning, Logger::kVerbose),
         "Num handlers (%1) exceed max allowed (%2). Throttling accept", count, _maxConnections);
   return false;
}

void ProxySvcImpl::OnReady(Stream* stream, Exception* exception) {
   // Made before anything can return or throw, because OnAccepted has counted this client already.
   // When this function is left early, the slot goes with it and the place is free again.
   const Ref<Object> slot(_maxConnections > 0 ? new ClientSlot(this) : nullptr);
   if (exception) {
      OnAcceptFailed(*exception, false);
      return;
   }
   try {
      // An exception here, such as the one for a missing TLS context, costs this client alone and
      // does not reach the accept loop.
      HandleAcceptedStream(stream, slot);
   } catch (const std::exception& fault) {
      LogTo(_logger.Get(), Logger::kError, "Failed to serve client %1: %2",
            static_cast<const Object*>(stream), fault.what());
      stream->Close();
   }
}

void ProxySvcImpl::HandlerDone() {
   // The old value decides. With a limit of 2, going from 2 to 1 issues an accept, as accepting
   // was paused; going from 1 to 0 does not, as one is pending still. The decrement is atomic, so
   // of several clients that end at once exactly one sees the limit.
   if (_numHandlers-- == _maxConnections) {
      IssueAccept();
   }
}

void ProxySvcImpl::HandleAcceptedStream(Stream* stream, const Ref<Object>& slot) {
   // Comes first, so that a client on the blacklist costs no TLS context and no handshake. Its
   // stream is closed already.
   if (IsBlacklisted(stream)) {
      return;
   }
   if (!_useSSL) {
      StartHandler(stream, slot);
      return;
   }
   const std::shared_ptr<CtxLease> lease = MakeCtxLease();
   if (!lease->GetContext()) {
      throw InvalidStateException("The proxy has no TLS context");
   }
   Ref<Ssl::SSLStream> sslStream;
   lease->GetContext()->CreateSSLStream(stream, sslStream);
   // The handshake ends after this function has returned. The callback's references keep the
   // service and the stream alive until then, and the slot keeps the client counted.
   sslStream->AsyncServerHandshake(
         [self = Ref<ProxySvcImpl>(this), slot, sslStream](Exception* exception) {
            self->OnHandshake(sslStream.Get(), slot, exception);
         });
}

bool ProxySvcImpl::IsBlacklisted(Stream* stream) {
   // Covers 0 as well as negative periods, which the log calls disabled.
   if (_blacklist.GetPeriod().count() < 1) {
      return false;
   }
   const std::optional<System::TcpAddresses> addresses = System::GetTcpAddresses(stream);
   if (!addresses) {
      return false;
   }
   // Empty when the address is not listed; otherwise the number of earlier hang-ups, which is 0 at
   // the first.
   const std::optional<int64_t> hangUps =
         _blacklist.HangUp(addresses->peer, std::chrono::steady_clock::now());
   if (!hangUps) {
      return false;
   }
   LogTo(_logger.Get(), Logger::kVerbose,
         *hangUps == 0 ? "Hanging up for the first time on blacklisted stream: %1"
                       : "Hanging up on blacklisted stream: %1",
         static_cast<const Object*>(stream));
   stream->Close();
   return true;
}

void ProxySvcImpl::OnHandshake(Stream* stream, const Ref<Object>& slot, Exception* exception) {
   const std::optional<System::TcpAddresses> addresses = System::GetTcpAddresses(stream);
   const Object* const shown = stream;
   // What a client does is no error of the server.
   std::string reason;
   // This case has to come first, since the later ones read the addresses. An empty reason at the
   // end means success.
   if (!addresses) {
      reason = "SSL Handshake timed out";
      LogTo(_logger.Get(), Logger::kVerbose, "%1 for stream %2", reason, shown);
   } else if (exception && !dynamic_cast<Ssl::SSLHandshakeTimeoutException*>(exception)) {
      reason = "SSL Handshake failed";
      LogTo(_logger.Get(), Logger::kVerbose, "%1 for stream %2: %3", reason, shown,
            exception->what());
   } else if (exception && addresses->local == addresses->peer) {
      // Equal addresses mean a client on this machine. It is not blacklisted, since that would
      // shut out all other local clients for the whole period.
      reason = "SSL Handshake timed out for local stream";
      LogTo(_logger.Get(), Logger::kVerbose, "%1 %2", reason, shown);
   } else if (exception) {
      reason = "SSL Handshake timed out";
      LogTo(_logger.Get(), Logger::kVerbose,
            "SSL Handshake timed out for stream %1, blacklisting IP %2 for %3 ms", shown,
            addresses->peer, _blacklist.GetPeriod().count() / 1'000);
      // Only this branch fills the blacklist; a handshake that failed in another way is merely
      // logged.
      _blacklist.Add(addresses->peer, std::chrono::steady_clock::now());
   }
   if (_settings.auditLogging) {
      AuditEvent(_logger.Get(), "https.connect", reason.empty(),
                 {{"ip", addresses ? addresses->peer : ""}, {"reason", reason}});
   }
   if (reason.empty()) {
      StartHandler(stream, slot);
   } else {
      stream->Close();
   }
}

void ProxySvcImpl::StartHandler(Stream* stream, const Ref<Object>& slot) {
   stream->SetReadTimeout(_readTimeout, Logger::kVerbose, ProxyReqHandlerImpl::kReadTimeoutText);
   stream->SetWriteTimeout(_writeTimeout, Logger::kVerbose, "Proxy timed out writing to client.");
   // When keep-alive is enabled for the whole server, that setting is left to do the probing.
   if (!Service::GetServerKeepAliveSettings().isEnabled) {
      // Finds those who vanish while a request or a web socket may be silent as long as it likes.
      constexpr int64_t kLongestSilence = 60'000'000;
      System::ProbePeer(stream, kLongestSilence);
   }
   // The reference made here ends with this line and the service keeps none, so the handler is not
   // reachable from here afterwards.
   MakeRef<ProxyReqHandlerImpl>(this, _logger.Get(), stream, slot)->Start();
}

Ref<ProxySvc> CreateReverseHttpProxy(Logger* logger, System::ServerSocket* socket,
                                     Ssl::SSLContext* sslContext, int httpsPort, bool useSSL,
                                     ConnectionsPerEndpoint* connections) {
   // Fetched anew for each proxy, unlike the settings below, which the first successful call fixes
   // for all later ones.
   const ProxySvcImpl::Views views{Service::GetAppSettings("tarvex/http"),
                                   Service::GetAppSettings("tarvex/ssl")};
   // Once in a process; again only when they were refused.
   static const ProxySettings settings = ReadProxySettings(Service::GetAppSettings("proxy").Get());
   return MakeRef<ProxySvcImpl>(logger, socket, sslContext, httpsPort, useSSL, connections,
                                settings, views);
}

void CreateReverseHttpProxy(Logger* logger, System::ServerSocket* socket,
                            Ssl::SSLContext* sslContext, int httpsPort,
                            ConnectionsPerEndpoint* connections, Ref<ProxySvc>& out) {
   out = CreateReverseHttpProxy(logger, socket, sslContext, httpsPort, sslContext != nullptr,
                                connections);
}

}  // namespace Tarvex::Http
