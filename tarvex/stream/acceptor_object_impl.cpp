/*
 * Accepts connections straight from the listening descriptor and goes to the I/O service only when
 * none is waiting. AsyncAccept tries Accept at once; if that finds nobody, Wait asks for readiness
 * and then runs Accept again. Calls that use the acceptor share _lock, while Close takes it alone,
 * so the descriptor can't vanish during a system call. A completion gets a translated error and is
 * called after Accept has let go of the lock.
 */
#include "tarvex/stream/acceptor_object_impl.h"

#include <boost/asio/error.hpp>

#include "tarvex/core/logger.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/socket.h"
#include "tarvex/stream/error_codes.h"
#include "tarvex/stream/named_pipe_socket.h"
#include "tarvex/stream/tcp_socket.h"

namespace Tarvex::System {

using Service::Logger;

namespace {

// How long an accept that failed for want of descriptors or memory holds its result back, so that
// nobody spins until there are some.
constexpr std::chrono::milliseconds kExhaustedDelay{100};

bool IsExhausted(Platform::Errno failure) {
   return failure.value == EMFILE || failure.value == ENFILE || failure.value == ENOMEM ||
          failure.value == ENOBUFS;
}

}  // namespace

template <typename SocketObject>
void AcceptorObjectImpl<SocketObject>::Close() {
   error_code error;
   {
      const ExclusiveHolder lock(_lock);
      PrepareClose();
      _acceptor.close(error);
   }
   if (error) {
      error = _translate(error);
      Service::LogDefault(
            Logger::kWarning,
            "[SocketAcceptorObjectImpl::Close] Error while closing %1: error code %2:'%3'",
            static_cast<const Object*>(this), error.value(), error.message());
   }
}

// The completion may run before this returns, on the caller's thread, so the caller must not hold
// a lock that the completion takes.
template <typename SocketObject>
void AcceptorObjectImpl<SocketObject>::AsyncAccept(StreamSocketObject* peer,
                                                   WaitCompletion completion) {
   auto* const socket = dynamic_cast<SocketObject*>(peer);
   if (!socket) {
      throw InvalidArgumentException();
   }
   // Under load the next is there already: a way through the I/O service for each would be what
   // limits how many come in.
   Accept(socket, std::move(completion));
}

template <typename SocketObject>
void AcceptorObjectImpl<SocketObject>::Wait(Ref<SocketObject> peer, WaitCompletion completion) {
   // Holding the lock here is harmless to Accept, which takes it again: the handler is never run
   // from within async_wait.
   const SharedHolder lock(_lock);
   _acceptor.async_wait(boost::asio::socket_base::wait_read,
                        [self = Ref<AcceptorObjectImpl>(this), peer,
                         completion = std::move(completion)](const error_code& error) mutable {
                           if (error) {
                              // Close may come between the try in Accept and this wait, which then
                              // finds no descriptor. The caller is told of an abort, as the
                              // acceptor was closed on purpose.
                              completion(error == boost::asio::error::bad_descriptor
                                               ? MakeServiceError(Platform::kErrorOperationAborted)
                                               : self->_translate(error));
                           } else {
                              self->Accept(std::move(peer), std::move(completion));
                           }
                        });
}

template <typename SocketObject>
void AcceptorObjectImpl<SocketObject>::Accept(Ref<SocketObject> peer, WaitCompletion completion) {
   Endpoint remote;
   auto length = static_cast<uint32_t>(remote.capacity());
   Platform::Errno failure;
   Platform::FileDescriptor accepted;
   {
      const SharedHolder lock(_lock);
      if (!_acceptor.is_open()) {
         failure = {ECANCELED};
      } else {
         accepted = Platform::AcceptConnection(_acceptor.native_handle(), remote.data(), length,
                                               failure);
      }
   }
   // An unwelcome client doesn't complete the call: its descriptor is closed when accepted leaves
   // scope, and the same peer and completion wait for the next one.
   if (failure.value == EAGAIN || (accepted && !IsWelcome(accepted.Get()))) {
      Wait(std::move(peer), std::move(completion));
      return;
   }
   error_code error(failure.value, boost::system::system_category());
   if (accepted) {
      // The call got the full capacity as length and has put the address's real size there.
      remote.resize(length);
      peer->Assign(accepted.Get(), remote, error);
      if (!error) {
         // Only now does the peer own the descriptor. Had Assign failed, accepted would still
         // close it.
         accepted.Release();
      }
   }
   error = _translate(error);
   // Looks at the errno, as error has been translated by now. With EMFILE the client stays in the
   // queue, so a caller who tried again at once would fail again; the result comes 100 ms later
   // instead.
   if (IsExhausted(failure)) {
      CompleteLater(error, std::move(completion));
   } else {
      completion(error);
   }
}

template <typename SocketObject>
void AcceptorObjectImpl<SocketObject>::CompleteLater(const error_code& error,
                                                     WaitCompletion completion) {
   const SharedHolder lock(_lock);
   auto timer = std::make_unique<IoTimer>(_acceptor.get_executor(), kExhaustedDelay);
   // The handler takes the timer over and so keeps it alive until it fires; this reference still
   // reaches it after the move.
   IoTimer& running = *timer;
   running.async_wait([timer = std::move(timer), error, completion = std::move(completion)](
                            const error_code&) mutable { completion(error); });
}

template <typename SocketObject>
int32_t AcceptorObjectImpl<SocketObject>::SetNativeOption(int32_t level, int32_t name,
                                                          const char* value, int32_t length) {
   // The lock keeps the handle open until the option is set.
   const SharedHolder lock(_lock);
   return Platform::SetSocketOption(_acceptor.native_handle(), level, name, value, length) ? 0 : -1;
}

template <typename SocketObject>
std::string AcceptorObjectImpl<SocketObject>::ToString() const {
   Ref<BindingInfo> binding;
   const_cast<AcceptorObjectImpl*>(this)->GetBindingInfo(binding);
   const SharedHolder lock(_lock);
   auto& acceptor = const_cast<AcceptorObjectImpl*>(this)->_acceptor;
   return ASPrint("<acceptor p:0x%1, h:%2, %3>",
                  PrintFormatter(reinterpret_cast<uintptr_t>(this), "%lx"),
                  acceptor.native_handle(), binding->ToString());
}

// The member definitions are in this file, so an acceptor for another socket class needs its own
// line here to link.
template class AcceptorObjectImpl<TCPSocketObjectAsio>;
template class AcceptorObjectImpl<NamedPipeObjectAsio>;

}  // namespace Tarvex::System
