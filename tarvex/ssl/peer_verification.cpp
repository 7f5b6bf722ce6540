/*
 * Verifies the peer of a TLS connection and keeps the findings with the connection itself.
 * AttachVerifyParam puts a VerifyBlock into a slot of the connection and installs VerifyCallback,
 * which works on that block during the handshake. Afterwards a Take function removes the block and
 * turns it into binding info or an exception. On a client, TakePeerBindingInfo also keeps the
 * server's certificate, with which VerifySamePeer compares the one shown in later handshakes.
 */
#include "tarvex/ssl/peer_verification.h"

#include "tarvex/core/logger.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/crypto/certificate_impl.h"
#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/ssl/ssl_binding_info_impl.h"
#include "tarvex/ssl/ssl_exceptions.h"

namespace Tarvex::Ssl {

namespace {

// One handshake's expectations and findings. Belongs to the connection until it is taken.
struct VerifyBlock : SSLVerifyParam {
   SystemStore systemStore;
   Ref<SSLBindingInfoImpl> bindingInfo;
};

// A place in every connection for an object that goes with it.
template <typename T>
class ConnectionSlot {
public:
   static std::unique_ptr<T> Take(SSL* connection) {
      std::unique_ptr<T> old(Get(connection));
      SSL_set_ex_data(connection, Index(), nullptr);
      return old;
   }
   static void Put(SSL* connection, std::unique_ptr<T> object) {
      // Setting another pointer would not free the old object, so it is taken out and deleted
      // first.
      Take(connection);
      if (SSL_set_ex_data(connection, Index(), object.get()) != 1) {
         throw SSLException(Crypto::TakeErrorText().c_str());
      }
      // Given up once the connection holds it; until then a throw deletes the object.
      object.release();
   }
   static T* Get(const SSL* connection) {
      return static_cast<T*>(SSL_get_ex_data(connection, Index()));
   }

private:
   static int Index() {
      // Each T has an index of its own, registered at first use. The crypto library calls Free
      // when the connection is freed; an empty slot gives null, which delete accepts.
      static const int index = SSL_get_ex_new_index(0, nullptr, nullptr, nullptr, &Free);
      return index;
   }
   static void Free(void*, void* object, CRYPTO_EX_DATA*, int, long, void*) {
      delete static_cast<T*>(object);
   }
};

using BlockSlot = ConnectionSlot<VerifyBlock>;

// The server's certificate of the first handshake.
struct KnownPeer {
   explicit KnownPeer(X509Handle peer) : certificate(std::move(peer)) {}

   X509Handle certificate;
};
using KnownPeerSlot = ConnectionSlot<KnownPeer>;

SSL* GetConnection(X509_STORE_CTX* context) {
   return static_cast<SSL*>(
         X509_STORE_CTX_get_ex_data(context, SSL_get_ex_data_X509_STORE_CTX_idx()));
}

void RecordPeerBindingInfo(X509_STORE_CTX* context, VerifyBlock& block) {
   // The callback can run several times in one handshake. The first run makes the object and the
   // later ones renew its outcome, so the last findings stand. It has to follow
   // SSL_VerifyCbHelper, because it copies what the block says by then.
   if (!block.bindingInfo) {
      X509* certificate = SSLGetPeerLeafCert(context);
      char subject[512];
      X509_NAME_oneline(X509_get_subject_name(certificate), subject, sizeof subject);
      block.bindingInfo = MakeRef<SSLBindingInfoImpl>(
            subject, Crypto::MakeCertificate(Crypto::Share(certificate)), block.peerThumbprint);
   }
   block.bindingInfo->SetOutcome(block.trusted, block.result == kSSLTrusted, block.problemText);
}

// The crypto library calls these; no exception may cross it.

int VerifyCallback(int, X509_STORE_CTX* context) noexcept {
   VerifyBlock* block = BlockSlot::Get(GetConnection(context));
   if (!block) {
      return 0;  // a later handshake, after one in which the peer had no certificate
   }
   const bool accepted = SSL_VerifyCbHelper(context, block, block->systemStore);
   try {
      RecordPeerBindingInfo(context, *block);
   } catch (const std::exception& error) {
      Service::LogDefault(Service::Logger::kError, "Invalid peer certificate: %1\n", error.what());
      // A peer whose certificate cannot be recorded is refused, even if the helper accepted it.
      return 0;
   }
   return accepted;
}

int VerifySamePeer(int, X509_STORE_CTX* context) noexcept {
   const KnownPeer* known = KnownPeerSlot::Get(GetConnection(context));
   // Chain and name were judged in the first handshake, so identity alone counts now, and the
   // library's own verdict is ignored. The slot is filled, since TakePeerBindingInfo puts the
   // certificate there before it installs this callback.
   return X509_cmp(known->certificate.get(), SSLGetPeerLeafCert(context)) == 0;
}

std::unique_ptr<VerifyBlock> TakeBlock(SSL* connection) {
   // A null callback leaves the earlier one in place, so VerifyCallback can still be called and
   // has to cope with a missing block.
   SSL_set_verify(connection, SSL_VERIFY_NONE, nullptr);
   return BlockSlot::Take(connection);
}

template <size_t size>
void CopyText(const std::string& text, char (&field)[size], const char* tooLong) {
   // One place is kept for the terminating zero. copy() does not write it, so the field must hold
   // zeros beforehand. A field of 512 takes 511 characters.
   if (text.size() >= size) {
      throw InvalidArgumentException(ASPrint(tooLong, size - 1, text));
   }
   text.copy(field, size - 1);
}

}  // namespace

void AttachVerifyParam(SSL* connection, const std::string& hostName, const std::string& thumbprint,
                       SSLVerifyMode mode, SystemStore systemStore) {
   auto block = std::make_unique<VerifyBlock>();
   CopyText(hostName, block->hostName, "Host name too long (max %1) for SSL connection: '%2'");
   CopyText(thumbprint, block->expectedThumbprint,
            "Thumbprint too long (max %1) for SSL connection: '%2'");
   block->mode = mode;
   block->systemStore = systemStore;
   // A text that is too long has thrown by now, with the connection still as it was.
   BlockSlot::Put(connection, std::move(block));
   // On a server this asks the client for a certificate but does not insist on one. Without one
   // the callback does not run, and the block keeps no binding info.
   SSL_set_verify(connection, SSL_VERIFY_PEER, VerifyCallback);
}

void TakeVerifyException(SSL* connection, std::shared_ptr<Exception>& out) {
   const std::unique_ptr<VerifyBlock> block = TakeBlock(connection);
   if (!block || block->result != kSSLRefused) {
      out.reset();
      return;
   }
   out = std::make_shared<SSLVerifyException>(
         block->peerThumbprint, block->expectedThumbprint, block->hostName,
         block->bindingInfo ? block->bindingInfo->GetPeerCertificate() : nullptr, block->selfSigned,
         block->problemMask, block->problemText);
}

void TakePeerBindingInfo(SSL* connection, Ref<System::SSLBindingInfo>& out) {
   const std::unique_ptr<VerifyBlock> block = TakeBlock(connection);
   out = block ? block->bindingInfo : nullptr;
   // A server keeps no certificate of its client. The handle owns the reference that
   // SSL_get1_peer_certificate adds.
   X509Handle certificate(SSL_is_server(connection) ? nullptr
                                                    : SSL_get1_peer_certificate(connection));
   if (certificate) {
      KnownPeerSlot::Put(connection, std::make_unique<KnownPeer>(std::move(certificate)));
      SSL_set_verify(connection, SSL_VERIFY_PEER, VerifySamePeer);
   }
}

}  // namespace Tarvex::Ssl
