/*
 * Puts the TCP interface on the generic server socket. Bind turns address and port into a
 * resolver, the accepts wrap the caller's callbacks so that they name this socket, and options go
 * on to the acceptors that listen for it. CreateStream makes the stream for a connection, with the
 * native options and the server's keep-alive settings in place before it is handed out.
 */
#include "tarvex/stream/tcp_server_socket.h"

#include <boost/asio/error.hpp>

#include "tarvex/core/check_callback.h"
#include "tarvex/platform/error.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/stream/error_codes.h"
#include "tarvex/stream/tcp_binding_info.h"
#include "tarvex/stream/tcp_native_options.h"

namespace Tarvex::System {

void TCPServerSocketAsio::Accept(Ref<Stream>& out) {
   GenericServerSocket::Accept(out);
}

void TCPServerSocketAsio::AsyncAccept(const AcceptCallback& callback) {
   CheckCallback(callback);
   GenericServerSocket::AsyncAccept(
         [this, callback](GenericServerSocket*, Exception* error, Stream* stream) {
            callback(this, error, stream);
         });
}

// Both run from the one completion, `accepted` first, so a caller can start its next accept before
// it deals with the stream. A failure goes to both.
void TCPServerSocketAsio::AsyncAccept(const Functor<void, ServerSocket*, Exception*>& accepted,
                                      const Functor<void, Stream*, Exception*>& ready) {
   CheckCallback(accepted);
   CheckCallback(ready);
   GenericServerSocket::AsyncAccept(
         [this, accepted, ready](GenericServerSocket*, Exception* error, Stream* stream) {
            accepted(this, error);
            ready(stream, error);
         });
}

void TCPServerSocketAsio::Close() {
   GenericServerSocket::Close();
}

void TCPServerSocketAsio::Bind(const std::string& address, int32_t port) {
   const Ref<SocketAddressResolver> resolver(
         new TCPAddressResolver(address, port, true, ThreadPoolFair::GetCurrent()->GetIoQueue()));
   try {
      GenericServerSocket::Bind(resolver.Get());
   } catch (const SystemException& error) {
      // The code stays the same, so callers can still tell failures apart; the text gains the
      // target, as in "no-such-host.invalid:1234 : ".
      const int32_t code = error.ErrorId();
      throw SystemException(code, ASPrint("%1:%2 : %3", address, port, Platform::ErrorText(code)));
   }
}

// The acceptor of the highest rank answers, the first among equals. A rank of 0 never wins, and
// with no acceptors the cast gets null.
void TCPServerSocketAsio::GetBindingInfo(Ref<TCPBindingInfo>& out) {
   Ref<BindingInfo> best;
   int32_t bestRank = 0;
   for (const auto& acceptor : GetAcceptors()) {
      if (acceptor->GetFamilyRank() > bestRank) {
         acceptor->GetObject()->GetBindingInfo(best);
         bestRank = acceptor->GetFamilyRank();
      }
   }
   out = CastToTCPBindingInfo(best.Get());
}

void TCPServerSocketAsio::SetBufferSize(void (SocketAcceptorObject::*set)(int32_t), int32_t size) {
   const auto acceptors = GetAcceptors();
   if (acceptors.empty()) {
      throw InvalidStateException("TCP server socket not bound");
   }
   try {
      // A failure ends the loop: the acceptors before it keep the new size.
      for (const auto& acceptor : acceptors) {
         (acceptor->GetObject()->*set)(size);
      }
   } catch (const boost::system::system_error& error) {
      ThrowFromSystemError(error);
   }
}

void TCPServerSocketAsio::SetReceiveBufferSize(int32_t size) {
   SetBufferSize(&SocketAcceptorObject::SetReceiveBufferSize, size);
}

void TCPServerSocketAsio::SetSendBufferSize(int32_t size) {
   SetBufferSize(&SocketAcceptorObject::SetSendBufferSize, size);
}

// An acceptor that refuses does not stop the others. The result is the last one's, or 0 if there
// are none.
int32_t TCPServerSocketAsio::SetNativeOption(int32_t level, int32_t name, const char* value,
                                             int32_t length) {
   int32_t result = 0;
   for (const auto& acceptor : GetAcceptors()) {
      result = acceptor->GetObject()->SetNativeOption(level, name, value, length);
   }
   return result;
}

void TCPServerSocketAsio::CreateStream(StreamIoObject* object, WorkQueue* queue, Ref<Stream>& out) {
   const Ref<TCPNativeOptionsImpl<GenericStream>> stream(
         new TCPNativeOptionsImpl<GenericStream>(object, queue));
   // The peer's end is no failure: a reader gets 0 bytes for it.
   const boost::system::error_code end = boost::asio::error::eof;
   stream->SetIgnoredErrorCodes(&end, 1);
   ApplyKeepAliveSettings(stream.Get(), Service::GetServerKeepAliveSettings(), "server");
   out = stream;
}

}  // namespace Tarvex::System
