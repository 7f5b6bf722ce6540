/*
 * Builds TLS contexts from a key store and settings, and makes streams and server sockets on them.
 * CreateSSLContext combines the application's settings with the process-wide verify locations, and
 * the constructor of SSLContextImpl applies them. Authorities and revocation lists lie in the
 * context's X509_STORE, which its twins share, while each twin gets settings and identity of its
 * own. New connections ask GetContextForConnection whether to use the context itself or a twin.
 * Failed OpenSSL calls that go through Check come out as SSLException.
 */
#include "tarvex/ssl/ssl_context.h"

#include <cstdlib>

#include "tarvex/core/app_settings.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/crypto/named_file.h"
#include "tarvex/crypto/parsed_form.h"
#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/platform/path.h"
#include "tarvex/ssl/revocation_lists.h"
#include "tarvex/ssl/ssl_context_impl.h"
#include "tarvex/ssl/ssl_exceptions.h"
#include "tarvex/ssl/ssl_server_socket.h"
#include "tarvex/ssl/ssl_stream_asio.h"

namespace Tarvex::Ssl {

namespace {

// Throws the first error in the thread's queue when a call has failed.
void Check(bool succeeded) {
   if (!succeeded) {
      // Takes the oldest entry, so an error left over from an earlier call would be reported in
      // place of the real cause.
      const auto code = static_cast<int32_t>(ERR_get_error());
      throw SSLException(code, Crypto::GetErrorText(code).c_str());
   }
}

// Certificates and keys that can't be read are failures of the context that needs them.
template <typename T>
auto Parse(const T& object) {
   try {
      return Crypto::GetParsed(object);
   } catch (const Crypto::CryptoException& error) {
      throw SSLException(error.what());
   }
}

// Serves contexts made after it was written.
struct ProcessSettings {
   // CreateSSLContext copies all fields under this lock, so it gets a caFile and a caPath that
   // were set together.
   Platform::Mutex mutex;
   std::string caFile TARVEX_GUARDED_BY(mutex);
   std::string caPath TARVEX_GUARDED_BY(mutex);
   bool checkCrl TARVEX_GUARDED_BY(mutex) = false;
};

// A host may have put a store of its own in the place of the context's.
RevocationLists& GetLists(X509_STORE* store) {
   if (!RevocationLists::Of(store)) {
      const auto lists = std::make_shared<RevocationLists>();
      // Such a store may hold lists that never came through AddFile or AddFolders.
      lists->IncludeOthers();
      RevocationLists::Attach(store, lists);
   }
   return *RevocationLists::Of(store);
}

ProcessSettings& GetProcessSettings() {
   // Never destroyed, so it can still be used while the process exits.
   static auto& settings = *new ProcessSettings;
   return settings;
}

}  // namespace

// The "protocols" setting wins: disabledProtocols is looked at only when that is absent, and may
// be null. Other absent settings keep the defaults of SSLContextSettings.
SSLContextSettings ReadContextSettings(Service::Config::View* view, const char* disabledProtocols) {
   SSLContextSettings settings;
   if (const auto protocols = Service::FindSetting<std::string>(view, "protocols")) {
      settings.protocols = *protocols;
   } else if (disabledProtocols) {
      settings.disabledProtocols = SSLFlagsOfDisabledProtocols(disabledProtocols);
   }
   settings.ciphers = Service::ReadSetting(view, "cipherList", settings.ciphers);
   settings.curves = Service::ReadSetting(view, "curvesList", settings.curves);
   if (const auto options = Service::FindSetting<int64_t>(view, "sslOptions")) {
      settings.options = static_cast<uint32_t>(*options);
   }
   return settings;
}

SSLContextImpl::SSLContextImpl(Crypto::KeyStore* keyStore, bool requestClientCertificate,
                               const ContextSettings& settings)
      : _context(std::make_shared<boost::asio::ssl::context>(boost::asio::ssl::context::tls)),
        _settings(settings.tls),
        _requestClientCertificate(requestClientCertificate),
        _keyStore(keyStore) {
   SSLApplySettings(_context->native_handle(), settings.tls);
   // Must come before LoadVerifyLocations. GetLists would otherwise find none and attach lists
   // that reckon with others in the store.
   RevocationLists::Attach(SSL_CTX_get_cert_store(_context->native_handle()),
                           std::make_shared<RevocationLists>());
   LoadVerifyLocations(settings.caFile, settings.caPath);
   if (settings.checkCrl) {
      EnableCRLCheck();
   }
   UseIdentity(_context->native_handle());
   AddTrustedCertificates();
}

// Serves the context and its twins alike. The certificate goes in before the key, because
// SSL_CTX_check_private_key compares the two: a key without a certificate, or with one that does
// not match, throws.
void SSLContextImpl::UseIdentity(SSL_CTX* context) {
   const CryptoErrorScope errors;
   if (const Crypto::Certificate* certificate = _keyStore->GetCertificate()) {
      UseCertificateChain(context, *certificate);
   }
   if (const Crypto::PrivateKey* key = _keyStore->GetPrivateKey()) {
      Check(SSL_CTX_use_PrivateKey(context, Parse(*key).get()) == 1);
      Check(SSL_CTX_check_private_key(context) == 1);
   }
}

void SSLContextImpl::UseCertificateChain(SSL_CTX* context, const Crypto::Certificate& certificate) {
   Check(SSL_CTX_use_certificate(context, Parse(certificate).get()) == 1);
   const Crypto::Certificate* next = certificate.GetNext();
   for (; next; next = next->GetNext()) {
      // OpenSSL takes ownership only when the call succeeds. So the handle lets go after Check,
      // and still frees the certificate if Check throws.
      X509Handle parsed = Parse(*next);
      Check(SSL_CTX_add_extra_chain_cert(context, parsed.get()) == 1);
      parsed.release();  // the context's now
   }
}

void SSLContextImpl::AddTrustedCertificates() {
   const CryptoErrorScope errors;
   X509_STORE* const store = SSL_CTX_get_cert_store(_context->native_handle());
   for (const Ref<Crypto::Certificate>& head : _keyStore->GetTrustedCertificates()) {
      // Every certificate of a chain becomes an authority, not only its head. The store takes a
      // reference of its own, so the parsed handle may go at once.
      for (const Crypto::Certificate* next = head.Get(); next; next = next->GetNext()) {
         Check(X509_STORE_add_cert(store, Parse(*next).get()) == 1);
         *_hasAuthorities = true;
      }
   }
}

// Either path may be empty and is then skipped, which leaves _hasAuthorities as it was.
void SSLContextImpl::LoadVerifyLocations(const std::string& caFile, const std::string& caPath) {
   const CryptoErrorScope errors;
   X509_STORE* const store = SSL_CTX_get_cert_store(_context->native_handle());
   const auto load = [this](const std::string& path, const auto& loadLocation) {
      if (path.empty()) {
         return;
      }
      *_hasAuthorities = true;
      const Crypto::NamedFile named(path);
      std::string native;
      if (!Platform::ToNativePath(path, native)) {
         throw SystemException();
      }
      loadLocation(native);
   };
   // The certificates go into the store now, and a file that can't be read fails the context. The
   // same AuthorityFile then goes to the revocation lists, which look for lists in it.
   load(caFile, [store](const std::string& path) {
      const auto file = std::make_shared<AuthorityFile>(path);
      const std::shared_ptr<const AuthorityFile::Contents> contents = file->Get();
      if (!contents->failure.empty()) {
         throw SSLException(contents->failure.c_str());
      }
      for (const X509Handle& certificate : contents->certificates) {
         Check(X509_STORE_add_cert(store, certificate.get()) == 1);
      }
      GetLists(store).AddFile(path, file);
   });
   // OpenSSL looks into the folder only when a verification needs an authority, so no certificate
   // is read here.
   load(caPath, [this, store](const std::string& path) {
      Check(SSL_CTX_load_verify_dir(_context->native_handle(), path.c_str()) == 1);
      GetLists(store).AddFolders(path);
   });
}

void SSLContextImpl::EnableCRLCheck() {
   // The first flag alone covers just the peer's own certificate; the second extends the check to
   // the whole chain and has no effect without the first. Each authority in the chain that issued
   // a certificate then needs a list, or the verification fails.
   X509_STORE_set_flags(SSL_CTX_get_cert_store(_context->native_handle()),
                        X509_V_FLAG_CRL_CHECK | X509_V_FLAG_CRL_CHECK_ALL);
}

// Both contexts then use one store and one flag, so an authority added through either counts for
// both. Call it before connections are made, since a twin takes its store once, when it is built.
void SSLContextImpl::ShareVerification(SSLContextImpl& other) {
   SSL_CTX_set1_cert_store(_context->native_handle(),
                           SSL_CTX_get_cert_store(other._context->native_handle()));
   _hasAuthorities = other._hasAuthorities;
}

// Settings and identity are applied anew from the same sources, but the store is the very same
// object, so the twin verifies peers against the same authorities and lists.
void SSLContextImpl::MakeTwin(Twin& twin, OSSL_LIB_CTX* library) {
   const CryptoErrorScope errors;
   twin.context.reset(SSL_CTX_new_ex(library, nullptr, TLS_method()));
   Check(twin.context != nullptr);
   SSLApplySettings(twin.context.get(), _settings);
   UseIdentity(twin.context.get());
   SSL_CTX_set1_cert_store(twin.context.get(), SSL_CTX_get_cert_store(_context->native_handle()));
}

const std::shared_ptr<boost::asio::ssl::context>& SSLContextImpl::GetAsioContext() {
   // The caller may now alter the context in ways that no twin would learn of, so later
   // connections stay with the context itself.
   _mayChange = true;
   if (auto* const lists = RevocationLists::Of(SSL_CTX_get_cert_store(_context->native_handle()))) {
      lists->IncludeOthers();
   }
   return _context;
}

SSL_CTX* SSLContextImpl::GetContextForConnection() {
   // Handshakes that run at once hold each other up, as lib/ssl/library_contexts.h explains. One
   // alone can use the context itself.
   if (!_mayChange && SSLStreamAsio::IsAnyInHandshake()) {
      static std::atomic<size_t> last;
      // Goes round the library contexts in turn. An index without one falls through to the context
      // itself.
      const size_t index = ++last % kSSLLibraryContexts;
      if (OSSL_LIB_CTX* const library = SSLGetLibraryContext(index)) {
         Twin& twin = _twins[index];
         // Threads that come to the same twin at once wait until it is built. If MakeTwin throws,
         // the exception reaches the caller and the next call tries again.
         std::call_once(twin.made, [&] { MakeTwin(twin, library); });
         return twin.context.get();
      }
   }
   return _context->native_handle();
}

void SSLContextImpl::CreateSSLStream(System::Stream* stream, Ref<SSLStream>& out) {
   if (!stream) {
      throw InvalidArgumentException();
   }
   auto* const transport = dynamic_cast<System::GenericStream*>(stream);
   if (!transport) {
      ThrowTypeMismatchException(typeid(System::GenericStream), typeid(*stream));
   }
   // The system's store is asked only when the context has no authorities of its own. This is
   // settled here for each stream, so authorities added later count only for later streams.
   out = MakeRef<SSLStreamAsio>(GetContextForConnection(), *transport, _requestClientCertificate,
                                *_hasAuthorities ? SystemStore::kIgnore : SystemStore::kAsk);
}

void SSLContextImpl::CreateSSLServerSocket(System::ServerSocket* socket,
                                           Ref<System::ServerSocket>& out) {
   if (!socket) {
      throw InvalidArgumentException();
   }
   out = MakeRef<SSLServerSocketImpl>(socket, this);
}

void SSLContextImpl::RebindServerSocket(System::ServerSocket* socket) {
   if (!socket) {
      throw InvalidArgumentException();
   }
   // Only sockets of the kind that CreateSSLServerSocket makes can change their context.
   auto* const own = dynamic_cast<SSLServerSocketImpl*>(socket);
   if (!own) {
      ThrowTypeMismatchException(typeid(SSLServerSocketImpl), typeid(*socket));
   }
   own->SetContext(this);
}

// Replaces both paths together; an empty one switches that location off.
void SetVerifyLocations(const std::string& caFile, const std::string& caPath) {
   ProcessSettings& settings = GetProcessSettings();
   const Platform::MutexLock lock(settings.mutex);
   settings.caFile = caFile;
   settings.caPath = caPath;
}

void SetCheckCRL(bool check) {
   ProcessSettings& settings = GetProcessSettings();
   const Platform::MutexLock lock(settings.mutex);
   settings.checkCrl = check;
}

void CreateSSLContext(Crypto::KeyStore* keyStore, bool requestClientCertificate,
                      Ref<SSLContext>& out) {
   if (!keyStore) {
      throw InvalidArgumentException();
   }
   ContextSettings settings;
   settings.tls = ReadContextSettings(Service::GetAppSettings("tarvex/ssl").Get(),
                                      std::getenv("TARVEX_SSL_DISABLED_PROTOCOLS"));
   {
      // The lock covers only the copying. It is released before the context is built, which may
      // read files.
      ProcessSettings& common = GetProcessSettings();
      const Platform::MutexLock lock(common.mutex);
      settings.caFile = common.caFile;
      settings.caPath = common.caPath;
      settings.checkCrl = common.checkCrl;
   }
   out = MakeRef<SSLContextImpl>(keyStore, requestClientCertificate, settings);
}

}  // namespace Tarvex::Ssl

namespace Tarvex::Asio {

std::shared_ptr<boost::asio::ssl::context> GetAsioSslContext(Ssl::SSLContext* context) {
   // A null context gives null, as does one of another type. For others the call has a lasting
   // effect, since GetAsioContext ends the use of twins.
   auto* own = dynamic_cast<Ssl::SSLContextImpl*>(context);
   return own ? own->GetAsioContext() : nullptr;
}

}  // namespace Tarvex::Asio
