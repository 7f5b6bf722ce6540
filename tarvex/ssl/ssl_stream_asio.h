#pragma once

#include "tarvex/lib/ssl/verify_internal.h"
#include "tarvex/ssl/ssl_stream.h"
#include "tarvex/ssl/ssl_stream_object.h"
#include "tarvex/stream/generic_stream.h"

namespace Tarvex::Ssl {

class SSLStreamAsio : public System::GenericStream, public virtual SSLStream {
public:
   // Takes over what `stream` reads from and writes to, and its queues. `clientStore` says whether
   // the system's authorities make clients trusted, too.
   SSLStreamAsio(SSL_CTX* context, System::GenericStream& stream, bool requestClientCertificate,
                 SystemStore clientStore);

   static bool IsAnyInHandshake() { return _handshakes.load(std::memory_order_relaxed) > 0; }

   void ClientHandshake(const std::string& peerName, const std::string& thumbprint) override;
   void ServerHandshake() override;
   void AsyncClientHandshake(const std::string& peerName, const std::string& thumbprint,
                             const HandshakeCallback& callback) override;
   void AsyncServerHandshake(const HandshakeCallback& callback) override;
   void AsyncRenegotiate(const std::string& clientCaFile, const HandshakeCallback& ready,
                         const HandshakeCallback& done) override;

private:
   void CloseNoLock() override TARVEX_REQUIRES(this);

   void StartHandshake(bool asServer, const HandshakeCallback& callback);
   void HandshakeCompleted(const error_code& error, const Timeout& readTimeout,
                           const HandshakeCallback& callback);
   void AwaitAnswer(const HandshakeCallback& done);

   static inline std::atomic<int> _handshakes{0};  // in progress, in the whole process

   const Ref<SslStreamObject> _object;
   const bool _requestClientCertificate;
   const SystemStore _clientStore;
};

}  // namespace Tarvex::Ssl
