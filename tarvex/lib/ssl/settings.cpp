#include "tarvex/lib/ssl/settings.h"

#include <algorithm>
#include <string_view>

#include "tarvex/lib/dict/preference.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/string/ascii.h"

namespace {

struct Protocol {
   std::string_view name;
   uint64_t flag;
};

constexpr Protocol kProtocols[] = {
      {"ssl3", SSL_OP_NO_SSLv3},
      {"tls1.0", SSL_OP_NO_TLSv1},
      {"tls1.1", SSL_OP_NO_TLSv1_1},
      {"tls1.2", SSL_OP_NO_TLSv1_2},
};

constexpr uint64_t kOldProtocols = SSL_OP_NO_SSLv3 | SSL_OP_NO_TLSv1 | SSL_OP_NO_TLSv1_1;

// Stays valid until the process ends, whatever thread still reads it then.
const char* Read(const char* key, const char* defaultValue, const char* line) {
   const char* const value = Preference_GetString(defaultValue, key);
   Log(line, value);
   return value;
}

}  // namespace

const char* SSLGetCipherList() {
   static const char* const list = Read("tls.ciphers", "ECDHE+AESGCM:RSA+AESGCM:ECDHE+AES:RSA+AES",
                                        "lib/ssl: cipher list %s\n");
   return list;
}

const char* SSLGetCurvesList() {
   static const char* const list =
         Read("tls.curves", "prime256v1:secp384r1:secp521r1", "lib/ssl: curves list %s\n");
   return list;
}

const char* SSLGetProtocolList() {
   static const char* const list = Read("tls.protocols", "tls1.2", "lib/ssl: protocol list %s\n");
   return list;
}

uint64_t SSLProtocolFlagsFromList(std::string_view list) {
   uint64_t flags = SSL_OP_NO_SSL_MASK;
   while (!list.empty()) {
      const size_t end = std::min(list.find_first_of(", "), list.size());
      for (const Protocol& protocol : kProtocols) {
         if (Ascii_EqualIgnoringCase(list.substr(0, end), protocol.name)) {
            flags &= ~protocol.flag;
         }
      }
      list.remove_prefix(std::min(end + 1, list.size()));
   }
   return flags;
}

uint64_t SSLGetCommonOptions() {
   return SSL_OP_CIPHER_SERVER_PREFERENCE | SSL_OP_SINGLE_DH_USE | SSL_OP_SINGLE_ECDH_USE |
          SSL_OP_NO_COMPRESSION | SSL_OP_NO_TICKET | SSL_OP_DONT_INSERT_EMPTY_FRAGMENTS |
          SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION;
}

void SSLSetContextOptions(SSL_CTX* context, uint64_t options) {
   SSL_CTX_set_options(context, options);
   if ((options & kOldProtocols) != kOldProtocols) {
      // Both the library's level and the system's configuration may forbid them.
      SSL_CTX_set_security_level(context, 0);
      SSL_CTX_set_min_proto_version(context, 0);
   }
}
