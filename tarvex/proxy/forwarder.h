#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <tuple>

#include "tarvex/core/logger.h"
#include "tarvex/proxy/answer_follower.h"
#include "tarvex/proxy/connection_lock.h"
#include "tarvex/proxy/connections_per_endpoint.h"
#include "tarvex/proxy/endpoint_spec.h"
#include "tarvex/ssl/ssl_stream.h"

namespace Tarvex::Http {

class ProxyReqHandlerImpl;

// A connection to one back end on behalf of one client: takes the client's requests, and writes the
// answers to the client as they come. It connects once, and is of no more use when the connection
// has ended. Belongs to the client's handler, whose lock guards it; operations in progress hold
// both.
class Forwarder : public ObjectImpl {
public:
   using Slot = Ref<ConnectionsPerEndpoint::Decrement>;

   EndpointSpec* GetEndpoint() const { return _endpoint.Get(); }

   // Tells the handler when it has ended (OnConnected).
   void StartConnect() TARVEX_REQUIRES(thisConnection);
   // Whether the back end has kept the connection open and quiet since its last answer.
   bool IsIdle() const TARVEX_REQUIRES(thisConnection);
   // Ends what is under way, and gives the endpoint's slot back.
   void Close() TARVEX_REQUIRES(thisConnection);

   // Whether the back end has accepted a web socket, and the client knows.
   bool IsUpgraded() const TARVEX_REQUIRES(thisConnection) {
      return _answers.IsUpgraded() && !_isWritingToClient;
   }
   // Before the first byte of a request.
   void Expect(AnswerFollower::Request request) TARVEX_REQUIRES(thisConnection) {
      _answers.Expect(request);
   }
   // Whether all requests that have begun are answered, and the client has the answers.
   bool IsAnswered() const TARVEX_REQUIRES(thisConnection) {
      return _answers.IsIdle() && !_isWritingToClient;
   }
   // While a request waits for that: ends the connection when the back end falls silent behind an
   // answer whose end nobody can tell. It may have been the last byte. The client asks again.
   void LimitLostAnswer() TARVEX_REQUIRES(thisConnection);
   size_t GetPendingAnswers() const TARVEX_REQUIRES(thisConnection) {
      return _answers.GetPending();
   }

   // True when all has gone; else the bytes have to stay until OnRequestWritten.
   bool WriteToServer(std::string_view run) TARVEX_REQUIRES(thisConnection);

   // Gives the connection and its slot away.
   struct BackEnd {
      Ref<System::Stream> stream;
      Slot slot;
   };
   BackEnd Release() TARVEX_REQUIRES(thisConnection);

protected:
   // `backEnd` is what messages call it.
   Forwarder(ProxyReqHandlerImpl* handler, EndpointSpec* endpoint, const std::string& backEnd,
             Slot slot);

   // Starts to connect; what this throws is a failed connect. Closing `_serverStream` has to end
   // it.
   virtual void Connect() TARVEX_REQUIRES(thisConnection) = 0;
   void OnConnected(const Exception* exception) TARVEX_REQUIRES(thisConnection);

   // Runs the function under the handler's lock, unless the forwarder is closed.
   void Run(const std::function<void()>& function) TARVEX_EXCLUDES(thisConnection);
   // A completion, of any kind, that calls the function with its exception in that way. Holds this
   // object and its handler.
   template <typename Function>
   auto Bind(Function function) {
      return [self = Ref<Forwarder>(this), handler = HoldHandler(), function](auto... arguments) {
         self->Run([&]() TARVEX_REQUIRES(thisConnection) {
            function(std::get<Exception*>(std::tuple(arguments...)));
         });
      };
   }

   ProxyReqHandlerImpl* const _handler;  // lives longer: what is under way holds it too
   Ref<System::Stream> _serverStream TARVEX_GUARDED_BY(thisConnection);

private:
   enum class State { kConnecting, kConnected, kClosed };

   static constexpr int32_t kBufferSize = 16'344;

   Ref<Object> HoldHandler() const;

   void AwaitServer() TARVEX_REQUIRES(thisConnection);
   // Passes answers on until that would mean to wait. `hasInput` tells that a wait for some has
   // just ended.
   void Relay(bool hasInput) TARVEX_REQUIRES(thisConnection);
   // False when the client has still to take them; relaying goes on when it has.
   bool WriteToClient(int32_t length) TARVEX_REQUIRES(thisConnection);
   // False when relaying has ended.
   bool OnClientWritten() TARVEX_REQUIRES(thisConnection);
   void OnServerEnd(const Exception* exception) TARVEX_REQUIRES(thisConnection);

   const Ref<System::Stream> _clientStream;
   const Ref<Service::Logger> _logger;
   const Ref<EndpointSpec> _endpoint;
   const std::string _description;
   Slot _connectionSlot TARVEX_GUARDED_BY(thisConnection);
   State _state TARVEX_GUARDED_BY(thisConnection) = State::kConnecting;
   AnswerFollower _answers TARVEX_GUARDED_BY(thisConnection);
   bool _isWritingToClient TARVEX_GUARDED_BY(thisConnection) = false;
   bool _isLimited TARVEX_GUARDED_BY(thisConnection) = false;
   bool _isOutOfStep TARVEX_GUARDED_BY(thisConnection) =
         false;  // it has sent what nobody asked for
   char _buffer[kBufferSize];
};

class TcpForwarder : public Forwarder {
public:
   TcpForwarder(ProxyReqHandlerImpl* handler, EndpointSpec* endpoint, const std::string& host,
                int32_t port, Slot slot);

protected:
   void Connect() override TARVEX_REQUIRES(thisConnection);
   // The socket is connected.
   virtual void OnTcpConnected() TARVEX_REQUIRES(thisConnection) { OnConnected(nullptr); }

   const std::string _host;
   const int32_t _port;
};

class SSLForwarder : public TcpForwarder {
public:
   SSLForwarder(ProxyReqHandlerImpl* handler, EndpointSpec* endpoint, const std::string& host,
                int32_t port, const std::string& thumbprint, Slot slot);

protected:
   void OnTcpConnected() override TARVEX_REQUIRES(thisConnection);

private:
   const std::string _thumbprint;
};

class NamedPipeForwarder : public Forwarder {
public:
   NamedPipeForwarder(ProxyReqHandlerImpl* handler, EndpointSpec* endpoint,
                      const std::string& pipeName, Slot slot);

protected:
   void Connect() override TARVEX_REQUIRES(thisConnection);

private:
   const std::string _pipeName;
};

// The forwarder for the kind of endpoint; null for kinds that have none.
Ref<Forwarder> MakeForwarder(ProxyReqHandlerImpl* handler, EndpointSpec* endpoint,
                             Forwarder::Slot slot);

}  // namespace Tarvex::Http
