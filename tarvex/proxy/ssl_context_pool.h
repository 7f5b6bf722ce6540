#pragma once

#include <cstddef>
#include <deque>
#include <memory>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/ssl/ssl_context.h"

namespace Tarvex::Http {

// A context with the identity of the given one, that trusts whom that one does; it asks no client
// for a certificate in the handshake. Throws as Ssl::CreateSSLContext does.
Ref<Ssl::SSLContext> CopyContext(Ssl::SSLContext* context);

// Equal TLS contexts that are lent out, so that connections that are set up at the same time don't
// wait for each other inside one. Any thread may use it.
class SSLContextPool : public System::LockableObjectImpl {
public:
   static constexpr size_t kMaxIdle = 10;

   // Makes as many copies as it keeps. Throws as CopyContext does.
   explicit SSLContextPool(Ssl::SSLContext* original);

   // The one that has been idle for longest, or a new one.
   void Acquire(Ref<Ssl::SSLContext>& out);
   // Keeps the context unless it has enough; ignores null.
   void Release(Ssl::SSLContext* context);

private:
   const Ref<Ssl::SSLContext> _original;
   std::deque<Ref<Ssl::SSLContext>> _contexts TARVEX_GUARDED_BY(this);
};

// Lends a context until the last copy of its pointer has gone. Streams made from the context keep
// what they need of it, so a lease only spans their making.
class CtxLease {
public:
   // Of the single context if there is one, else of the pool.
   CtxLease(SSLContextPool* pool, Ssl::SSLContext* single);
   CtxLease(const CtxLease&) = delete;
   CtxLease& operator=(const CtxLease&) = delete;
   ~CtxLease();

   // Null when there was neither context nor pool.
   Ssl::SSLContext* GetContext() const { return _context.Get(); }

private:
   Ref<Ssl::SSLContext> _context;
   Ref<SSLContextPool> _pool;  // null when the context is the single one
};

}  // namespace Tarvex::Http
