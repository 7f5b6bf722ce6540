#pragma once

#include <optional>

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
   // What is set while a handshake runs counts from its end on.
   void SetReadTimeout(int64_t timeout, int32_t logLevel, const char* text) override;

private:
   void CloseNoLock() override TARVEX_REQUIRES(this);

   // The callback runs in this queue.
   void StartHandshake(bool asServer, const HandshakeCallback& callback, System::WorkQueue* queue);
   void StartClientHandshake(const std::string& peerName, const std::string& thumbprint,
                             const HandshakeCallback& callback, System::WorkQueue* queue);
   void HandshakeCompleted(const error_code& error, const HandshakeCallback& callback);
   void AwaitAnswer(const HandshakeCallback& done);

   static inline std::atomic<int> _handshakes{0};  // in progress, in the whole process

   const Ref<SslStreamObject> _object;
   const bool _requestClientCertificate;
   const SystemStore _clientStore;
   // While a handshake has a time-out of its own in the place of the caller's.
   bool _delaysReadTimeout TARVEX_GUARDED_BY(this) = false;
   std::optional<Timeout> _nextReadTimeout TARVEX_GUARDED_BY(this);
};

}  // namespace Tarvex::Ssl
