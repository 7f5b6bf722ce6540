/*
 * Accepts connections from the inner socket, puts a TLS stream of the current context over each,
 * and hands it out once the server handshake has succeeded. The blocking Accept does this in one
 * go; both AsyncAccept methods meet in StartHandshake, which reports a failure through the
 * callback. The mutex guards nothing but the pointer to the context.
 */
#include "tarvex/ssl/ssl_server_socket.h"

#include "tarvex/core/check_callback.h"
#include "tarvex/core/logger.h"
#include "tarvex/ssl/ssl_exceptions.h"

namespace Tarvex::Ssl {

using Service::LogDefault;
using Service::Logger;
using System::ServerSocket;
using System::Stream;

void SSLServerSocketImpl::SetContext(SSLContext* context) {
   // Declared before the lock, so it is destroyed after the unlocking: if it then holds the last
   // reference to the old context, that one is torn down outside the mutex.
   Ref<SSLContext> replaced(context);
   const Platform::MutexLock lock(_mutex);
   _context.Swap(replaced);
}

Ref<SSLStream> SSLServerSocketImpl::CreateStream(Stream* stream) {
   Ref<SSLContext> context;
   {
      const Platform::MutexLock lock(_mutex);
      // The copy keeps the context alive while it makes the stream without the lock, even if
      // SetContext replaces it meanwhile.
      context = _context;
   }
   Ref<SSLStream> created;
   context->CreateSSLStream(stream, created);
   return created;
}

void SSLServerSocketImpl::StartHandshake(Stream* stream,
                                         const Functor<void, Stream*, Exception*>& ready) {
   Ref<SSLStream> secured;
   try {
      secured = CreateStream(stream);
   } catch (Exception& exception) {
      LogDefault(Logger::kError, "TLS cannot be set up over %1: %2", stream, &exception);
      // This runs inside the callback of an accept, so the failure goes to `ready` instead of
      // being thrown. The exception lives only until the call returns.
      ready(nullptr, &exception);
      return;
   }
   // The captured reference keeps the stream alive during the handshake. `ready` gets a plain
   // pointer, so whoever wants to keep the stream must take a reference.
   secured->AsyncServerHandshake([secured, ready](Exception* error) {
      if (error) {
         // The client's doing. Whoever is told gets no stream, so nobody else can name it.
         LogDefault(Logger::kVerbose, "SSL Handshake %1 for stream %2: %3",
                    dynamic_cast<SSLHandshakeTimeoutException*>(error) ? "timed out" : "failed",
                    secured, error->what());
      }
      ready(error ? nullptr : secured.Get(), error);
   });
}

void SSLServerSocketImpl::Accept(Ref<Stream>& out) {
   Ref<Stream> accepted;
   _socket->Accept(accepted);
   const Ref<SSLStream> secured = CreateStream(accepted.Get());
   secured->ServerHandshake();
   // Assigned last: when a step before throws, `out` is unchanged.
   out = secured;
}

void SSLServerSocketImpl::AsyncAccept(const System::AcceptCallback& callback) {
   CheckCallback(callback);
   const Ref<SSLServerSocketImpl> self(this);
   _socket->AsyncAccept([self, callback](ServerSocket*, Exception* error, Stream* stream) {
      if (error || !stream) {
         callback(self.Get(), error, nullptr);
         return;
      }
      self->StartHandshake(stream, [self, callback](Stream* secured, Exception* failure) {
         callback(self.Get(), failure, secured);
      });
   });
}

void SSLServerSocketImpl::AsyncAccept(const Functor<void, ServerSocket*, Exception*>& accepted,
                                      const Functor<void, Stream*, Exception*>& ready) {
   CheckCallback(accepted);
   CheckCallback(ready);
   const Ref<SSLServerSocketImpl> self(this);
   // `accepted` is called before the handshake begins, so the caller can start the next accept
   // while a slow client is still busy with its own.
   _socket->AsyncAccept(
         [self, accepted](ServerSocket*, Exception* error) { accepted(self.Get(), error); },
         [self, ready](Stream* stream, Exception* error) {
            if (error || !stream) {
               ready(nullptr, error);
            } else {
               self->StartHandshake(stream, ready);
            }
         });
}

}  // namespace Tarvex::Ssl
