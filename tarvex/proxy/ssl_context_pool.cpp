#include "tarvex/proxy/ssl_context_pool.h"

namespace Tarvex::Http {

SSLContextPool::SSLContextPool(Crypto::KeyStore* keyStore) : _keyStore(keyStore) {
   for (size_t i = 0; i < kMaxIdle; ++i) {
      _contexts.push_back(MakeContext());
   }
}

Ref<Ssl::SSLContext> SSLContextPool::MakeContext() const {
   Ref<Ssl::SSLContext> context;
   Ssl::CreateSSLContext(_keyStore.Get(), false, context);
   return context;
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
   out = MakeContext();  // slow: others need not wait for it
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
