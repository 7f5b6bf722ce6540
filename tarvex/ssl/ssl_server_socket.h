/*
 * Wraps another server socket, which does the accepting and closing, and adds a context that can
 * be exchanged while connections keep coming in.
 */
#pragma once

#include <string>

#include "tarvex/platform/mutex.h"
#include "tarvex/ssl/ssl_context.h"

namespace Tarvex::Ssl {

// Puts TLS over every connection that another server socket accepts.
class SSLServerSocketImpl : public ObjectImpl, public virtual System::ServerSocket {
public:
   // Neither may be null, as both are used without a check. References to both are held.
   SSLServerSocketImpl(System::ServerSocket* socket, SSLContext* context)
         : _socket(socket), _context(context) {}

   // For connections whose accept completes from now on.
   void SetContext(SSLContext* context);

   void Accept(Ref<System::Stream>& out) override;
   void AsyncAccept(const System::AcceptCallback& callback) override;
   void AsyncAccept(const Functor<void, System::ServerSocket*, Exception*>& accepted,
                    const Functor<void, System::Stream*, Exception*>& ready) override;
   // Closes the inner socket only; streams already accepted are not touched here.
   void Close() override { _socket->Close(); }
   std::string ToString() const override { return "TLS over " + _socket->ToString(); }

private:
   Ref<SSLStream> CreateStream(System::Stream* stream);
   void StartHandshake(System::Stream* stream,
                       const Functor<void, System::Stream*, Exception*>& ready);

   const Ref<System::ServerSocket> _socket;
   Platform::Mutex _mutex;
   // Locked only for copying or swapping the reference, not while a stream is made.
   Ref<SSLContext> _context TARVEX_GUARDED_BY(_mutex);
};

}  // namespace Tarvex::Ssl
