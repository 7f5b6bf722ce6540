#pragma once

#include <array>
#include <atomic>
#include <boost/asio/ssl/context.hpp>
#include <mutex>

#include "tarvex/core/config.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/lib/ssl/context_settings.h"
#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/lib/ssl/library_contexts.h"
#include "tarvex/ssl/ssl_context.h"

namespace Tarvex::Ssl {

// What a context is made with besides its key store.
struct ContextSettings {
   SSLContextSettings tls = {};
   // Authorities to trust besides the key store's; either may be empty.
   std::string caFile = {};
   std::string caPath = {};
   bool checkCrl = false;
};

// The settings below "tarvex/ssl"; the view may be null. `disabledProtocols` is the value of
// TARVEX_SSL_DISABLED_PROTOCOLS, which counts only where the settings have no list of protocols;
// null when it is not set.
SSLContextSettings ReadContextSettings(Service::Config::View* view, const char* disabledProtocols);

class SSLContextImpl : public System::LockableObjectImpl, public virtual SSLContext {
public:
   // SSLException when something in the key store or the settings can't be used.
   SSLContextImpl(Crypto::KeyStore* keyStore, bool requestClientCertificate,
                  const ContextSettings& settings);

   // The caller may change it, for every connection made from then on.
   const std::shared_ptr<boost::asio::ssl::context>& GetAsioContext();

   void CreateSSLStream(System::Stream* stream, Ref<SSLStream>& out) override;
   void CreateSSLServerSocket(System::ServerSocket* socket,
                              Ref<System::ServerSocket>& out) override;
   void RebindServerSocket(System::ServerSocket* socket) override;
   int32_t GetFixedValue() override { return 3; }
   Crypto::KeyStore* GetKeyStore() override { return _keyStore.Get(); }
   void LoadVerifyLocations(const std::string& caFile, const std::string& caPath) override;
   void EnableCRLCheck() override;
   // Trusts and refuses from now on whom the other one does, also when that changes. Comes before
   // any connection.
   void ShareVerification(SSLContextImpl& other);

private:
   // Does what _context does, in another context of the crypto library.
   struct Twin {
      std::once_flag made;
      std::unique_ptr<SSL_CTX, CryptoReleaser<SSL_CTX_free>> context;
   };

   SSL_CTX* GetContextForConnection();
   void MakeTwin(Twin& twin, OSSL_LIB_CTX* library);
   void UseIdentity(SSL_CTX* context);
   void UseCertificateChain(SSL_CTX* context, const Crypto::Certificate& certificate);
   void AddTrustedCertificates();

   const std::shared_ptr<boost::asio::ssl::context> _context;
   // Then only they make a client trusted. Of all contexts that share their verification.
   std::shared_ptr<std::atomic<bool>> _hasAuthorities = std::make_shared<std::atomic<bool>>(false);
   std::atomic<bool> _mayChange{false};
   std::array<Twin, kSSLLibraryContexts> _twins;
   const SSLContextSettings _settings;
   const bool _requestClientCertificate;
   const Ref<Crypto::KeyStore> _keyStore;
};

}  // namespace Tarvex::Ssl
