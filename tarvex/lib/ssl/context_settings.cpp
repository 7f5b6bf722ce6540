#include "tarvex/lib/ssl/context_settings.h"

#include "tarvex/lib/report/report.h"
#include "tarvex/lib/ssl/crypto_objects.h"

uint64_t SSLGetOptions(const SSLContextSettings& settings) {
   if (!settings.options) {
      return SSLProtocolFlagsFromList(settings.protocols) | SSLGetCommonOptions();
   }
   // There is no name for TLS 1.3, which cannot ask for a client's certificate by renegotiation.
   // That takes a handshake that resumes nothing.
   constexpr uint64_t kAlways =
         SSL_OP_NO_TLSv1_3 | SSL_OP_NO_COMPRESSION | SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION;
   // The others mean something else by now, among it that clients may renegotiate.
   constexpr uint64_t kSameSinceOpenSsl102 = 0x9EC7F854;
   return kAlways | (*settings.options & kSameSinceOpenSsl102);
}

void SSLApplySettings(SSL_CTX* context, const SSLContextSettings& settings) {
   const CryptoErrorScope errors;
   SSLSetContextOptions(context, SSLGetOptions(settings));
   const auto check = [](int result, const char* name, const std::string& list) {
      if (result != 1) {
         Warning("lib/ssl: the %s list is not valid and has no effect: %s\n", name, list.c_str());
      }
      return result == 1;
   };
   // Ciphers without a certificate would go around every verification. A list that is not valid has
   // emptied the context's own.
   if (!check(SSL_CTX_set_cipher_list(context, (settings.ciphers + ":!aNULL").c_str()), "cipher",
              settings.ciphers)) {
      SSL_CTX_set_cipher_list(context, "DEFAULT:!aNULL");
   }
   check(SSL_CTX_set1_curves_list(context, settings.curves.c_str()), "curves", settings.curves);
   SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
}
