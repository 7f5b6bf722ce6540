/*
 * Opens, connects, closes and listens on TCP sockets, and sends on them without waiting. A socket
 * that is to connect starts as a bare descriptor in _unconnected and passes to the Asio service
 * once its connect has succeeded or is under way; an accepted one goes there directly through
 * Assign. Open has to come before AsyncConnect, and on an acceptor before BindAndListen. The
 * changing state is guarded by _lock, which is exclusive for changes and shared for sending; the
 * completion of a connect runs outside it.
 */
#include "tarvex/stream/tcp_socket.h"

#include <boost/asio/ip/v6_only.hpp>
#include <cerrno>
#include <limits>

#include "tarvex/platform/socket.h"
#include "tarvex/stream/error_codes.h"
#include "tarvex/stream/io_log.h"
#include "tarvex/stream/tcp_binding_info.h"

namespace Tarvex::System {

using boost::asio::ip::tcp;
using boost::system::error_code;
using Service::Logger;
using Service::LogTo;

namespace {

template <typename Option, typename Socket>
void SetOption(Socket& socket, const Option& option) {
   error_code error;
   socket.set_option(option, error);
   ThrowSocketError(error, "set_option");
}

error_code ToErrorCode(Platform::Errno failure) {
   return {failure.value, boost::system::system_category()};
}

template <typename Socket>
void OpenSocket(Socket& socket, const tcp& protocol) {
   error_code error;
   socket.open(protocol, error);
   ThrowSocketError(error, "open");
   // Otherwise a program that this process starts would inherit the socket and keep it open.
   Platform::SetCloseOnExec(socket.native_handle());
}

}  // namespace

TCPSocketObjectAsio::TCPSocketObjectAsio(boost::asio::io_context& service, const Endpoint& local,
                                         const Endpoint& remote)
      : StreamIoObjectImpl(service, TranslateSocketError), _local(local), _remote(remote) {}

// The listening endpoint serves as the local one, and the remote one stays empty, until Assign
// brings the connection.
TCPSocketObjectAsio::TCPSocketObjectAsio(boost::asio::io_context& service,
                                         const Endpoint& listening)
      : TCPSocketObjectAsio(service, listening, {}) {}

// Works on the bare descriptor, so it can be used before the service has the socket as well as
// after. Asio's options want the protocol before they tell their level and name.
template <typename Option>
void TCPSocketObjectAsio::SetSocketOption(const Option& option) {
   const tcp protocol = _remote.protocol();
   if (!Platform::SetSocketOption(_handle, option.level(protocol), option.name(protocol),
                                  reinterpret_cast<const char*>(option.data(protocol)),
                                  static_cast<int32_t>(option.size(protocol)))) {
      throw boost::system::system_error(MakeServiceError(Platform::GetLastError()), "set_option");
   }
}

void TCPSocketObjectAsio::Open() {
   LogTo(ioLog, Logger::kVerbose, "set_option; %1, 'no_delay'", static_cast<const Object*>(this));
   const ExclusiveHolder lock(_lock);
   Platform::Errno failure;
   _unconnected = Platform::CreateTcpSocket(_remote.protocol().family(), failure);
   ThrowSocketError(ToErrorCode(failure), "open");
   _handle = _unconnected.Get();
   // The default endpoint is IPv4's unspecified address with port 0. Without a bind the system
   // chooses both when it connects.
   if (_local != Endpoint()) {
      failure = Platform::BindSocket(_handle, _local.data(), static_cast<uint32_t>(_local.size()));
      ThrowSocketError(ToErrorCode(failure), "bind");
   }
   // Small writes go out at once instead of waiting until earlier ones are acknowledged.
   SetSocketOption(tcp::no_delay(true));
}

void TCPSocketObjectAsio::SetReceiveBufferSize(int32_t size) {
   const ExclusiveHolder lock(_lock);
   SetSocketOption(boost::asio::socket_base::receive_buffer_size(size));
}

void TCPSocketObjectAsio::SetSendBufferSize(int32_t size) {
   const ExclusiveHolder lock(_lock);
   SetSocketOption(boost::asio::socket_base::send_buffer_size(size));
}

// A connect that takes time. Whoever takes the completion first, the connect or its time limit,
// decides how it ends.
struct TCPSocketObjectAsio::Attempt {
   Attempt(const IoExecutor& executor, WaitCompletion completion)
         : timer(executor, kConnectLimit), completion(std::move(completion)) {}

   std::atomic<bool> pending{true};
   IoTimer timer;
   WaitCompletion completion;
};

// If the connect is decided at once, the completion runs before this returns. Otherwise it moves
// into an Attempt, and either ConnectEnded runs it when the socket is ready, or the limit of 20
// seconds closes the socket first.
void TCPSocketObjectAsio::AsyncConnect(WaitCompletion completion) {
   error_code error;
   {
      const ExclusiveHolder lock(_lock);
      const Platform::Errno failure =
            Platform::ConnectSocket(_handle, _remote.data(), static_cast<uint32_t>(_remote.size()));
      // A connect under way is no failure: the service takes the socket in this case too, since it
      // has to do the waiting.
      const bool isPending = failure.value == EALREADY;
      if (!failure || isPending) {
         GiveToService(std::move(_unconnected), error);
      } else {
         error = ToErrorCode(failure);
      }
      if (isPending && !error) {
         const auto attempt =
               std::make_shared<Attempt>(_stream.get_executor(), std::move(completion));
         attempt->timer.async_wait(
               [self = Ref<TCPSocketObjectAsio>(this), attempt](const error_code& cancelled) {
                  // Closing ends the wait for the connect, so ConnectEnded still runs the
                  // completion. It finds `pending` false and reports the timeout.
                  if (!cancelled && attempt->pending.exchange(false)) {
                     self->Close();
                  }
               });
         AwaitConnect(attempt);
         return;
      }
   }
   completion(TranslateSocketError(error));
}

// A socket becomes writable when its connect has ended, well or badly. The reference in the
// handler keeps this object alive until then.
void TCPSocketObjectAsio::AwaitConnect(const std::shared_ptr<Attempt>& attempt) {
   _stream.async_wait(TcpNativeSocket::wait_write,
                      [self = Ref<TCPSocketObjectAsio>(this), attempt](const error_code& error) {
                         self->ConnectEnded(attempt, error);
                      });
}

void TCPSocketObjectAsio::ConnectEnded(const std::shared_ptr<Attempt>& attempt, error_code error) {
   {
      const ExclusiveHolder lock(_lock);
      // Close can get in after the wait has ended and before the lock is taken. The connect then
      // counts as cancelled.
      if (!error && !_stream.is_open()) {
         error = boost::asio::error::operation_aborted;
      }
      if (!error) {
         // Connecting again asks how the first call ended. EALREADY means that the wait was over
         // too early, so it starts again with the same attempt, and the timer runs on.
         const Platform::Errno failure = Platform::ConnectSocket(
               _handle, _remote.data(), static_cast<uint32_t>(_remote.size()));
         if (failure.value == EALREADY) {
            AwaitConnect(attempt);
            return;
         }
         error = ToErrorCode(failure);
      }
      if (!error) {
         // The service has waited until it could write, and would go on to report that with every
         // wait for input: a thread woken for nothing each time. So it gets the socket as a new
         // one.
         GiveToService(Platform::FileDescriptor(_stream.release(error)), error);
      }
   }
   // If the timer was first, the caller hears of a timeout even when the connection has just been
   // made, since the timer closes the socket.
   const bool inTime = attempt->pending.exchange(false);
   attempt->timer.cancel();
   attempt->completion(inTime ? TranslateSocketError(error)
                              : MakeServiceError(Platform::kErrorSocketTimedOut));
}

// The service owns the socket only if the assign succeeds. On an error `descriptor` keeps it, and
// _handle must not go on naming a socket that goes away with it.
void TCPSocketObjectAsio::GiveToService(Platform::FileDescriptor descriptor, error_code& error) {
   _stream.assign(_remote.protocol(), descriptor.Get(), error);
   if (error) {
      _handle = -1;
   } else {
      descriptor.Release();
      // Connecting may have settled the address and port, so the local end has to be asked for
      // again.
      _isLocalFinal = false;
      Opened();
   }
}

// On an error the object is unchanged and the descriptor still belongs to the caller.
void TCPSocketObjectAsio::Assign(int32_t descriptor, const Endpoint& remote, error_code& error) {
   const ExclusiveHolder lock(_lock);
   _stream.assign(remote.protocol(), descriptor, error);
   if (!error) {
      _remote = remote;
      _isLocalFinal = !_local.address().is_unspecified() && _local.port() != 0;
      Opened();
   }
}

// A failed query leaves the last known endpoint and is repeated at the next call. PrepareClose
// calls this so that the answer outlasts the descriptor.
const TCPSocketObjectAsio::Endpoint& TCPSocketObjectAsio::GetLocalEndpoint() {
   if (!_isLocalFinal) {
      error_code error;
      const Endpoint local = _stream.local_endpoint(error);
      if (!error) {
         _local = local;
         _isLocalFinal = true;
      }
   }
   return _local;
}

void TCPSocketObjectAsio::Close() {
   if (!IsOpen()) {
      return;
   }
   LogTo(ioLog, Logger::kVerbose, "shutdown; %1", static_cast<const Object*>(this));
   {
      const ExclusiveHolder lock(_lock);
      // No connect has handed the socket to the service yet, so dropping the descriptor is all
      // there is to closing it.
      if (_unconnected) {
         _handle = -1;
         _unconnected = {};
         return;
      }
   }
   StreamIoObjectImpl::Close();
   error_code error;
   {
      const SharedHolder lock(_lock);
      error = _shutdownError;
   }
   if (error) {
      LogTo(ioLog, Logger::kInfo, "shutdown unsuccessful; %1, e: %2(%3)",
            static_cast<const Object*>(this), error.value(), error.message());
   }
}

size_t TCPSocketObjectAsio::TryWriteAhead(boost::asio::const_buffer buffer, error_code& error) {
   // Shared is enough, as sending changes no field. Close needs the lock exclusively and so waits
   // for the call to return.
   const SharedHolder lock(_lock);
   const size_t written = _stream.send(buffer, Platform::kMoreFollows, error);
   TranslateTry(error);
   return written;
}

size_t TCPSocketObjectAsio::TrySendFile(int32_t file, size_t length, error_code& error) {
   const SharedHolder lock(_lock);
   Platform::Errno failure;
   const size_t sent = Platform::SendFile(_stream.native_handle(), file, length, failure);
   error = ToErrorCode(failure);
   TranslateTry(error);
   return sent;
}

void TCPSocketObjectAsio::FetchBindingInfo(const std::type_info*& kind, Ref<BindingInfo>& local,
                                           Ref<BindingInfo>& peer) {
   // Exclusive, because GetLocalEndpoint may store what the system answers.
   const ExclusiveHolder lock(_lock);
   kind = &typeid(TCPBindingInfo);
   local = new TCPBindingInfoAsio(GetLocalEndpoint());
   peer = new TCPBindingInfoAsio(_remote);
}

TCPAcceptorObjectAsio::TCPAcceptorObjectAsio(boost::asio::io_context& service,
                                             const Endpoint& endpoint)
      : AcceptorObjectImpl(service, TranslateSocketError), _endpoint(endpoint) {}

void TCPAcceptorObjectAsio::Open() {
   LogTo(ioLog, Logger::kVerbose, "set_option; %1, 'no_delay'", static_cast<const Object*>(this));
   const ExclusiveHolder lock(_lock);
   OpenSocket(_acceptor, _endpoint.protocol());
   // A restarted server can bind although old connections of its port still linger in TIME_WAIT.
   SetOption(_acceptor, boost::asio::socket_base::reuse_address(true));
   SetOption(_acceptor, tcp::no_delay(true));  // the accepted sockets inherit it
   if (_endpoint.protocol() == tcp::v6()) {
      // IPv4 has an acceptor of its own for the same port.
      SetOption(_acceptor, boost::asio::ip::v6_only(true));
   }
}

void TCPAcceptorObjectAsio::BindAndListen() {
   const ExclusiveHolder lock(_lock);
   error_code error;
   _acceptor.bind(_endpoint, error);
   ThrowSocketError(error, "bind");
   // The system cuts this down to its own limit.
   _acceptor.listen(std::numeric_limits<int>::max(), error);
   ThrowSocketError(error, "listen");
   // A client can give up between the notice of its arrival and the accept, which would then
   // block.
   _acceptor.native_non_blocking(true, error);
   ThrowSocketError(error, "listen");
}

void TCPAcceptorObjectAsio::SetReceiveBufferSize(int32_t size) {
   const ExclusiveHolder lock(_lock);
   SetOption(_acceptor, boost::asio::socket_base::receive_buffer_size(size));
}

void TCPAcceptorObjectAsio::SetSendBufferSize(int32_t size) {
   const ExclusiveHolder lock(_lock);
   SetOption(_acceptor, boost::asio::socket_base::send_buffer_size(size));
}

// Needs no lock, as _endpoint is const.
void TCPAcceptorObjectAsio::GetBindingInfo(Ref<BindingInfo>& out) {
   out = new TCPBindingInfoAsio(_endpoint);
}

}  // namespace Tarvex::System
