#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/platform/deadline.h"
#include "tarvex/proxy/body_follower.h"
#include "tarvex/proxy/connection_lock.h"
#include "tarvex/proxy/forwarder.h"
#include "tarvex/proxy/own_answers.h"
#include "tarvex/proxy/proxied_head.h"
#include "tarvex/proxy/proxy_svc_impl.h"
#include "tarvex/proxy/request_buffer.h"
#include "tarvex/stream/tcp_addresses.h"

namespace Tarvex::Http {

// Serves one client: reads its requests, and passes each on to the back end of the endpoint that it
// is for. The client hears from one back end at a time. Whatever comes from another one, or from
// the proxy itself, waits until all earlier requests are answered.
//
// Every completion of the connection, the forwarders' too, goes through Run: it changes what it has
// to, and then Advance does all that has become possible. Operations in progress hold the handler;
// one is always in progress until the client's stream is closed or given away.
class ProxyReqHandlerImpl : public ObjectImpl {
public:
   static constexpr char kReadTimeoutText[] = "Proxy timed out reading from client.";

   // `slot` counts the client until the connection has ended; it may be null.
   ProxyReqHandlerImpl(ProxySvcImpl* service, Service::Logger* parent, System::Stream* client,
                       const Ref<Object>& slot);

   void Start();

   // For the forwarders.
   ProxySvcImpl* GetService() const { return _service.Get(); }
   System::Stream* GetClientStream() const { return _clientStream.Get(); }
   Service::Logger* GetLogger() const { return _logger.Get(); }

   // Does one completion. An exception ends the connection.
   void Run(const std::function<void()>& function) TARVEX_EXCLUDES(thisConnection);

   void OnForwarderConnected(Forwarder* forwarder, bool succeeded) TARVEX_REQUIRES(thisConnection);
   // The run that a forwarder kept has gone, or the back end takes no more.
   void OnRequestWritten(bool succeeded) TARVEX_REQUIRES(thisConnection);
   // The back end has closed the connection, lost it, or sent what answers no request, as some do
   // before they close an idle one. The client has got all that it is to get.
   void OnForwarderEnded(Forwarder* forwarder) TARVEX_REQUIRES(thisConnection);
   // Hangs up at once.
   void CloseClient() TARVEX_REQUIRES(thisConnection);

private:
   enum class State {
      kReadingHead,      // of the next request, of which nothing may have come yet
      kAwaitingAnswers,  // `_next` follows when all requests before are answered
      kRenegotiating,    // the client is asked for its certificate
      kConnecting,       // the current forwarder is
      kForwarding,       // the request goes to the current forwarder as it comes
      kAwaitingEnd,      // the back end takes no more, but may still answer
      kAnswering,        // with the proxy's own words, the last ones
      kDone,             // the client's stream is closed or belongs to somebody else
   };

   // Reading from the client.
   void AwaitClient() TARVEX_REQUIRES(thisConnection);
   void OnClientReady(Exception* exception) TARVEX_REQUIRES(thisConnection);
   // `hasInput` tells that a wait for some has just ended.
   void ReadClient(bool hasInput) TARVEX_REQUIRES(thisConnection);
   void OnClientEnd(const Exception* exception) TARVEX_REQUIRES(thisConnection);
   void SetReadTimeout(int64_t timeout) TARVEX_REQUIRES(thisConnection);
   // While the client owes the rest of a head, or its certificate: closes it in time.
   void LimitDebt() TARVEX_REQUIRES(thisConnection);
   // From a request's beginning to the end of its answer the back end decides how long both may be
   // silent. Who does not take what is there for him has no more time than before.
   void EndReadTimeout() TARVEX_REQUIRES(thisConnection);
   std::span<char> GetReadSpace() TARVEX_REQUIRES(thisConnection);
   // Leaves the client's stream to `reader`, which is called when it may read.
   void HandOver(std::function<void()> reader) TARVEX_REQUIRES(thisConnection);

   // The way of a request.
   void Advance() TARVEX_REQUIRES(thisConnection);
   // Does what the state allows. False when something has to happen first.
   bool TakeStep() TARVEX_REQUIRES(thisConnection);
   // Answers with 500 what the function throws.
   void Handle(const std::function<void()>& function) TARVEX_REQUIRES(thisConnection);
   bool ReadHead() TARVEX_REQUIRES(thisConnection);
   void Dispatch() TARVEX_REQUIRES(thisConnection);
   void Redirect(const EndpointSpec& endpoint) TARVEX_REQUIRES(thisConnection);
   void AskForCertificate(const Ref<EndpointSpec>& endpoint) TARVEX_REQUIRES(thisConnection);
   void OnRenegotiated(const Ref<EndpointSpec>& endpoint, Exception* exception)
         TARVEX_REQUIRES(thisConnection);
   std::string GetClientCertificate() const TARVEX_REQUIRES(thisConnection);
   void Forward(const Ref<EndpointSpec>& endpoint, const std::string& certificate)
         TARVEX_REQUIRES(thisConnection);
   void SelectForwarder(const Ref<EndpointSpec>& endpoint) TARVEX_REQUIRES(thisConnection);
   Ref<Forwarder> CreateForwarder(const Ref<EndpointSpec>& endpoint)
         TARVEX_REQUIRES(thisConnection);
   void BeginRequest() TARVEX_REQUIRES(thisConnection);
   bool ForwardRequestData() TARVEX_REQUIRES(thisConnection);
   void EndRun() TARVEX_REQUIRES(thisConnection);

   // Both take effect when all earlier requests are answered.
   void AfterAnswers(std::function<void()> next) TARVEX_REQUIRES(thisConnection);
   void SendError(const ResponseCode::Info& status) TARVEX_REQUIRES(thisConnection);
   void SendLast(std::string response) TARVEX_REQUIRES(thisConnection);

   // The ends of the connection.
   void CloseForwarders() TARVEX_REQUIRES(thisConnection);
   void AuditEnd() TARVEX_REQUIRES(thisConnection);
   void FinishClient() TARVEX_REQUIRES(thisConnection);
   void StartTunnel(const Ref<TunnelSpec>& spec) TARVEX_REQUIRES(thisConnection);
   void SwitchToWebSocketTunnel() TARVEX_REQUIRES(thisConnection);

   const Ref<ProxySvcImpl> _service;
   const Ref<Service::Logger> _logger;
   const Ref<System::Stream> _clientStream;
   // As they were at the start: after a reset they can't be asked for.
   const std::optional<System::TcpAddresses> _addresses;

   Platform::Mutex _mutex;
   Ref<Object> _slot TARVEX_GUARDED_BY(thisConnection);
   State _state TARVEX_GUARDED_BY(thisConnection) = State::kReadingHead;
   std::function<void()> _next TARVEX_GUARDED_BY(thisConnection);

   RequestBuffer _buffer TARVEX_GUARDED_BY(thisConnection);
   ProxiedHead _head TARVEX_GUARDED_BY(thisConnection);  // of the current request
   AnswerFollower::Request _kind TARVEX_GUARDED_BY(thisConnection);
   BodyFollower _body TARVEX_GUARDED_BY(thisConnection);
   // The client's, in Base64, once it has shown one: then it is not asked again.
   std::string _certificate TARVEX_GUARDED_BY(thisConnection);
   bool _isDropped TARVEX_GUARDED_BY(thisConnection) = false;  // it has sent too much before that
   bool _isRunWaiting TARVEX_GUARDED_BY(thisConnection) = false;  // for OnRequestWritten
   bool _isClientAwaited TARVEX_GUARDED_BY(thisConnection) = false;
   std::function<void()> _clientReader TARVEX_GUARDED_BY(thisConnection);  // who reads after us

   // One for each endpoint that this client has used.
   std::vector<Ref<Forwarder>> _forwarders TARVEX_GUARDED_BY(thisConnection);
   Ref<Forwarder> _forwarder TARVEX_GUARDED_BY(thisConnection);  // the client hears from this one

   bool _hasReadTimeout TARVEX_GUARDED_BY(thisConnection) = true;
   std::optional<Platform::Deadline> _debtEnd TARVEX_GUARDED_BY(thisConnection);
   std::string _response TARVEX_GUARDED_BY(thisConnection);
};

}  // namespace Tarvex::Http
