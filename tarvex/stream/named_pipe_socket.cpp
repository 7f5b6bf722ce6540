/*
 * Runs named pipes over local stream sockets that asio drives. A resolver serves one role: it
 * hands out one client socket, or one acceptor with a factory for the sockets that Assign then
 * fills. A client's connect repeats on a timer while the server is busy. The stored completion
 * marks a connect in progress, and whoever takes it out under the lock, a try or Close, has to
 * call it, after the lock is released.
 */
#include "tarvex/stream/named_pipe_socket.h"

#include "tarvex/core/logger.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/platform/local_socket.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/pool/work_binder.h"
#include "tarvex/stream/error_codes.h"
#include "tarvex/stream/named_pipe_binding_info.h"
#include "tarvex/stream/peer_warning.h"

namespace Tarvex::System {

using boost::asio::local::stream_protocol;
using boost::system::error_code;
using Service::Logger;
using std::chrono::steady_clock;

namespace {

// How often a client that has to wait asks again.
constexpr std::chrono::milliseconds kRetryInterval{20};
// How many clients the system keeps for a server that has yet to accept them.
constexpr int32_t kWaitingClients = 99;

// Bits of the access flags of a pipe.
enum PipeAccess : int32_t {
   kDenyNetwork = 1,
   kAllowInteractive = 2,
   kAllowAuthenticated = 4,
   kAllowAnonymous = 8,
   kAllowOthers = kAllowInteractive | kAllowAuthenticated | kAllowAnonymous,
};

// Without flags there is no descriptor, and IsWelcome then does not ask who the peer is. Otherwise
// the list starts with the system and the administrators: 9, which is 1 | 8, allows these two and
// anonymous, and denies the network.
std::optional<SecurityDescriptor> MakeAccess(int32_t flags) {
   if (flags == 0) {
      return std::nullopt;
   }
   SecurityDescriptorBuilder builder;
   builder.AddAllowedSid(kSidLocalSystem);
   builder.AddAllowedSid(kSidAdministrators);
   if (flags & kDenyNetwork) {
      builder.AddDeniedSid(kSidNetwork);
   }
   if (flags & kAllowInteractive) {
      builder.AddAllowedSid(kSidInteractive);
   }
   if (flags & kAllowAuthenticated) {
      builder.AddAllowedSid(kSidAuthenticatedUsers);
   }
   if (flags & kAllowAnonymous) {
      builder.AddAllowedSid(kSidAnonymous);
   }
   return builder.Build();
}

}  // namespace

NamedPipeObjectAsio::NamedPipeObjectAsio(boost::asio::io_context& service, const std::string& name,
                                         const std::string& shownName)
      : StreamIoObjectImpl(service, TranslatePipeError), _name(name), _shownName(shownName) {
   // The identity is kept because retries run in timer handlers, on threads that do not
   // impersonate the caller.
   if (Platform::IsImpersonating()) {
      _caller = std::make_unique<Platform::Identity>(Platform::GetThreadIdentity());
   }
}

void NamedPipeObjectAsio::AsyncConnect(WaitCompletion completion) {
   {
      // The completion has to be in place before the first try, which takes an empty one for a
      // Close and gives up.
      const ExclusiveHolder lock(_lock);
      _connected = std::move(completion);
   }
   // The end is fixed once and handed from try to try, so retries do not extend the limit.
   TryConnect(steady_clock::now() + kConnectLimit);
}

// Makes one attempt, then either arms the timer for the next one or ends the connect with a socket
// or an error.
void NamedPipeObjectAsio::TryConnect(steady_clock::time_point end) {
   Platform::FileDescriptor socket;
   {
      // Only the connect itself runs as the caller. When that identity cannot be taken on, nothing
      // is tried, since the server would see the wrong user.
      const Platform::ImpersonationScope asCaller(_caller.get());
      if (asCaller.IsActive()) {
         socket = Platform::ConnectToPipe(_name);
      }
   }
   const int32_t failure = socket ? Platform::kErrorNone : Platform::GetLastError();
   WaitCompletion completion;
   error_code error;
   bool isFirstTry = false;
   {
      const ExclusiveHolder lock(_lock);
      if (!_connected) {
         return;  // closed meanwhile
      }
      // Only a busy pipe is worth another try; a missing one, for example, fails at once. With 20
      // ms between tries, 30 s leave room for about 1500 at most.
      if (failure == Platform::kErrorPipeBusy && steady_clock::now() < end) {
         // The timer is created by the first retry and then stays, so it also tells whether the
         // message below has been logged.
         isFirstTry = !_nextTry;
         if (isFirstTry) {
            _nextTry.emplace(_stream.get_executor());
         }
         _nextTry->expires_after(kRetryInterval);
         // The reference keeps the object alive until the handler has run. A handler that was
         // already due when Close cancelled the timer gets no error, and its try then stops at the
         // check of _connected.
         _nextTry->async_wait(
               [self = Ref<NamedPipeObjectAsio>(this), end](const error_code& cancelled) {
                  if (!cancelled) {
                     self->TryConnect(end);
                  }
               });
      } else {
         completion = std::move(_connected);
         if (socket) {
            _stream.assign(stream_protocol(), socket.Get(), error);
         } else {
            error = MakeServiceError(failure);
         }
         if (!error) {
            // The descriptor changes hands only after assign has worked. Released earlier, it
            // would leak on an error.
            socket.Release();
            Opened();
         }
      }
   }
   if (isFirstTry) {
      Service::LogDefault(
            GetPeerWarningLevel("busy", _shownName),
            "Waiting for the named pipeHandle %1 to become available for connection... ",
            _shownName);
   }
   if (completion) {
      // Runs without the lock, so that a completion may call back into this object, for instance
      // to close it.
      completion(TranslatePipeError(error));
   }
}

// Ends a waiting connect as aborted, unless a try has already taken the completion, and then
// closes the stream.
void NamedPipeObjectAsio::Close() {
   WaitCompletion completion;
   {
      const ExclusiveHolder lock(_lock);
      completion = std::move(_connected);
      if (_nextTry) {
         _nextTry->cancel();
      }
   }
   if (completion) {
      completion(MakeServiceError(Platform::kErrorOperationAborted));
   }
   StreamIoObjectImpl::Close();
}

// The identity is read before the lock is taken. If it cannot be read, the connection is still
// used and _client stays null, as at a client's end. After a failed assign neither _client nor the
// open state changes.
void NamedPipeObjectAsio::Assign(int32_t descriptor, const Endpoint&, error_code& error) {
   auto client = std::make_shared<Platform::Identity>();
   const bool isKnown = Platform::GetPeerIdentity(descriptor, *client);
   const ExclusiveHolder lock(_lock);
   _stream.assign(stream_protocol(), descriptor, error);
   if (!error) {
      if (isKnown) {
         _client = std::move(client);
      }
      Opened();
   }
}

void NamedPipeObjectAsio::FetchBindingInfo(const std::type_info*& kind, Ref<BindingInfo>& local,
                                           Ref<BindingInfo>& peer) {
   const SharedHolder lock(_lock);
   kind = &typeid(NamedPipeBindingInfo);
   // One object describes both ends, so the server finds its client through either of them.
   local = peer = Ref<BindingInfo>(new NamedPipeBindingInfoAsio(_name, _shownName, _client));
}

NamedPipeAcceptorObjectAsio::NamedPipeAcceptorObjectAsio(boost::asio::io_context& service,
                                                         const std::string& name,
                                                         std::optional<SecurityDescriptor> access,
                                                         bool forEveryone)
      : AcceptorObjectImpl(service, TranslatePipeError),
        _name(name),
        _access(std::move(access)),
        _forEveryone(forEveryone) {}

// Both locals are handed over only once the acceptor has the listener, so a throw before that
// leaves _file as it was.
void NamedPipeAcceptorObjectAsio::BindAndListen() {
   Platform::FileDescriptor listener;
   Platform::PipeFile file;
   if (!Platform::ListenOnPipe(_name, _forEveryone, kWaitingClients, listener, file)) {
      throw boost::system::system_error(MakeServiceError(Platform::GetLastError()), "listen");
   }
   const ExclusiveHolder lock(_lock);
   error_code error;
   _acceptor.assign(stream_protocol(), listener.Get(), error);
   if (error) {
      throw boost::system::system_error(TranslatePipeError(error), "assign");
   }
   listener.Release();
   _file = std::move(file);
}

void NamedPipeAcceptorObjectAsio::PrepareClose() {
   // While it listens, nobody else can have put something in its place.
   _file.reset();
}

// With a descriptor, a peer whose identity cannot be read is turned away.
bool NamedPipeAcceptorObjectAsio::IsWelcome(int32_t descriptor) {
   Platform::Identity peer;
   return !_access || (Platform::GetPeerIdentity(descriptor, peer) && _access->Allows(peer));
}

void NamedPipeAcceptorObjectAsio::GetBindingInfo(Ref<BindingInfo>& out) {
   out = new NamedPipeBindingInfoAsio(_name, _name, nullptr);
}

NamedPipeResolver::NamedPipeResolver(const std::string& name, const std::string& shownName,
                                     WorkQueue* completionQueue)
      : _service(ThreadPoolFair::GetOf(completionQueue)->GetIoContext()),
        _shownName(shownName),
        _queue(completionQueue),
        _socket(new NamedPipeObjectAsio(_service, name, shownName)) {}

// The last argument is about users beyond the system and the administrators: flags 1 give 1 & 14 =
// 0, hence false, though there is a descriptor; flags 9 give 8, hence true.
NamedPipeResolver::NamedPipeResolver(const std::string& name, int32_t accessFlags, WorkQueue* queue)
      : _service(ThreadPoolFair::GetOf(queue)->GetIoContext()),
        _shownName(name),
        _queue(queue),
        _acceptor(new NamedPipeAcceptorObjectAsio(_service, name, MakeAccess(accessFlags),
                                                  (accessFlags & kAllowOthers) != 0)) {}

void NamedPipeResolver::AsyncResolve(StreamIoObject::WaitCompletion completion) {
   BindToQueue<const error_code&>(_queue.Get(), std::move(completion))(error_code());
}

// Gives the socket out once. Later calls, and calls on a server's resolver, return null and false.
bool NamedPipeResolver::NextSocket(BindingInfo*, Ref<StreamSocketObject>& out) {
   out = std::exchange(_socket, nullptr);
   return out != nullptr;
}

bool NamedPipeResolver::NextAcceptor(Ref<SocketAcceptorObject>& out, SocketFactory& factory,
                                     int32_t& rank) {
   out = std::exchange(_acceptor, nullptr);
   // The name is copied and the reference is to the io_context itself, so the factory may outlive
   // this resolver, but not the io_context.
   factory = [&service = _service, name = _shownName](Ref<StreamSocketObject>& socket) {
      socket = new NamedPipeObjectAsio(service, name, name);
   };
   rank = 1;
   return out != nullptr;
}

std::string NamedPipeResolver::ToString() const {
   return ASPrint("<resolver p:0x%1, '%2'>",
                  PrintFormatter(reinterpret_cast<uintptr_t>(this), "%lx"), _shownName);
}

}  // namespace Tarvex::System
