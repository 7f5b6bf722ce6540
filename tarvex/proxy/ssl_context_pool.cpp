#include "tarvex/proxy/ssl_context_pool.h"

#include "tarvex/ssl/ssl_context_impl.h"

namespace Tarvex::Http {

Ref<Ssl::SSLContext> CopyContext(Ssl::SSLContext* context) {
   Ref<Ssl::SSLContext> copy;
   Ssl::CreateSSLContext(context->GetKeyStore(), false, copy);
   if (auto* const original = dynamic_cast<Ssl::SSLContextImpl*>(context)) {
      dynamic_cast<Ssl::SSLContextImpl&>(*copy).ShareVerification(*original);
   }
   return copy;
}

SSLContextPool::SSLContextPool(Ssl::SSLContext* original) : _original(original) {
   for (size_t i = 0; i < kMaxIdle; ++i) {
      _contexts.push_back(CopyContext(original));
   }
}

void SSLContextPool::Acquire(Ref<Ssl::SSLContext>& out) {
   {
      const System::Synchronized lock(this);
      if (!_contexts.empty()) {
         out = _contexts.front();
         _contexts.pop_front();
         return;
      }
   }
   out = CopyContext(_original.Get());  // slow: others need not wait for it
}

void SSLContextPool::Release(Ssl::SSLContext* context) {
   const System::Synchronized lock(this);
   if (context && _contexts.size() < kMaxIdle) {
      _contexts.emplace_back(context);
   }
}

CtxLease::CtxLease(SSLContextPool* pool, Ssl::SSLContext* single) : _context(single) {
   if (!single && pool) {
      pool->Acquire(_context);
      _pool = pool;
   }
}

CtxLease::~CtxLease() {
   if (_pool) {
      _pool->Release(_context.Get());
   }
}

}  // namespace Tarvex::Http
