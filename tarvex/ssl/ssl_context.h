#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "tarvex/core/lockable.h"
#include "tarvex/core/stream.h"
#include "tarvex/crypto/key_store.h"
#include "tarvex/lib/ssl/error_queue.h"  // ClearErrorQueue
#include "tarvex/ssl/ssl_stream.h"

namespace boost::asio::ssl {
class context;
}

namespace Tarvex::Ssl {

// The identity and the settings from which TLS connections are made. Never changes after its
// creation; any thread may use it.
//
// It trusts the authorities of its key store, of LoadVerifyLocations and of SetVerifyLocations.
// Servers are trusted by those of the system, too; clients only where the context has none.
class TARVEX_API SSLContext : public virtual System::LockableObject {
public:
   // Takes the connection over: `stream` is not to be used again.
   virtual void CreateSSLStream(System::Stream* stream, Ref<SSLStream>& out) = 0;
   // A server socket whose streams have passed their handshake. Let servers use its AsyncAccept
   // with two callbacks: with one, a silent client keeps others from being accepted until it has
   // run out of time.
   virtual void CreateSSLServerSocket(System::ServerSocket* socket,
                                      Ref<System::ServerSocket>& out) = 0;
   // Makes a TLS server socket use this context for what it accepts from now on.
   virtual void RebindServerSocket(System::ServerSocket* socket) = 0;
   virtual int32_t GetFixedValue() = 0;
   // No reference is added.
   virtual Crypto::KeyStore* GetKeyStore() = 0;
   // Trusts the authorities of a PEM file and of a folder of hashed names; either may be empty.
   // Authorities are read once: when one has been renewed, make a new context. For the maker of the
   // context, before others use it.
   virtual void LoadVerifyLocations(const std::string& caFile, const std::string& caPath) = 0;
   // Refuses who is revoked, and everybody whose authorities have no valid revocation list. The
   // lists lie beside their authorities, in the file or folder of LoadVerifyLocations. The
   // authorities of the system have none, so nobody is trusted for their sake. A new list in the
   // place of the old one counts from the next handshake on.
   virtual void EnableCRLCheck() = 0;
};

// What happens to a connection whose peer fails the verification.
enum class VerifyType : int32_t {
   kEnforce = 0,
   kWarn = -1,  // it goes on, with a warning
};

// Loads the crypto library from a folder, before anything else needs it; later it only warns when
// another one is in use. When empty, the library is found by the settings and the system, which
// happens without this call as well.
TARVEX_API void InitSSL(const std::string& libraryDirectory);

// These do what LoadVerifyLocations and EnableCRLCheck do, for every context made from now on.
TARVEX_API void SetVerifyLocations(const std::string& caFile, const std::string& caPath);
TARVEX_API void SetCheckCRL(bool check);

// For the whole process.
TARVEX_API void SetVerifySSLCertificates(VerifyType type);

// A context with the identity of `keyStore`, which must not be null, and the settings of
// "tarvex/ssl". As a server it asks each client for a certificate when told so. SSLException when
// key and certificate don't fit each other or can't be read; `out` is unchanged then.
TARVEX_API void CreateSSLContext(Crypto::KeyStore* keyStore, bool requestClientCertificate,
                                 Ref<SSLContext>& out);

}  // namespace Tarvex::Ssl

namespace Tarvex::Asio {

// The context's inside, for code that runs TLS through asio itself; empty when `context` is null or
// not made by CreateSSLContext. The caller must be built with the very Boost of the library: of all
// that hosts may call, this alone hands out an object of it.
TARVEX_API std::shared_ptr<boost::asio::ssl::context> GetAsioSslContext(Ssl::SSLContext* context);

}  // namespace Tarvex::Asio
