/*
 * Serves one client connection as a state machine: it reads request heads, finds the endpoint for
 * each, and forwards the request, redirects, tunnels or answers it itself. The callbacks of reads,
 * writes and renegotiation enter through Run, which takes the lock, handles the event, then takes
 * steps until none is possible and waits for the client again. Requests may be forwarded before
 * earlier ones are answered; what needs the client's stream for itself, or another back end, waits
 * in _next until the answers are out. A connection ends in kDone, its stream closed or handed on.
 */
#include "tarvex/proxy/proxy_req_handler.h"

#include <algorithm>
#include <atomic>

#include "tarvex/core/rare_line.h"
#include "tarvex/proxy/audit_event.h"
#include "tarvex/proxy/head_rewriting.h"
#include "tarvex/proxy/ready_io.h"
#include "tarvex/proxy/tunnel_handler.h"
#include "tarvex/stream/final_close.h"
#include "tarvex/system/clock.h"
#include "tarvex/system/host.h"

namespace Tarvex::Http {

using Service::Logger;
using Service::LogTo;

namespace {

Ref<Logger> CreateRequestLogger(Logger* parent) {
   // Atomic, since connections may begin on several threads. The numbers start again behind 99999,
   // which fits the five digits.
   static std::atomic<uint32_t> count{0};
   return parent->CreateLogger(
         ASPrint("Proxy Req %1", PrintFormatter(static_cast<int32_t>(count++ % 100'000), "%05d")));
}

// The endpoint for one request that asks for a web socket; null where none can be reached.
Ref<EndpointSpec> ConvertToWebSocketTunnel(const EndpointSpec& endpoint) {
   const std::string& name = endpoint._serverNamespace;
   if (const auto* const local = dynamic_cast<const LocalServiceSpec*>(&endpoint)) {
      return new WSTunnelSpec(name, endpoint._action, "localhost", local->_port);
   }
   // The secure kind is asked for before the plain one, so that an endpoint that matches both
   // keeps its thumbprint.
   if (const auto* const secure = dynamic_cast<const SSLRemoteServiceSpec*>(&endpoint)) {
      return new WSSTunnelSpec(name, endpoint._action, secure->_host, secure->_port,
                               secure->_thumbprint);
   }
   if (const auto* const remote = dynamic_cast<const RemoteServiceSpec*>(&endpoint)) {
      return new WSTunnelSpec(name, endpoint._action, remote->_host, remote->_port);
   }
   // Forward then treats the request as a plain one and takes the Upgrade field out.
   return nullptr;
}

bool IsWebSocketTunnel(const EndpointSpec* endpoint) {
   return dynamic_cast<const WSTunnelSpec*>(endpoint) ||
          dynamic_cast<const WSSTunnelSpec*>(endpoint);
}

}  // namespace

ProxyReqHandlerImpl::ProxyReqHandlerImpl(ProxySvcImpl* service, Logger* parent,
                                         System::Stream* client, const Ref<Object>& slot)
      : _service(service),
        _logger(CreateRequestLogger(parent)),
        _clientStream(client),
        _addresses(System::GetTcpAddresses(client)),
        _slot(slot),
        _buffer(service->GetBufferSettings()) {}

void ProxyReqHandlerImpl::Start() {
   LogTo(_logger.Get(), Logger::kVerbose, "New proxy client %1", _clientStream);
   // Most have sent their first request by now.
   Run([this]() TARVEX_REQUIRES(thisConnection) { ReadClient(false); });
}

// Holds the lock for the whole event, including the steps that follow from it. What is thrown here
// and not turned into an answer by Handle ends the connection.
void ProxyReqHandlerImpl::Run(const std::function<void()>& function) {
   const ConnectionLock lock(_mutex);
   try {
      function();
      Advance();
   } catch (const std::exception& exception) {
      LogTo(_logger.Get(), Logger::kError, "Closing the client connection: %1", exception.what());
      CloseClient();
   }
}

// One event can allow several steps: a read may bring the end of one request and the whole of the
// next.
void ProxyReqHandlerImpl::Advance() {
   while (TakeStep()) {
   }
   AwaitClient();
}

// Returns true when something has changed that may allow another step, and false when only a new
// event helps.
bool ProxyReqHandlerImpl::TakeStep() {
   switch (_state) {
      case State::kReadingHead:
         return ReadHead();
      case State::kAwaitingAnswers:
         // Asked before IsAnswered, since an accepted upgrade gives the stream away and _next must
         // not run.
         if (_forwarder && _forwarder->IsUpgraded()) {
            SwitchToWebSocketTunnel();
            return false;
         }
         if (_forwarder && !_forwarder->IsAnswered()) {
            if (!_buffer.GetData().empty()) {
               _forwarder->LimitLostAnswer();
            }
            return false;
         }
         // Taken out before the call, because the function may put the next one there itself, as
         // SelectForwarder does through SendError.
         Handle(std::exchange(_next, nullptr));
         return true;
      case State::kForwarding:
         return ForwardRequestData();
      case State::kRenegotiating:
         // The client's answer comes behind all that it has sent before, and it hears nothing
         // before it has answered.
         if (GetReadSpace().empty()) {
            if (!std::exchange(_isDropped, true)) {
               static constinit Service::RareLine line;
               LogTo(_logger.Get(), line.GetLevel(Logger::kWarning, Logger::kVerbose),
                     "Refusing a request that needs a certificate: the client sends more before it "
                     "than proxy/bufferMaxSize has room for (%1 bytes)",
                     _service->GetSettings().bufferMaxSize);
            }
            // Makes room so that reading goes on up to the client's answer. The lost bytes may
            // hold requests, which is why _isDropped makes OnRenegotiated refuse.
            _buffer.Drop();
         }
         LimitDebt();
         return false;
      default:
         return false;
   }
}

// Turns a failure into a 500 answer, as long as the client's stream is still free for one.
void ProxyReqHandlerImpl::Handle(const std::function<void()>& function) {
   try {
      function();
   } catch (const std::exception& exception) {
      if (_state == State::kAnswering || _state == State::kDone) {
         throw;  // the last words can't be said, or others have the client's stream
      }
      LogTo(_logger.Get(), Logger::kError, "Failed to handle a request: %1", exception.what());
      SendError(ResponseCode::InternalServerError);
   }
}

// The client's side.

std::span<char> ProxyReqHandlerImpl::GetReadSpace() {
   // An empty span means that there is no room, and then neither ReadClient nor AwaitClient
   // touches the stream.
   return _buffer.GetReadSpace(_state == State::kReadingHead || _state == State::kRenegotiating ||
                               _service->GetSettings().extendedClientBuffering);
}

// Always waits for the client while there is room for what it sends: that is how one that leaves is
// noticed. The wait reads nothing, so the stream can be given away meanwhile.
void ProxyReqHandlerImpl::AwaitClient() {
   const bool isBetweenRequests =
         _state == State::kReadingHead && (!_forwarder || _forwarder->IsAnswered());
   // Started once for each idle stretch; Advance comes here after each event and must not begin
   // the time anew.
   if (isBetweenRequests && !_hasReadTimeout) {
      SetReadTimeout(_service->GetReadTimeout());
   }
   if (_state == State::kDone || _isClientAwaited || GetReadSpace().empty()) {
      return;
   }
   _isClientAwaited = true;
   _clientStream->AsyncRead(
         nullptr, 0,
         [self = Ref<ProxyReqHandlerImpl>(this)](System::Stream*, Exception* exception, int32_t) {
            self->Run([&]() TARVEX_REQUIRES(thisConnection) { self->OnClientReady(exception); });
         });
}

void ProxyReqHandlerImpl::OnClientReady(Exception* exception) {
   _isClientAwaited = false;
   // The state is kDone once a reader is kept, so the reader must be asked for before the state.
   // It is called after an exception as well.
   if (_clientReader) {
      std::exchange(_clientReader, nullptr)();
   } else if (_state == State::kDone) {
      // Closed from this side.
   } else if (exception) {
      OnClientEnd(exception);
   } else {
      ReadClient(true);
   }
}

// Reads until a read comes back short, the buffer is full or the turn is over. hasInput holds for
// the first read alone, as the wait has vouched for no more than that.
void ProxyReqHandlerImpl::ReadClient(bool hasInput) {
   constexpr int kMostReads = 16;  // then others have their turn
   for (int reads = 0; reads < kMostReads && _state != State::kDone; ++reads) {
      const std::span<char> space = GetReadSpace();
      if (space.empty()) {
         return;
      }
      int32_t length = 0;
      try {
         length = ReadNow(_clientStream.Get(), space.data(), static_cast<int32_t>(space.size()),
                          hasInput);
      } catch (const Exception& failure) {
         OnClientEnd(&failure);
         return;
      }
      if (length == kEndOfStream) {
         OnClientEnd(nullptr);
         return;
      }
      _buffer.EndRead(static_cast<size_t>(length));
      // The steps make room for the next read and may end the connection, so the loop looks at the
      // state again.
      while (TakeStep()) {
      }
      if (static_cast<size_t>(length) < space.size()) {
         return;
      }
      hasInput = false;
   }
}

// The client's end closes the connection even while answers are due; the state only chooses what
// is logged.
void ProxyReqHandlerImpl::OnClientEnd(const Exception* exception) {
   const bool isBetweenRequests = _state == State::kReadingHead && !_buffer.HasPartOfHead();
   if (_state == State::kAnswering || _state == State::kAwaitingEnd) {
      // It is not to send anything more.
   } else if (exception) {
      LogTo(_logger.Get(), Logger::kVerbose,
            isBetweenRequests ? "Error reading from client while waiting for header: %1"
                              : "Error reading from client with a request not fully forwarded: %1",
            exception->what());
   } else {
      LogTo(_logger.Get(), Logger::kVerbose,
            isBetweenRequests ? "The client closed the stream, not unexpectedly."
                              : "The client closed the stream with a request not fully forwarded.");
   }
   CloseClient();
}

void ProxyReqHandlerImpl::SetReadTimeout(int64_t timeout) {
   _hasReadTimeout = timeout >= 0;
   _clientStream->SetReadTimeout(timeout, Logger::kVerbose, kReadTimeoutText);
}

// The time-out is one for all of it: a client that sends a byte now and then would otherwise hold
// the connection for days.
void ProxyReqHandlerImpl::LimitDebt() {
   // The end is fixed at the first call and stays until EndReadTimeout. With a limit of 60 seconds
   // of which 45 are gone, the next wait gets 15.
   if (!_debtEnd) {
      _debtEnd.emplace(std::chrono::microseconds(_service->GetReadTimeout()));
   }
   if (_debtEnd->IsOver()) {
      LogTo(_logger.Get(), Logger::kVerbose, kReadTimeoutText);
      CloseClient();
   } else {
      SetReadTimeout(_debtEnd->GetLeft().count());
   }
}

void ProxyReqHandlerImpl::EndReadTimeout() {
   _debtEnd.reset();
   SetReadTimeout(-1);
}

// Gives the client's stream to another reader. A wait still under way keeps the reader back until
// OnClientReady, so that two reads don't meet on the stream.
void ProxyReqHandlerImpl::HandOver(std::function<void()> reader) {
   _state = State::kDone;
   if (_isClientAwaited) {
      _clientReader = std::move(reader);
   } else {
      reader();
   }
}

// A request's head.

bool ProxyReqHandlerImpl::ReadHead() {
   const RequestBuffer::HeadState state = _buffer.ScanHead();
   if (state == RequestBuffer::HeadState::kIncomplete) {
      // A head that has begun is under one time limit for all of it; a silent client falls under
      // the read time-out of AwaitClient.
      if (_buffer.HasPartOfHead()) {
         LimitDebt();
      }
      return false;
   }
   // The head is whole or refused, so the time for it ends here and the next one starts afresh.
   EndReadTimeout();
   if (state == RequestBuffer::HeadState::kComplete) {
      Handle([this]() TARVEX_REQUIRES(thisConnection) { Dispatch(); });
      return true;
   }
   if (state == RequestBuffer::HeadState::kTooLong) {
      static constinit Service::RareLine line;
      LogTo(_logger.Get(), line.GetLevel(Logger::kWarning, Logger::kVerbose),
            "Request header size exceeds configured max capacity(%1)",
            _service->GetSettings().bufferMaxSize);
   } else {
      static constinit Service::RareLine line;
      LogTo(_logger.Get(), line.GetLevel(Logger::kInfo, Logger::kVerbose),
            "Request header has a line that does not end with CR LF");
   }
   (void)_head.Parse(_buffer.GetData());  // so that the answer knows the method
   SendError(ResponseCode::BadRequest);
   return true;
}

// The order of the checks counts: the refusals come first, then redirects and tunnels, and CONNECT
// is turned away behind the tunnels because those are what may serve it.
void ProxyReqHandlerImpl::Dispatch() {
   if (const std::optional<Refusal> refusal = _head.Parse(_buffer.GetHead())) {
      static constinit Service::RareLine line;
      LogTo(_logger.Get(), line.GetLevel(Logger::kInfo, Logger::kVerbose), "%1", refusal->reason);
      if (!refusal->warning.empty()) {
         LogTo(_logger.Get(), Logger::kVerbose, "%1", refusal->warning);
      }
      SendError(refusal->status);
      return;
   }
   const std::string& target = _head.GetTarget();
   Ref<EndpointSpec> endpoint;
   // False stands for a target that is refused, while a null endpoint with true means that none
   // matches.
   if (!_service->FindEndpointForTarget(target, endpoint)) {
      static constinit Service::RareLine line;
      LogTo(_logger.Get(), line.GetLevel(Logger::kInfo, Logger::kVerbose),
            "URL %1 hides the namespace that it leads to", target);
      SendError(ResponseCode::BadRequest);
      return;
   }
   if (!endpoint) {
      static constinit Service::RareLine line;
      LogTo(_logger.Get(), line.GetLevel(Logger::kInfo, Logger::kVerbose),
            "URL namespace %1 does not match any server namespace", target);
      SendError(ResponseCode::NotFound);
      return;
   }
   LogTo(_logger.Get(), Logger::kVerbose, "Resolved endpoint : %1", endpoint);
   if (endpoint->_action == EndpointSpec::Reject) {
      SendError(ResponseCode::Forbidden);
      return;
   }
   if (endpoint->_action == EndpointSpec::Redirect) {
      // Equal addresses on both ends mean a client on this machine. It goes on below and is served
      // like a request without redirect, unless the settings or a ServerRedirectSpec say
      // otherwise.
      const bool isLocal = _addresses && _addresses->local == _addresses->peer;
      if (!isLocal || _service->GetRedirectLocalClients() ||
          dynamic_cast<ServerRedirectSpec*>(endpoint.Get())) {
         Redirect(*endpoint);
         return;
      }
   }
   if (const Ref<TunnelSpec> tunnel = dynamic_cast<TunnelSpec*>(endpoint.Get())) {
      if (IsWebSocketTunnel(tunnel.Get())) {
         SendError(ResponseCode::ServiceUnavailable);
      } else {
         // The tunnel takes the stream over, so the answers to earlier requests must be out first.
         AfterAnswers([this, tunnel]() TARVEX_REQUIRES(thisConnection) { StartTunnel(tunnel); });
      }
      return;
   }
   if (_head.IsConnect()) {
      static constinit Service::RareLine line;
      LogTo(_logger.Get(), line.GetLevel(Logger::kInfo, Logger::kVerbose),
            "HTTP CONNECT method is not allowed for URI %1\n", target);
      SendError(ResponseCode::MethodNotAllowed);
      return;
   }
   const bool needsCertificate = endpoint->_action == EndpointSpec::RequestCertificate &&
                                 dynamic_cast<Ssl::SSLStream*>(_clientStream.Get());
   // A certificate is kept for the connection, so the client is asked once. One that gave none is
   // asked again at the next such request.
   if (needsCertificate && _certificate.empty()) {
      AfterAnswers([this, endpoint]()
                         TARVEX_REQUIRES(thisConnection) { AskForCertificate(endpoint); });
      return;
   }
   // Endpoints that don't ask for a certificate get an empty one, even when the client has shown
   // one before.
   Forward(endpoint, needsCertificate ? _certificate : "");
}

void ProxyReqHandlerImpl::Redirect(const EndpointSpec& endpoint) {
   constexpr int32_t kStandardPort = 443;
   int32_t code = ResponseCode::MovedPermanently.code;
   std::string response;
   try {
      std::string url;
      if (const auto* const other = dynamic_cast<const ServerRedirectSpec*>(&endpoint)) {
         code = other->_responseCode;
         // Without a host of its own the redirect goes to the one that the client named. If that
         // is empty too, BuildRedirectUrl throws and the answer is 400.
         url = BuildRedirectUrl(other->_secure,
                                other->_host.empty() ? HostFromHeader(_head) : other->_host,
                                other->_port, _head.GetTarget());
      } else {
         std::string host = HostFromHeader(_head);
         // Three sources in turn: the Host field, the name of this machine, and the address that
         // the client has reached.
         if (host.empty()) {
            host = System::GetHostName();
         }
         if (host.empty() && _addresses) {
            host = _addresses->local;
         }
         const int32_t port = _service->GetHttpsPort();
         // Port 443 becomes -1 and is left out, so that the URL names the host alone; 8443 would
         // give "h:8443".
         url = BuildRedirectUrl(true, host, port == kStandardPort ? -1 : port, _head.GetTarget());
      }
      response = BuildRedirectResponse(code, url,
                                       _head.IsHead() ? AnswerBody::kAnnounced : AnswerBody::kPage,
                                       System::GetUtcDateTime());
   } catch (const InvalidArgumentException& exception) {
      static constinit Service::RareLine line;
      LogTo(_logger.Get(), line.GetLevel(Logger::kInfo, Logger::kVerbose),
            "Unable to redirect %1: %2", _head.GetTarget(), &exception);
      SendError(ResponseCode::BadRequest);
      return;
   }
   SendLast(std::move(response));
}

// The client's certificate.

void ProxyReqHandlerImpl::AskForCertificate(const Ref<EndpointSpec>& endpoint) {
   // Set first, since OnRenegotiated ignores a result that comes in another state.
   _state = State::kRenegotiating;
   dynamic_cast<Ssl::SSLStream*>(_clientStream.Get())
         ->AsyncRenegotiate(
               _service->GetClientCAListFile(), nullptr,
               [self = Ref<ProxyReqHandlerImpl>(this), endpoint](Exception* exception) {
                  self->Run([&]() TARVEX_REQUIRES(thisConnection) {
                     self->OnRenegotiated(endpoint, exception);
                  });
               });
}

void ProxyReqHandlerImpl::OnRenegotiated(const Ref<EndpointSpec>& endpoint, Exception* exception) {
   // The connection may have ended meanwhile, for instance by LimitDebt.
   if (_state != State::kRenegotiating) {
      return;
   }
   EndReadTimeout();
   if (_isDropped) {
      SendError(ResponseCode::BadRequest);
      return;
   }
   if (exception) {
      LogTo(_logger.Get(), Logger::kVerbose, "Renegotiate failed: %1", exception->what());
      SendError(ResponseCode::BadRequest);
      return;
   }
   Handle([&]() TARVEX_REQUIRES(thisConnection) {
      std::string certificate = GetClientCertificate();
      if (certificate.size() > _service->GetMaxCertificateSize()) {
         static constinit Service::RareLine line;
         LogTo(_logger.Get(), line.GetLevel(Logger::kWarning, Logger::kVerbose),
               "The client certificate header length (%1) exceeds the one reserved in the buffer "
               "(%2).\nThe configuration option for client certificate size should be changed.",
               certificate.size(), _service->GetMaxCertificateSize());
         SendError(ResponseCode::BadRequest);
      } else {
         _certificate = std::move(certificate);
         Forward(endpoint, _certificate);
      }
   });
}

// DER in Base64. Where authorities are configured, only what one of them has signed counts.
std::string ProxyReqHandlerImpl::GetClientCertificate() const {
   Ref<System::BindingInfo> local, peer;
   _clientStream->GetNativeObject(typeid(System::SSLBindingInfo), local, peer);
   auto* const client = dynamic_cast<System::SSLBindingInfo*>(peer.Get());
   // Empty means no certificate or an untrusted one. OnRenegotiated forwards the request even so,
   // with nothing to show to the back end.
   if (!client || !client->GetPeerCertificate() ||
       (!_service->GetClientCAListFile().empty() && !client->IsTrusted())) {
      return "";
   }
   const Crypto::Blob* const der = client->GetPeerCertificate()->GetBlob();
   return StringUtil::Base64Encode(der->GetData(), der->GetSize());
}

// The way to the back end.

void ProxyReqHandlerImpl::Forward(const Ref<EndpointSpec>& endpoint,
                                  const std::string& certificate) {
   // A client with as many unanswered requests waits before it sends more.
   constexpr size_t kMostPendingAnswers = 64;
   // The peer's address goes into the rewritten head, so a request can't be forwarded without it.
   if (!_addresses) {
      LogTo(_logger.Get(), Logger::kVerbose, "Closing a client connection without an address");
      CloseClient();
      return;
   }
   const Ref<EndpointSpec> webSocket =
         _head.IsWebSocketUpgrade() ? ConvertToWebSocketTunnel(*endpoint) : nullptr;
   // Remembered in a member, since BeginRequest may run much later, when a connection stands.
   _kind = webSocket        ? AnswerFollower::Request::kWebSocket
           : _head.IsHead() ? AnswerFollower::Request::kHead
                            : AnswerFollower::Request::kPlain;
   const std::string target = RewriteTarget(_head.GetTarget(), *endpoint);
   const std::string_view received = _head.GetRawTarget();
   if (target != received) {
      LogTo(_logger.Get(), Logger::kVerbose, "URI rewrite:\n%1\nto\n%2", std::string(received),
            target);
   }
   // Signed, because a target may shrink. If 10 characters grow to 50 and 30 more are allowed, 10
   // are missing and the request fails; zero or less fits.
   const int64_t missing = static_cast<int64_t>(target.size()) -
                           static_cast<int64_t>(received.size()) -
                           _service->GetSettings().uriMaxDistensionSize;
   // _head has a copy of the text, so its views survive the change of the buffer.
   if (missing > 0 || !_buffer.ReplaceHead(RewriteHead(_head, {.target = target,
                                                               .peerAddress = _addresses->peer,
                                                               .isSecure = _service->UsesSSL(),
                                                               .certificate = certificate,
                                                               .removeUpgrade = !webSocket}))) {
      static constinit Service::RareLine line;
      LogTo(_logger.Get(), line.GetLevel(Logger::kError, Logger::kVerbose),
            "Insufficient URI distension size: %1 bytes", missing);
      SendError(ResponseCode::InternalServerError);
      return;
   }
   const Ref<EndpointSpec> served = webSocket ? webSocket : endpoint;
   // The same back end takes the request at once, behind those it still has to answer. With
   // another one, answers could overtake each other, so the change waits for all that are due.
   if (_forwarder && _forwarder->GetEndpoint()->Equals(served.Get()) &&
       _forwarder->GetPendingAnswers() < kMostPendingAnswers) {
      BeginRequest();
   } else {
      AfterAnswers([this, served]() TARVEX_REQUIRES(thisConnection) { SelectForwarder(served); });
   }
}

void ProxyReqHandlerImpl::SelectForwarder(const Ref<EndpointSpec>& endpoint) {
   // One forwarder is kept for each namespace. It is used again if its endpoint is equal and it is
   // idle, and otherwise closed to make place for a new one.
   auto found = std::find_if(_forwarders.begin(), _forwarders.end(), [&](const auto& forwarder) {
      return forwarder->GetEndpoint()->_serverNamespace == endpoint->_serverNamespace;
   });
   if (found != _forwarders.end() &&
       (!(*found)->GetEndpoint()->Equals(endpoint.Get()) || !(*found)->IsIdle())) {
      (*found)->Close();
      _forwarders.erase(found);
      found = _forwarders.end();
   }
   if (found != _forwarders.end()) {
      _forwarder = *found;
      BeginRequest();
      return;
   }
   _forwarder = CreateForwarder(endpoint);
   if (!_forwarder) {
      SendError(ResponseCode::ServiceUnavailable);
      return;
   }
   _forwarders.push_back(_forwarder);
   // Set ahead of StartConnect, so that an outcome reported during the call isn't overwritten.
   _state = State::kConnecting;
   _forwarder->StartConnect();
}

Ref<Forwarder> ProxyReqHandlerImpl::CreateForwarder(const Ref<EndpointSpec>& endpoint) {
   Forwarder::Slot slot;
   // Null limits mean that connections aren't counted. A namespace at its limit yields no
   // forwarder, and the client gets 503.
   ConnectionsPerEndpoint* const limits = _service->GetConnectionsPerEndpoint();
   if (limits && !limits->IncrementConnectionsPerEndpoint(endpoint->_serverNamespace, slot)) {
      return nullptr;
   }
   return MakeForwarder(this, endpoint.Get(), std::move(slot));
}

void ProxyReqHandlerImpl::OnForwarderConnected(Forwarder* forwarder, bool succeeded) {
   if (!succeeded) {
      SendError({ResponseCode::ServiceUnavailable.code,
                 ASPrint("%1 (Failed to connect to endpoint: %2)",
                         ResponseCode::ServiceUnavailable.reason,
                         forwarder->GetEndpoint()->DescribeToClient())});
      return;
   }
   BeginRequest();
}

void ProxyReqHandlerImpl::BeginRequest() {
   // Before the first byte goes out, so that the answer finds what kind of request it belongs to;
   // one to HEAD has a length without a body.
   _forwarder->Expect(_kind);
   _body.Start(_head.GetBodyFraming());
   _state = State::kForwarding;
}

bool ProxyReqHandlerImpl::ForwardRequestData() {
   // The run lies in the buffer, so the next waits until this one is written and EndRun may
   // release it.
   if (_isRunWaiting) {
      return false;
   }
   const std::string_view run = _buffer.BeginWrite(_body);
   if (run.empty()) {
      // Otherwise the client has to send more. Broken chunks end the connection without an answer,
      // since the request's head may be with the back end already.
      if (_body.IsBroken()) {
         LogTo(_logger.Get(), Logger::kVerbose, "Chunk encoding failure: %1", _body.GetFaultText());
         LogTo(_logger.Get(), Logger::kVerbose,
               "Error reading from client with a request not fully forwarded: Chunk encoding "
               "corrupt");
         CloseClient();
      }
      return false;
   }
   // False means that the write goes on and OnRequestWritten will report its end.
   _isRunWaiting = !_forwarder->WriteToServer(run);
   if (_isRunWaiting) {
      return false;
   }
   EndRun();
   return true;
}

void ProxyReqHandlerImpl::OnRequestWritten(bool succeeded) {
   _isRunWaiting = false;
   if (succeeded) {
      EndRun();
   } else {
      // Nothing more is sent, but the back end may have answered already; OnForwarderEnded then
      // finishes the connection.
      _state = State::kAwaitingEnd;
   }
}

void ProxyReqHandlerImpl::EndRun() {
   _buffer.EndWrite();
   if (!_body.IsComplete()) {
      return;
   }
   // What follows a web-socket request is another one only when the back end refuses.
   if (_kind == AnswerFollower::Request::kWebSocket) {
      // If the back end accepts, TakeStep switches to the tunnel before this function gets its
      // turn.
      AfterAnswers([this]() TARVEX_REQUIRES(thisConnection) { _state = State::kReadingHead; });
   } else {
      _state = State::kReadingHead;
   }
}

void ProxyReqHandlerImpl::OnForwarderEnded(Forwarder* forwarder) {
   // The end of the current back end connection ends the client's too. One kept for later use is
   // just dropped.
   if (_forwarder == forwarder) {
      FinishClient();
      return;
   }
   forwarder->Close();
   std::erase(_forwarders, Ref<Forwarder>(forwarder));
}

// The proxy's own answers.

void ProxyReqHandlerImpl::AfterAnswers(std::function<void()> next) {
   // There is one place for such a function. TakeStep runs it when no answer is due, at once if
   // there is no forwarder.
   _next = std::move(next);
   _state = State::kAwaitingAnswers;
}

void ProxyReqHandlerImpl::SendError(const ResponseCode::Info& status) {
   SendLast(BuildResponse(status, _head.IsHead() ? AnswerBody::kAnnounced : AnswerBody::kPage, true,
                          System::GetUtcDateTime()));
}

void ProxyReqHandlerImpl::SendLast(std::string response) {
   // Kept in a member, as the asynchronous write reads from it after this method has returned.
   _response = std::move(response);
   AfterAnswers([this]() TARVEX_REQUIRES(thisConnection) {
      CloseForwarders();
      _state = State::kAnswering;
      _clientStream->AsyncWrite(
            _response.data(), static_cast<int32_t>(_response.size()),
            [self = Ref<ProxyReqHandlerImpl>(this)](System::Stream*, Exception* exception) {
               self->Run([&]() TARVEX_REQUIRES(thisConnection) {
                  if (exception) {
                     LogTo(self->_logger.Get(), Logger::kVerbose,
                           "Failed to write error response or redirect to client: %1",
                           exception->what());
                     self->CloseClient();
                  } else {
                     self->FinishClient();
                  }
               });
            });
   });
}

// The ends.

void ProxyReqHandlerImpl::CloseForwarders() {
   for (const Ref<Forwarder>& forwarder : _forwarders) {
      forwarder->Close();
   }
   _forwarders.clear();
   _forwarder.Reset();
}

void ProxyReqHandlerImpl::AuditEnd() {
   if (_service->GetSettings().auditLogging && dynamic_cast<Ssl::SSLStream*>(_clientStream.Get())) {
      AuditEvent(_logger.Get(), "https.disconnect", true,
                 {{"ip", _addresses ? _addresses->peer : ""}});
   }
}

void ProxyReqHandlerImpl::CloseClient() {
   // The first end counts: a later one finds kDone and writes no second audit event.
   if (_state == State::kDone) {
      return;
   }
   _state = State::kDone;
   AuditEnd();
   CloseForwarders();
   _clientStream->Close();
}

void ProxyReqHandlerImpl::FinishClient() {
   if (_state == State::kDone) {
      return;
   }
   AuditEnd();
   CloseForwarders();
   const Ref<System::FinalClose> close = MakeRef<System::FinalClose>(
         _clientStream.Get(), System::FinalClose::kUnlimited, _slot.Get());
   if (close->Begin()) {
      // A wait of this handler may still be pending, so reading away goes through HandOver too.
      HandOver([close] { close->ReadAway(); });
   } else {
      _state = State::kDone;
   }
}

void ProxyReqHandlerImpl::StartTunnel(const Ref<TunnelSpec>& spec) {
   _state = State::kDone;
   // "/a/b?x" gives "/a/b"; without a question mark the whole target is taken.
   const std::string path = _head.GetTarget().substr(0, _head.GetTarget().find('?'));
   const Ref<TunnelHandlerImpl> tunnel = MakeRef<TunnelHandlerImpl>(
         _logger.Get(), _clientStream.Get(), spec.Get(), path,
         TunnelHandlerImpl::Slots{std::exchange(_slot, nullptr), nullptr},
         _service->GetWriteTimeout());
   CloseForwarders();
   if (_head.IsConnect()) {
      // A CONNECT head is meant for the proxy, so just what follows it goes into the tunnel. In a
      // transparent tunnel the back end gets the head as well.
      tunnel->StartTunnel(std::string(_buffer.GetDataBehindHead()));
   } else {
      tunnel->StartTransparentTunnel(std::string(_buffer.GetData()));
   }
   HandOver([tunnel] { tunnel->StartClientRead(); });
}

void ProxyReqHandlerImpl::SwitchToWebSocketTunnel() {
   _state = State::kDone;
   // Takes the connection out of the forwarder before CloseForwarders closes it with the rest.
   Forwarder::BackEnd backEnd = _forwarder->Release();
   const Ref<TunnelHandlerImpl> tunnel = MakeRef<TunnelHandlerImpl>(
         _logger.Get(), _clientStream.Get(), dynamic_cast<TunnelSpec*>(_forwarder->GetEndpoint()),
         "", TunnelHandlerImpl::Slots{std::exchange(_slot, nullptr), backEnd.slot},
         _service->GetWriteTimeout());
   CloseForwarders();
   // What the client has sent behind its request is already for the web socket, so it goes along.
   tunnel->StartOnBackEnd(backEnd.stream.Get(), std::string(_buffer.GetData()));
   HandOver([tunnel] { tunnel->StartClientRead(); });
}

}  // namespace Tarvex::Http
