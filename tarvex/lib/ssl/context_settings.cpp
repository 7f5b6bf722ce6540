#include "tarvex/lib/ssl/context_settings.h"

#include <memory>

#include "tarvex/lib/dict/preference.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/memory/str_util.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/lib/string/ascii.h"

namespace {

const char* ReadList(const char* key, const char* defaultValue, const char* name) {
   Preference_Init();
   const char* list = Preference_GetString(defaultValue, key);  // never freed
   Log("lib/ssl: %s list %s\n", name, list);
   return list;
}

constexpr struct {
   const char* name;
   uint64_t disable;
   bool isOld;  // needs what the crypto library refuses above its lowest level of security
} kProtocols[] = {
      {"ssl3", SSL_OP_NO_SSLv3, true},
      {"tls1.0", SSL_OP_NO_TLSv1, true},
      {"tls1.1", SSL_OP_NO_TLSv1_1, true},
      {"tls1.2", SSL_OP_NO_TLSv1_2, false},
};

template <typename Function>
void ForEachProtocol(const std::string& list, Function function) {
   uint32_t index = 0;
   while (const Util_Owned<> token{StrUtil_NextToken(&index, list.c_str(), ", ")}) {
      for (const auto& protocol : kProtocols) {
         if (Ascii_EqualIgnoringCase(token.get(), protocol.name)) {
            function(protocol);
         }
      }
   }
}

}  // namespace

const char* SSLGetProtocolList() {
   static const char* const list = ReadList("tls.protocols", "tls1.2", "protocol");
   return list;
}

const char* SSLGetCipherList() {
   static const char* const list =
         ReadList("tls.ciphers", "ECDHE+AESGCM:RSA+AESGCM:ECDHE+AES:RSA+AES", "cipher");
   return list;
}

const char* SSLGetCurvesList() {
   static const char* const list =
         ReadList("tls.curves", "prime256v1:secp384r1:secp521r1", "curves");
   return list;
}

uint64_t SSLGetOptions(const SSLContextSettings& settings) {
   // There is no name for TLS 1.3, which cannot ask for a client's certificate by renegotiation.
   // That takes a handshake that resumes nothing.
   constexpr uint64_t kAlways =
         SSL_OP_NO_TLSv1_3 | SSL_OP_NO_COMPRESSION | SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION;
   // The others mean something else by now, among it that clients may renegotiate.
   constexpr uint64_t kSameSinceOpenSsl102 = 0x9EC7F854;
   if (settings.options) {
      return kAlways | (*settings.options & kSameSinceOpenSsl102);
   }
   uint64_t options = kAlways | SSL_OP_CIPHER_SERVER_PREFERENCE | SSL_OP_NO_TICKET |
                      SSL_OP_DONT_INSERT_EMPTY_FRAGMENTS;
   for (const auto& protocol : kProtocols) {
      options |= protocol.disable;
   }
   ForEachProtocol(settings.protocols, [&](const auto& protocol) { options &= ~protocol.disable; });
   return options;
}

void SSLApplySettings(SSL_CTX* context, const SSLContextSettings& settings) {
   const CryptoErrorScope errors;
   SSL_CTX_set_options(context, SSLGetOptions(settings));
   // Before the ciphers: it decides which of them there are.
   ForEachProtocol(settings.protocols, [&](const auto& protocol) {
      if (protocol.isOld) {
         SSL_CTX_set_security_level(context, 0);
         SSL_CTX_set_min_proto_version(context, 0);
      }
   });
   const auto check = [](int result, const char* name, const std::string& list) {
      if (result != 1) {
         Warning("lib/ssl: the %s list is not valid and has no effect: %s\n", name, list.c_str());
      }
   };
   check(SSL_CTX_set_cipher_list(context, settings.ciphers.c_str()), "cipher", settings.ciphers);
   check(SSL_CTX_set1_curves_list(context, settings.curves.c_str()), "curves", settings.curves);
   SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
}
