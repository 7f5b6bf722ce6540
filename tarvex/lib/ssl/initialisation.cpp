#include "tarvex/lib/ssl/initialisation.h"

#include <atomic>

#include "tarvex/lib/dict/preference.h"
#include "tarvex/lib/file/path.h"
#include "tarvex/lib/lock/guard.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/ssl/context_settings.h"
#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/ssl/dh_parameters.h"
#include "tarvex/lib/ssl/library_binding.h"
#include "tarvex/lib/ssl/state.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/standard_streams.h"

namespace {

constinit std::atomic<MXUserRecLock*> lockStorage{nullptr};
constinit std::atomic<bool> initialised{false};
constinit std::atomic<int32_t> ignoreRefusals{0};
constinit std::atomic<SSL_CTX*> defaultContext{nullptr};

// Under the lock. Never destroyed: threads may still accept connections when main returns.
SSLDefaultFiles& LockedFiles() {
   static SSLDefaultFiles& files = *new SSLDefaultFiles;
   return files;
}

SSLDefaultFiles FindDefaultFiles() {
   const std::string folder = TakeText(Util_GetCommonAppDataFilePath("SSL"));
   const auto in = [&](const char* name) { return Tarvex::Platform::JoinPath(folder, name); };
   return folder.empty()
                ? SSLDefaultFiles()
                : SSLDefaultFiles{in("rui.crt"), in("rui.key"), in("dh2048.pem"), in("dh4096.pem")};
}

}  // namespace

MXUserRecLock* SSLStateLock() {
   return MXUser_CreateSingletonRecLockInt(&lockStorage, "sslStateLock", 0xf0007085);
}

SSLDefaultFiles SSLGetDefaultFiles() {
   const MXUserRecGuard lock(SSLStateLock());
   return LockedFiles();
}

void SSL_Init(char* (*findFolder)(const char* directory, void* data), const char* directory,
              void* data) {
   if (initialised) {
      return;
   }
   Preference_Init();
   // Asked for outside the lock: this is the host's code.
   const std::string folder = findFolder ? TakeText(findFolder(directory, data))
                                         : std::string(directory ? directory : "");
   const MXUserRecGuard lock(SSLStateLock());
   if (initialised) {
      return;
   }
   SSLLoadSharedLibraries(folder.empty() ? nullptr : folder.c_str());
   // The crypto library writes to sockets in a way that ends the process when the peer has gone.
   Tarvex::Platform::SecureStandardStreams();
   OPENSSL_init_ssl(0, nullptr);
   Log("lib/ssl: OpenSSL using %s for RAND\n", SSL_IsFIPSModeOn() ? "FIPS_drbg" : "RAND_SSLeay");
   defaultContext = SSL_NewContext();
   LockedFiles() = FindDefaultFiles();
   ERR_clear_error();
   initialised = true;
}

void SSL_Exit() {
   const MXUserRecGuard lock(SSLStateLock());
   if (!initialised.exchange(false)) {
      return;
   }
   SSL_CTX_free(defaultContext.exchange(nullptr));
   LockedFiles() = {};
   SSLForgetDHParams();
}

SSL_CTX* SSL_NewContext() {
   SSL_CTX* context = SSL_CTX_new(TLS_method());
   if (!context) {
      SSLPrintErrors(Warning);
      Panic("Error Starting Up Default SSL context\n");
   }
   SSLApplySettings(context, {});
   SSL_CTX_set_mode(context, SSL_MODE_AUTO_RETRY | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
   SSL_CTX_set_dh_auto(context, 1);
   ERR_clear_error();
   return context;
}

void SSL_FreeContext(SSL_CTX* context) {
   SSL_CTX_free(context);
}

SSL_CTX* SSL_DefaultContext() {
   return defaultContext;
}

int32_t SSL_GetVerifySSLCertificates() {
   return ignoreRefusals;
}

void SSL_SetVerifySSLCertificates(int32_t value) {
   ignoreRefusals = value;
}

bool SSL_IsInitialized() {
   return initialised;
}
