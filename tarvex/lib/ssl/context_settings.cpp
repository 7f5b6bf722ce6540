#include "tarvex/lib/ssl/context_settings.h"

#include "tarvex/lib/ssl/crypto_objects.h"

namespace {

// Uses the first list that can be used; `use` says whether it could.
template <typename Use>
void UseList(const char* setting, const std::string& list, const char* usersList,
             const char* defaultList, const Use& use) {
   for (const std::string& next : {list, std::string(usersList), std::string(defaultList)}) {
      if (use(next)) {
         return;
      }
      SSLWarnOfSetting("lib/ssl: Ignoring the value '" + next + "' of " + setting +
                       ": the default stands");
   }
}

}  // namespace

uint64_t SSLGetOptions(const SSLContextSettings& settings) {
   if (!settings.options) {
      uint64_t off = SSL_OP_NO_SSL_MASK;
      UseList("tarvex/ssl/protocols or tls.protocols", settings.protocols, SSLGetProtocolList(),
              kSSLDefaultProtocols, [&off](const std::string& list) {
                 off = SSLProtocolFlagsFromList(list);
                 return off != SSL_OP_NO_SSL_MASK;
              });
      return off | settings.disabledProtocols | SSLGetCommonOptions();
   }
   // There is no name for TLS 1.3, which cannot ask for a client's certificate by renegotiation.
   // That takes a handshake that resumes nothing; sessions are never resumed.
   constexpr uint64_t kAlways = SSL_OP_NO_TLSv1_3 | SSL_OP_NO_COMPRESSION | SSL_OP_NO_TICKET |
                                SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION;
   // The others mean something else by now, among it that clients may renegotiate.
   constexpr uint64_t kSameSinceOpenSsl102 = 0x9EC7F854;
   return kAlways | (*settings.options & kSameSinceOpenSsl102);
}

void SSLApplySettings(SSL_CTX* context, const SSLContextSettings& settings) {
   const CryptoErrorScope errors;
   SSLSetContextOptions(context, SSLGetOptions(settings));
   UseList("tarvex/ssl/cipherList or tls.ciphers", settings.ciphers, SSLGetCipherList(),
           kSSLDefaultCiphers, [context](const std::string& list) {
              // Ciphers without a certificate would go around every verification.
              return SSL_CTX_set_cipher_list(context, (list + ":!aNULL").c_str()) == 1;
           });
   UseList("tarvex/ssl/curvesList or tls.curves", settings.curves, SSLGetCurvesList(),
           kSSLDefaultCurves, [context](const std::string& list) {
              return SSL_CTX_set1_curves_list(context, list.c_str()) == 1;
           });
   SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
   // Anybody can send a hundred certificates, and each is checked against all others and the
   // revocation lists. No honest chain is nearly as long.
   constexpr int kMostAuthoritiesBetween = 10;
   SSL_CTX_set_verify_depth(context, kMostAuthoritiesBetween);
}
