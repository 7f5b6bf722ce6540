/*
 * Makes a connection from the inside out. ConnectSpec goes down through the layered specs to the
 * base and starts that connect; on success each callback on the way back adds one layer, TLS or a
 * proxy tunnel, to the stream it is given. The attempt travels along and holds the action that a
 * cancel runs. An error passes up through the callbacks without further layers. Connect puts a
 * last callback around all this, which lets the first outcome through and ends the cancelling.
 */
#include "tarvex/http/client/connecting.h"

#include "tarvex/core/process_pool.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/http/client/client_request.h"
#include "tarvex/http/client/response_waiter.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/pool/step_queue.h"
#include "tarvex/ssl/ssl_context.h"

namespace Tarvex::Http {

using Service::Logger;
using System::Stream;

using Attempt = HttpConnectionPoolImpl::PendingLayeredConnect;

namespace {

const Service::StaticLogger connectLog("HttpConnect");

// Calls back with the exception of a step that can't be started.
template <typename Function>
void StartOrFail(const ConnectionCallback& callback, const Function& start) {
   // The copy outlives the handler, so the callback can run outside the try block: what it throws
   // is not caught here and can't lead to a second call.
   std::unique_ptr<Exception> failure;
   try {
      start();
      return;
   } catch (const Exception& exception) {
      failure.reset(exception.Clone());
   }
   callback(nullptr, failure.get());
}

// The base kinds. A connection may serve others later, so it belongs to no pool that may stop
// before they are done. Who waits for its steps may hold what all other work waits for.

void ConnectTcp(TCPConnectionSpec* spec, Attempt* attempt, const ConnectionCallback& callback) {
   Ref<System::TCPClientSocket> socket;
   System::GetSystemFactorySafe()->CreateTCPClientSocket(
         System::GetStepQueue(System::GetProcessPool()), socket);
   // Set before the connect starts, so a cancel from another thread finds the socket from the
   // first moment. After an earlier Cancel this closes the socket at once.
   attempt->SetCancelAction([socket] { socket->Close(); });
   socket->AsyncConnect(spec->GetHostName(), spec->GetPort(),
                        [callback](System::TCPClientSocket* connected, Exception* error) {
                           callback(error ? nullptr : connected, error);
                        });
}

void ConnectPipe(NamedPipeConnectionSpec* spec, Attempt* attempt,
                 const ConnectionCallback& callback) {
   Ref<System::NamedPipeClientStream> pipe;
   System::GetSystemFactorySafe()->CreateNamedPipeClientStream(
         spec->GetPipeName(), false, System::GetStepQueue(System::GetProcessPool()), pipe);
   attempt->SetCancelAction([pipe] { pipe->Close(); });
   pipe->AsyncConnect([callback](System::NamedPipeClientStream* connected, Exception* error) {
      callback(error ? nullptr : connected, error);
   });
}

void ConnectCustom(CustomConnectionSpec* spec, Attempt* attempt,
                   const ConnectionCallback& callback) {
   Ref<System::ScheduledItem> item;
   // The host may call back from any thread, and before Connect returns.
   spec->Connect(item, [callback](Stream* stream, Exception* error) {
      // The lambda holds the stream and a copy of the error, since the host's pointers need not
      // outlive its call. The shared_ptr keeps the lambda copyable.
      System::GetStepQueue(System::GetProcessPool())
            ->Post([callback, kept = Ref<Stream>(stream),
                    failure = std::shared_ptr<Exception>(error ? error->Clone() : nullptr)] {
               callback(failure ? nullptr : kept.Get(), failure.get());
            });
   });
   if (item) {
      attempt->SetCancelAction([item] { item->Cancel(); });
   }
}

// The layers.

void AddTls(SSLConnectionSpec* spec, Attempt* attempt, Stream* stream,
            const ConnectionCallback& callback) {
   Ref<Ssl::SSLStream> secured;
   spec->GetSSLContext()->CreateSSLStream(stream, secured);
   // The stream below has given its connection away: closing it would do nothing.
   attempt->SetCancelAction([secured] { secured->Close(); });
   // The handshake reports just an error, so the lambda brings the stream along. Its reference is
   // also independent of the cancel action, which may be replaced or dropped.
   secured->AsyncClientHandshake(spec->GetPeerName(), spec->GetThumbprint(),
                                 [secured, callback](Exception* error) {
                                    callback(error ? nullptr : secured.Get(), error);
                                 });
}

void WaitForProxy(Stream* stream, const ConnectionCallback& callback) {
   Ref<AsyncHttpResponseWaiter>(
         new AsyncHttpResponseWaiter(ResponseCode::Ok.code,
                                     [callback](Stream* tunnel, Exception* error) {
                                        if (tunnel) {
                                           tunnel->SetReadTimeout(-1, Logger::kTrivia, "");
                                        }
                                        callback(tunnel, error);
                                     }))
         ->Start(stream);
}

// Sets no cancel action of its own: the one of the layer below stays, and directly over TCP it
// closes the socket through which the proxy is asked.
void AddTunnel(TunneledConnectionSpec* spec, Stream* stream, const ConnectionCallback& callback) {
   Ref<ClientRequest> request;
   CreateHttpRequest(HTTP_METHOD_CONNECT, spec->GetTarget(), request);
   request->SetField("Content-Type", "text/xml; charset=utf-8");
   const std::string host = spec->GetHostName();
   request->SetField("Host", host.empty() ? "localhost" : host);
   const std::string authorization = spec->GetProxyAuthorization();
   if (!authorization.empty()) {
      request->SetField("Proxy-Authorization", authorization);
   }
   Ref<AsyncSender<256>>(new AsyncSender<256>(request.Get(), [callback](Stream* proxy,
                                                                        Exception* error) {
      if (!error) {
         // This runs in a callback, where an exception can't reach the caller of Connect any more;
         // StartOrFail turns it into a failed connect.
         StartOrFail(callback, [&] { WaitForProxy(proxy, callback); });
         return;
      }
      Service::LogTo(connectLog, Logger::kError, "HTTP connect failure %1 on stream %2", error,
                     proxy);
      callback(nullptr, error);
   }))->Continue(stream, nullptr);
}

void AddLayer(LayeredConnectionSpec* spec, Attempt* attempt, Stream* stream,
              const ConnectionCallback& callback) {
   if (auto* const ssl = dynamic_cast<SSLConnectionSpec*>(spec)) {
      AddTls(ssl, attempt, stream, callback);
   } else if (auto* const tunnel = dynamic_cast<TunneledConnectionSpec*>(spec)) {
      AddTunnel(tunnel, stream, callback);
   } else {
      NOT_REACHED();
   }
}

// For TLS in a tunnel over TCP the calls nest as TLS, tunnel, TCP; once the socket is connected,
// AddLayer runs for the tunnel and then for TLS. The lambdas hold spec and attempt, as the steps
// go on after this has returned. What a base connect throws at its start leaves through all levels
// to the caller of Connect.
void ConnectSpec(ConnectionSpec* spec, Attempt* attempt, const ConnectionCallback& callback) {
   if (auto* const layered = dynamic_cast<LayeredConnectionSpec*>(spec)) {
      Ref<ConnectionSpec> base;
      layered->GetBase(base);
      ConnectSpec(base.Get(), attempt,
                  [callback, spec = Ref<LayeredConnectionSpec>(layered),
                   attempt = Ref<Attempt>(attempt)](Stream* stream, Exception* error) {
                     if (error) {
                        callback(nullptr, error);
                        return;
                     }
                     StartOrFail(callback,
                                 [&] { AddLayer(spec.Get(), attempt.Get(), stream, callback); });
                  });
   } else if (auto* const tcp = dynamic_cast<TCPConnectionSpec*>(spec)) {
      ConnectTcp(tcp, attempt, callback);
   } else if (auto* const pipe = dynamic_cast<NamedPipeConnectionSpec*>(spec)) {
      ConnectPipe(pipe, attempt, callback);
   } else if (auto* const custom = dynamic_cast<CustomConnectionSpec*>(spec)) {
      ConnectCustom(custom, attempt, callback);
   } else {
      NOT_REACHED();
   }
}

}  // namespace

bool IsHostAsked(ConnectionSpec* spec) {
   Ref<ConnectionSpec> base(spec);
   // base keeps the layer alive while GetBase runs, hence the second reference. TLS over a custom
   // connection gives true, a tunnel over TCP false.
   while (auto* const layered = dynamic_cast<LayeredConnectionSpec*>(base.Get())) {
      Ref<ConnectionSpec> next;
      layered->GetBase(next);
      base = next;
   }
   return dynamic_cast<CustomConnectionSpec*>(base.Get()) != nullptr;
}

bool Attempt::Cancel() {
   std::function<void()> action;
   {
      const Platform::MutexLock lock(_mutex);
      if (_complete) {
         return false;
      }
      _canceled = true;
      action = _cancelAction;
   }
   // Runs without the mutex, since closing may call back at once and Complete locks it. The action
   // stays in place, so a second Cancel before completion runs it again. If there is none yet,
   // _canceled has SetCancelAction run it later.
   if (action) {
      action();
   }
   return action != nullptr;
}

bool Attempt::Complete() {
   std::function<void()> action;  // may hold the last reference to a stream
   const Platform::MutexLock lock(_mutex);
   action.swap(_cancelAction);
   return !std::exchange(_complete, true);
}

void Attempt::SetCancelAction(std::function<void()> action) {
   std::function<void()> run;
   {
      const Platform::MutexLock lock(_mutex);
      if (_complete) {
         return;
      }
      // A cancel has come before this step or between two layers: the new action is kept and also
      // run, once the mutex is released.
      if (_canceled) {
         run = action;
      }
      _cancelAction.swap(action);
   }
   if (run) {
      run();
   }
}

void Connect(ConnectionSpec* spec, Attempt* attempt, const ConnectionCallback& callback) {
   ConnectSpec(spec, attempt,
               [attempt = Ref<Attempt>(attempt), callback](Stream* stream, Exception* error) {
                  // From here on Cancel returns false and runs nothing, so it can't close a
                  // connection that is handed over. A second outcome is dropped.
                  if (attempt->Complete()) {
                     callback(stream, error);
                  }
               });
}

}  // namespace Tarvex::Http
