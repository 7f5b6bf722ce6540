/*
 * Connects a request handler with one back end and passes the answers on to the client.
 * MakeForwarder picks the class by the kind of endpoint, and StartConnect runs its Connect, whose
 * outcome goes to OnConnected. From then on AwaitServer waits for input and Relay moves it through
 * a single buffer, so no read begins before the client has taken what the last one brought. The
 * handler hears of it all by OnForwarderConnected, OnRequestWritten and OnForwarderEnded. Once
 * Close or Release has set the state to closed, Run drops what still comes in.
 */
#include "tarvex/proxy/forwarder.h"

#include "tarvex/core/rare_line.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/proxy/proxy_req_handler.h"
#include "tarvex/proxy/ready_io.h"
#include "tarvex/stream/peer_warning.h"

namespace Tarvex::Http {

using Service::Logger;
using Service::LogTo;

// The description is used in messages and to ask for the level of peer warnings; for a local
// service it is like "localhost:8080 (/sdk)". The slot stays with the forwarder until Close or
// Release.
Forwarder::Forwarder(ProxyReqHandlerImpl* handler, EndpointSpec* endpoint,
                     const std::string& backEnd, Slot slot)
      : _handler(handler),
        _clientStream(handler->GetClientStream()),
        _logger(handler->GetLogger()),
        _endpoint(endpoint),
        _description(ASPrint("%1 (%2)", backEnd, endpoint->_serverNamespace)),
        _connectionSlot(std::move(slot)) {}

Ref<Object> Forwarder::HoldHandler() const {
   return _handler;
}

void Forwarder::Run(const std::function<void()>& function) {
   _handler->Run([&]() TARVEX_REQUIRES(thisConnection) {
      if (_state != State::kClosed) {
         function();
      }
   });
}

// What Connect throws takes the same way as a failure reported later, so the handler may hear of
// it before this returns.
void Forwarder::StartConnect() {
   try {
      Connect();
   } catch (const Exception& exception) {
      OnConnected(&exception);
   }
}

void Forwarder::OnConnected(const Exception* exception) {
   if (exception) {
      LogTo(_logger.Get(), System::GetPeerWarningLevel("connect", _description),
            "Connection to %1 failed with error %2.", _description, exception);
   } else {
      LogTo(_logger.Get(), Logger::kVerbose, "Connected to %1 over %2", _description,
            _serverStream);
      _state = State::kConnected;
      // Else each client that leaves would cost a port, also amid an answer or a web socket, and
      // there are no 500 a second of them.
      System::FreePortOnClose(_serverStream.Get());
      // While it takes nothing, nobody notices that the client has gone.
      _serverStream->SetWriteTimeout(_handler->GetService()->GetWriteTimeout(), Logger::kWarning,
                                     "Proxy timed out writing to server.");
      // Waiting starts now and not with the first request, so that a server which hangs up early
      // is noticed.
      AwaitServer();
   }
   _handler->OnForwarderConnected(this, exception == nullptr);
}

// Asks the stream and not `_answers`: input that nobody has read yet makes the connection busy,
// even if each answer so far was complete.
bool Forwarder::IsIdle() const {
   return !System::HasInput(_serverStream.Get());
}

void Forwarder::Close() {
   // Set first, so that a Run during the rest of this does nothing. There may be no stream:
   // Connect can fail before it makes one, and Release gives it away.
   _state = State::kClosed;
   if (_serverStream) {
      _serverStream->Close();
   }
   _connectionSlot.Reset();
}

// Hands over the connection, still open, together with its slot. Both members become null, so a
// later Close doesn't shut what the new owner uses.
Forwarder::BackEnd Forwarder::Release() {
   _state = State::kClosed;
   return {std::exchange(_serverStream, nullptr), std::exchange(_connectionSlot, nullptr)};
}

// IsLost is asked first, so that calls made while the end of the answer can still be told don't
// use up `_isLimited`.
void Forwarder::LimitLostAnswer() {
   constexpr int64_t kLongestSilence = 5'000'000;
   // Once: each time it would begin anew, and so a client that goes on sending would put it off.
   if (_answers.IsLost() && !std::exchange(_isLimited, true)) {
      const std::string text = ASPrint(
            "Where the answer of server %1 ends can't be told, and a request waits", _description);
      _serverStream->SetReadTimeout(kLongestSilence, Logger::kWarning, text.c_str());
   }
}

// True when the whole run went out at once, and then no callback comes; otherwise OnRequestWritten
// is called when the write has ended or failed.
bool Forwarder::WriteToServer(std::string_view run) {
   return WriteNow(_serverStream.Get(), run, [&] {
      return Bind([this](Exception* exception) TARVEX_REQUIRES(thisConnection) {
         if (exception) {
            LogTo(_logger.Get(), System::GetPeerWarningLevel("write", _description),
                  "Write to %1 failed with error %2", _description, exception);
         }
         _handler->OnRequestWritten(exception == nullptr);
      });
   });
}

void Forwarder::AwaitServer() {
   // A read of no bytes only waits for input and ties up no buffer meanwhile; Relay then does the
   // real read.
   _serverStream->AsyncRead(nullptr, 0,
                            Bind([this](Exception* exception) TARVEX_REQUIRES(thisConnection) {
                               if (exception) {
                                  OnServerEnd(exception);
                               } else {
                                  Relay(true);
                               }
                            }));
}

// `hasInput` says that a wait has just ended, which holds for the first read only. A break goes
// back to waiting. A return means that the connection has ended, that a tunnel reads on, or that
// the callback in WriteToClient will continue.
void Forwarder::Relay(bool hasInput) {
   constexpr int kMostReads = 16;  // then others have their turn
   for (int reads = 0; reads < kMostReads; ++reads) {
      int32_t length = 0;
      try {
         length = ReadNow(_serverStream.Get(), _buffer, kBufferSize, hasInput);
      } catch (const Exception& exception) {
         OnServerEnd(&exception);
         return;
      }
      if (length == kEndOfStream) {
         OnServerEnd(nullptr);
         return;
      }
      if (length == 0) {
         break;
      }
      // Follow tells how many of the bytes belong to the answers. If it takes 80 of 100, those 80
      // still go to the client, and because of the other 20 OnClientWritten then reports the
      // forwarder as ended.
      const size_t answered = _answers.Follow({_buffer, static_cast<size_t>(length)});
      _isOutOfStep = answered < static_cast<size_t>(length);
      if (!WriteToClient(static_cast<int32_t>(answered)) || !OnClientWritten()) {
         return;
      }
      if (_answers.IsIdle()) {
         break;
      }
      hasInput = false;
   }
   AwaitServer();
}

// True when all went out at once. On false the buffer is still in use, so Relay has to stop until
// the callback calls it again.
bool Forwarder::WriteToClient(int32_t length) {
   _isWritingToClient = !WriteNow(_clientStream.Get(), {_buffer, static_cast<size_t>(length)}, [&] {
      return Bind([this](Exception* exception) TARVEX_REQUIRES(thisConnection) {
         _isWritingToClient = false;
         if (exception) {
            LogTo(_logger.Get(), Logger::kVerbose,
                  "Writing response from %1 to client failed with error %2", _description,
                  exception->what());
            _handler->CloseClient();
         } else if (OnClientWritten()) {
            Relay(false);
         }
      });
   });
   return !_isWritingToClient;
}

bool Forwarder::OnClientWritten() {
   if (_isOutOfStep) {
      LogTo(_logger.Get(), System::GetPeerWarningLevel("pipeline", _description),
            "Server %1 sent data unexpectedly - error in pipeline.", _description);
      _handler->OnForwarderEnded(this);
      return false;
   }
   return !_answers.IsUpgraded();  // then the tunnel reads on
}

void Forwarder::OnServerEnd(const Exception* exception) {
   // An answer may last until the server hangs up. Then the end of the connection is its regular
   // end, and nothing is pending.
   const bool isPending = !_answers.IsIdle() && !_answers.EndsWithConnection();
   if (exception) {
      static constinit Service::RareLine line;
      LogTo(_logger.Get(),
            isPending ? System::GetPeerWarningLevel("read", _description)
                      : line.GetLevel(Logger::kInfo, Logger::kVerbose),
            isPending ? "Read from server %1 with pending response, failed with error %2."
                      : "Read from server %1 failed with error %2",
            _description, exception);
   } else {
      LogTo(_logger.Get(),
            isPending ? System::GetPeerWarningLevel("end", _description) : Logger::kVerbose,
            isPending ? "Server %1 disconnected with a response pending" : "Server %1 disconnected",
            _description);
   }
   _handler->OnForwarderEnded(this);
}

TcpForwarder::TcpForwarder(ProxyReqHandlerImpl* handler, EndpointSpec* endpoint,
                           const std::string& host, int32_t port, Slot slot)
      : Forwarder(handler, endpoint, ASPrint("%1:%2", host, port), std::move(slot)),
        _host(host),
        _port(port) {}

void TcpForwarder::Connect() {
   Ref<System::TCPClientSocket> socket;
   System::GetSystemFactorySafe()->CreateTCPClientSocket(socket);
   // Kept before the connect begins, so that Close can reach the socket during the attempt.
   // Success goes to OnTcpConnected, where SSLForwarder adds its handshake.
   _serverStream = socket;
   socket->AsyncConnect(_host, _port,
                        Bind([this](Exception* exception) TARVEX_REQUIRES(thisConnection) {
                           if (exception) {
                              OnConnected(exception);
                           } else {
                              OnTcpConnected();
                           }
                        }));
}

SSLForwarder::SSLForwarder(ProxyReqHandlerImpl* handler, EndpointSpec* endpoint,
                           const std::string& host, int32_t port, const std::string& thumbprint,
                           Slot slot)
      : TcpForwarder(handler, endpoint, host, port, std::move(slot)), _thumbprint(thumbprint) {}

void SSLForwarder::OnTcpConnected() {
   // The catch in StartConnect doesn't cover a callback that runs after it has returned, so
   // failures are turned into OnConnected here again.
   try {
      const std::shared_ptr<CtxLease> lease = _handler->GetService()->MakeCtxLease();
      if (!lease->GetContext()) {
         throw InvalidStateException("The proxy has no TLS context");
      }
      Ref<Ssl::SSLStream> stream;
      lease->GetContext()->CreateSSLStream(_serverStream.Get(), stream);
      // The TLS stream takes the socket's place before the handshake, so from here on Close, reads
      // and writes go through it.
      _serverStream = stream;
      stream->AsyncClientHandshake(
            _host, _thumbprint, Bind([this](Exception* exception) TARVEX_REQUIRES(thisConnection) {
               OnConnected(exception);
            }));
   } catch (const Exception& exception) {
      OnConnected(&exception);
   }
}

NamedPipeForwarder::NamedPipeForwarder(ProxyReqHandlerImpl* handler, EndpointSpec* endpoint,
                                       const std::string& pipeName, Slot slot)
      : Forwarder(handler, endpoint, "named pipe " + pipeName, std::move(slot)),
        _pipeName(pipeName) {}

void NamedPipeForwarder::Connect() {
   Ref<System::NamedPipeClientStream> pipe;
   System::GetSystemFactorySafe()->CreateNamedPipeClientStream(_pipeName, false, pipe);
   _serverStream = pipe;
   pipe->AsyncConnect(Bind([this](Exception* exception)
                                 TARVEX_REQUIRES(thisConnection) { OnConnected(exception); }));
}

Ref<Forwarder> MakeForwarder(ProxyReqHandlerImpl* handler, EndpointSpec* endpoint,
                             Forwarder::Slot slot) {
   if (const auto* const local = dynamic_cast<LocalServiceSpec*>(endpoint)) {
      return new TcpForwarder(handler, endpoint, "localhost", local->_port, std::move(slot));
   }
   // Has to come before RemoteServiceSpec, from which it derives, else a back end meant for TLS
   // would be reached by plain TCP.
   if (const auto* const secure = dynamic_cast<SSLRemoteServiceSpec*>(endpoint)) {
      return new SSLForwarder(handler, endpoint, secure->_host, secure->_port, secure->_thumbprint,
                              std::move(slot));
   }
   if (const auto* const remote = dynamic_cast<RemoteServiceSpec*>(endpoint)) {
      return new TcpForwarder(handler, endpoint, remote->_host, remote->_port, std::move(slot));
   }
   if (const auto* const pipe = dynamic_cast<NamedPipeServiceSpec*>(endpoint)) {
      return new NamedPipeForwarder(handler, endpoint, pipe->_pipeName, std::move(slot));
   }
   if (const auto* const socket = dynamic_cast<WSTunnelSpec*>(endpoint)) {
      return new TcpForwarder(handler, endpoint, socket->_host, socket->_port, std::move(slot));
   }
   if (const auto* const secure = dynamic_cast<WSSTunnelSpec*>(endpoint)) {
      return new SSLForwarder(handler, endpoint, secure->_host, secure->_port, secure->_thumbprint,
                              std::move(slot));
   }
   // For other specs, such as a ServerRedirectSpec or a LocalTunnelSpec, so callers have to check
   // for null. The slot isn't handed back then: it ends with the parameter.
   return nullptr;
}

}  // namespace Tarvex::Http
