/*
 * Connects a client socket by trying the addresses of a resolver one after another until one
 * accepts. BeginConnect starts the resolution; Resolved leads to ConnectNext, which opens a socket
 * and starts the attempt; SocketConnected then either completes or goes back to ConnectNext. A
 * started connect ends in Complete, which calls the callback. A close can come in between:
 * CloseNoLock records an _interruption, which the steps check, and cancels what is pending. The
 * lock guards this state but is released while the caller's hook and callback run.
 */
#include "tarvex/stream/generic_client_socket.h"

#include <boost/asio/error.hpp>
#include <cerrno>

#include "tarvex/platform/error.h"
#include "tarvex/pool/completion_waiter.h"
#include "tarvex/pool/step_queue.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/pool/work_binder.h"
#include "tarvex/stream/error_codes.h"
#include "tarvex/stream/io_log.h"
#include "tarvex/stream/peer_warning.h"

namespace Tarvex::System {

using boost::system::error_code;
using Service::LogDefault;
using Service::Logger;
using Service::LogTo;

namespace {

std::string DescribePeer(StreamSocketObject* socket) {
   const std::type_info* kind = nullptr;
   Ref<BindingInfo> local, peer;
   try {
      socket->FetchBindingInfo(kind, local, peer);
   } catch (const Exception&) {
      // It has none.
   }
   return peer ? peer->ToString() : "";
}

}  // namespace

// Callers hold the object's lock, so the state cannot change before they store their value.
void GenericClientSocket::CheckNew() const {
   if (_connectionState != ConnectionState::kNew) {
      throw InvalidStateException();
   }
}

void GenericClientSocket::Bind(BindingInfo* local) {
   const Synchronized lock(this);
   CheckNew();
   _localBinding = local;
   LogTo(ioLog, Logger::kVerbose, "Bind; %1", static_cast<const Object*>(local));
}

void GenericClientSocket::SetReceiveBufferSize(int32_t size) {
   const Synchronized lock(this);
   _receiveBufferSize = CheckBufferSize(size);
}

void GenericClientSocket::SetSendBufferSize(int32_t size) {
   const Synchronized lock(this);
   _sendBufferSize = CheckBufferSize(size);
}

int32_t GenericClientSocket::CheckBufferSize(int32_t size) const {
   CheckNew();
   if (size < 0) {
      throw InvalidArgumentException("Buffer size must be non-negative");
   }
   return size;
}

void GenericClientSocket::AsyncConnect(SocketAddressResolver* resolver,
                                       const ConnectCallback& callback, const SocketHook& hook) {
   const auto refusal = BeginConnect(resolver, callback, hook, _completionQueue.Get());
   // A refusal is not thrown but posted to the callback, which BeginConnect has not kept in that
   // case.
   if (refusal && callback) {
      PostRefusal(*refusal, [this, callback](Exception* error) { callback(this, error); });
   }
}

// Returns the reason when the state forbids a connect, and then has changed nothing; null means
// that the outcome will come through the callback.
std::unique_ptr<Exception> GenericClientSocket::BeginConnect(SocketAddressResolver* resolver,
                                                             const ConnectCallback& callback,
                                                             const SocketHook& hook,
                                                             WorkQueue* queue) {
   // Copied before the lock is taken and swapped in under it, so that no copying or destroying of
   // the caller's functions happens under the lock.
   ConnectCallback callbackCopy = callback;
   SocketHook hookCopy = hook;
   const Synchronized lock(this);
   if (_connectionState == ConnectionState::kConnecting) {
      return std::make_unique<InProgressException>();
   }
   if (_connectionState != ConnectionState::kNew) {
      return std::make_unique<InvalidStateException>();
   }
   // All of this is stored before the resolution starts, because the later steps read it.
   _connectionState = ConnectionState::kConnecting;
   _connectCallback.swap(callbackCopy);
   _socketHook.swap(hookCopy);
   _resolver = resolver;
   _connectQueue = queue;
   LogTo(ioLog, Logger::kVerbose, "AsyncResolve; %1", _resolver);
   // Under the lock, so that a close finds something to cancel.
   resolver->AsyncResolve([self = Ref<GenericClientSocket>(this)](const error_code& error) {
      self->Resolved(error);
   });
   return nullptr;
}

GenericClientSocket::Interruption GenericClientSocket::GetInterruption() const {
   const Synchronized lock(this);
   return _interruption;
}

void GenericClientSocket::Resolved(const error_code& error) {
   // A failure that a close has caused gets no warning here; ConnectNext logs the interruption.
   if (error && GetInterruption() == Interruption::kNone) {
      const Ref<SocketAddressResolver> resolver = [this] {
         const Synchronized lock(this);
         return _resolver;
      }();
      LogDefault(GetPeerWarningLevel("resolve", error.message()),
                 "Failed to resolve address; %1, e: %2(%3)", resolver, error.value(),
                 error.message());
   }
   ConnectNext(error);
}

// `error` carries the latest failure along: when the first address refuses and the second times
// out, the callback gets the time-out. A failed open moves on to the next address, while a refusal
// by the hook ends the whole connect.
void GenericClientSocket::ConnectNext(error_code error) {
   Ref<SocketAddressResolver> resolver;
   Ref<BindingInfo> localBinding;
   {
      const Synchronized lock(this);
      resolver = _resolver;
      localBinding = _localBinding;
   }
   for (;;) {
      if (GetInterruption() != Interruption::kNone) {
         FailInterrupted("Resolve failed for %1: %2 (%3)", resolver.Get(), error);
         return;
      }
      Ref<StreamSocketObject> socket;
      if (!resolver->NextSocket(localBinding.Get(), socket)) {
         Complete(error ? error : MakeServiceError(Platform::kErrorHostNoData), nullptr);
         return;
      }
      if (!OpenSocket(socket.Get(), error)) {
         socket->Close();
         continue;
      }
      if (!CallHook(socket.Get())) {
         socket->Close();
         Complete(MakeServiceError(kLoopbackBlocked), nullptr);
         return;
      }
      LogTo(ioLog, Logger::kVerbose, "AsyncConnect; %1, %2", socket, resolver);
      {
         const Synchronized lock(this);
         // Checked again under the lock that also covers setting _attempt: a close has either come
         // before, and nothing is started, or it comes later and finds the attempt to close.
         if (_interruption == Interruption::kNone) {
            _attempt = socket;
            socket->AsyncConnect(BindToQueue<const error_code&>(
                  _connectQueue.Get(),
                  [self = Ref<GenericClientSocket>(this)](const error_code& result) {
                     self->SocketConnected(result);
                  }));
            return;
         }
      }
      socket->Close();
      FailInterrupted("Cancel resolution for %1: %2 (%3)", resolver.Get(), error);
      return;
   }
}

bool GenericClientSocket::OpenSocket(StreamSocketObject* socket, error_code& error) {
   int32_t receiveBufferSize = 0;
   int32_t sendBufferSize = 0;
   {
      const Synchronized lock(this);
      receiveBufferSize = _receiveBufferSize;
      sendBufferSize = _sendBufferSize;
   }
   try {
      socket->Open();
      LogTo(ioLog, Logger::kVerbose, "Opened; %1", static_cast<const Object*>(socket));
      // A negative size means that none was set, as the setters refuse such values. This comes
      // before connecting, since TCP agrees on its window scale in the handshake.
      if (receiveBufferSize >= 0) {
         socket->SetReceiveBufferSize(receiveBufferSize);
      }
      if (sendBufferSize >= 0) {
         socket->SetSendBufferSize(sendBufferSize);
      }
      return true;
   } catch (const boost::system::system_error& failure) {
      error = failure.code();
      LogDefault(GetPeerWarningLevel("open", error.message()),
                 "Failed to open socket; %1, e: %2(%3)", static_cast<const Object*>(socket),
                 error.value(), error.message());
      return false;
   }
}

bool GenericClientSocket::CallHook(StreamSocketObject* socket) {
   SocketHook hook;
   {
      const Synchronized lock(this);
      hook = _socketHook;
   }
   if (!hook) {
      return true;
   }
   // Otherwise a hook that fails without setting errno would be logged with an old value.
   errno = 0;
   if (hook(socket->GetNativeHandle()) >= 0) {
      return true;
   }
   LogDefault(Logger::kError, "Failed to set socket option. e: %1", errno);
   return false;
}

void GenericClientSocket::SocketConnected(const error_code& error) {
   Ref<StreamSocketObject> socket;
   {
      const Synchronized lock(this);
      // Emptied, so that a close from now on does not take a finished attempt for a pending one;
      // ConnectNext or Complete will notice it by _interruption.
      socket.Swap(_attempt);
   }
   if (error) {
      LogDefault(GetPeerWarningLevel("connect", DescribePeer(socket.Get())),
                 "Failed to connect socket; %1, e: %2(%3)", socket, error.value(), error.message());
      LogTo(ioLog, Logger::kVerbose, "Close; %1", socket);
      socket->Close();
      ConnectNext(error);
   } else {
      Complete(error, socket.Get());
   }
}

void GenericClientSocket::FailInterrupted(const char* message, SocketAddressResolver* resolver,
                                          const error_code& error) {
   LogDefault(GetPeerWarningLevel(message, ""), message, static_cast<const Object*>(resolver),
              GetInterruption() == Interruption::kResolving ? "Operation has been cancelled"
                                                            : "Socked was closed manually",
              error.message());
   Complete(MakeServiceError(Platform::kErrorOperationAborted), nullptr);
}

// Settles the outcome under the lock and acts on it afterwards: closes or prepares the socket,
// then calls the callback, which may use this object again.
void GenericClientSocket::Complete(const error_code& error, StreamSocketObject* socket) {
   error_code result = error;
   ConnectCallback callback;
   SocketHook hook;
   Ref<SocketAddressResolver> resolver;
   {
      const Synchronized lock(this);
      if (socket && _interruption != Interruption::kNone) {
         // Closed after the connect had finished, before anybody heard of it.
         result = MakeServiceError(Platform::kErrorOperationAborted);
      } else if (socket) {
         const error_code end = boost::asio::error::eof;
         _ioObject = socket;
         SetIgnoredErrorCodes(&end, 1);
      }
      // After a plain failure the state may go back to kNew, so that BeginConnect accepts another
      // try; an interrupted connect stays closed.
      _connectionState = !result ? ConnectionState::kConnected
                         : _interruption == Interruption::kNone && MayTryAgain()
                               ? ConnectionState::kNew
                               : ConnectionState::kClosed;
      // Taken out before the call: the callback may start a new connect, which stores its own, and
      // one that holds a reference to this socket no longer keeps it alive.
      callback.swap(_connectCallback);
      hook.swap(_socketHook);
      resolver.Swap(_resolver);
   }
   if (socket && result) {
      socket->Close();
   } else if (socket) {
      PrepareConnection();
   }
   std::unique_ptr<Exception> exception;
   constexpr int32_t kNoPort = Platform::kErrorAddressNotAvailable;
   if (result == MakeServiceError(kNoPort)) {
      exception = std::make_unique<SystemException>(
            kNoPort, "No port is free for a connection to this address.");
   } else {
      MakeExceptionFromErrorCode(result, exception);
   }
   // The exception is null on success and belongs to this function, so the pointer is good just
   // during the call.
   if (callback) {
      callback(this, exception.get());
   }
}

// Expects the lock to be held. The interruption is recorded before Close or Cancel, so that the
// steps they set off find it. If _attempt is set, the socket is what is pending, otherwise the
// resolver.
void GenericClientSocket::CloseNoLock() {
   if (_connectionState == ConnectionState::kConnecting && _interruption == Interruption::kNone) {
      if (_attempt) {
         _interruption = Interruption::kConnecting;
         _attempt->Close();
      } else {
         _interruption = Interruption::kResolving;
         _resolver->Cancel();
      }
   }
   GenericStream::CloseNoLock();
   _connectionState = ConnectionState::kClosed;
}

WorkQueue* GenericClientSocket::GetStepQueue() const {
   return System::GetStepQueue(ThreadPoolFair::GetOf(_workQueue.Get()));
}

void GenericClientSocket::Connect(SocketAddressResolver* resolver) {
   const Ref<CompletionWaiter> waiter(new CompletionWaiter);
   // The attempts complete on the pool's step queue and not on the completion queue, which this
   // waiting caller may be holding up.
   const auto refusal = BeginConnect(
         resolver, [waiter](GenericClientSocket*, Exception* error) { waiter->Complete(error); },
         nullptr, GetStepQueue());
   // After a refusal no callback comes, so the wait below would not end.
   if (refusal) {
      refusal->Throw();
   }
   waiter->WaitForCompletion(-1);
}

}  // namespace Tarvex::System
