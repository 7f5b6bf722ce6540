#pragma once

#include <string>

#include "tarvex/ssl/ssl_context.h"

// A TLS context with the identity of PATH.crt and PATH.key, as MakeCertificate writes them. Without
// a path it has none.
inline Tarvex::Ref<Tarvex::Ssl::SSLContext> MakeTlsContext(const std::string& path) {
   using namespace Tarvex;
   Ref<Crypto::PrivateKey> key;
   Ref<Crypto::Certificate> certificate;
   if (!path.empty()) {
      Crypto::CreatePrivateKey(path + ".key", "", key);
      Crypto::CreateCertificate(path + ".crt", "", certificate);
   }
   Ref<Crypto::KeyStore> store;
   Crypto::CreateKeyStore(key.Get(), certificate.Get(), {}, store);
   Ref<Ssl::SSLContext> context;
   Ssl::CreateSSLContext(store.Get(), false, context);
   return context;
}
