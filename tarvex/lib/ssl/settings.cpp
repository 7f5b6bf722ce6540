/*
 * Reads the TLS preferences and turns lists of protocol names into the option flags that switch
 * versions off. Each list getter calls Read once and keeps the pointer. Both list parsers go
 * through FindProtocols and one table, but one looks for versions to keep and the other for
 * versions to disable. Unknown names end in SSLWarnOfSetting, whose record of written lines is
 * shared by all threads under a mutex.
 */
#include "tarvex/lib/ssl/settings.h"

#include <algorithm>
#include <set>

#include "tarvex/lib/dict/preference.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/platform/mutex.h"

namespace {

struct Protocol {
   std::string_view name;
   std::string_view nameToDisable;
   uint64_t flag;
};

// The empty second name means that no list of disabled protocols can name SSL 3; FindProtocols
// never matches an empty piece.
constexpr Protocol kProtocols[] = {
      {"ssl3", "", SSL_OP_NO_SSLv3},
      {"tls1.0", "tlsv1", SSL_OP_NO_TLSv1},
      {"tls1.1", "tlsv1.1", SSL_OP_NO_TLSv1_1},
      {"tls1.2", "tlsv1.2", SSL_OP_NO_TLSv1_2},
};

constexpr uint64_t kOldProtocols = SSL_OP_NO_SSLv3 | SSL_OP_NO_TLSv1 | SSL_OP_NO_TLSv1_1;

// Stays valid until the process ends, whatever thread still reads it then.
const char* Read(const char* key, const char* defaultValue, const char* line) {
   Preference_Init();
   const char* const value = Preference_GetString(defaultValue, key);
   Log(line, value);
   return value;
}

// The flags of the protocols that a list names. Others are named in the log.
uint64_t FindProtocols(std::string_view list, const char* separators,
                       std::string_view Protocol::*nameOf, const char* setting) {
   uint64_t flags = 0;
   while (!list.empty()) {
      // With ", " as separators, "tls1.2, tls1.1" splits into "tls1.2", an empty piece and
      // "tls1.1". After the last name no separator is found, so both minimums keep the cut inside
      // the text.
      const size_t end = std::min(list.find_first_of(separators), list.size());
      const std::string_view name = list.substr(0, end);
      list.remove_prefix(std::min(end + 1, list.size()));
      const auto* const found = std::ranges::find_if(kProtocols, [&](const Protocol& protocol) {
         return !name.empty() && Ascii_EqualIgnoringCase(name, protocol.*nameOf);
      });
      if (found != std::end(kProtocols)) {
         flags |= found->flag;
      } else if (!name.empty()) {
         SSLWarnOfSetting("lib/ssl: Ignoring the unknown protocol '" + std::string(name) + "' in " +
                          setting);
      }
   }
   return flags;
}

}  // namespace

void SSLWarnOfSetting(const std::string& line) {
   static Tarvex::Platform::Mutex mutex;
   // Never deleted, so that it still exists for threads that warn while the process ends.
   static auto& written = *new std::set<std::string>;
   bool isFirst = false;
   {
      const Tarvex::Platform::MutexLock lock(mutex);
      isFirst = written.insert(line).second;
   }
   // Written after the lock is released, so a slow report holds up no other thread.
   if (isFirst) {
      Warning("%s\n", line.c_str());
   }
}

const char* SSLGetCipherList() {
   static const char* const list =
         Read("tls.ciphers", kSSLDefaultCiphers, "lib/ssl: cipher list %s\n");
   return list;
}

const char* SSLGetCurvesList() {
   static const char* const list =
         Read("tls.curves", kSSLDefaultCurves, "lib/ssl: curves list %s\n");
   return list;
}

const char* SSLGetProtocolList() {
   static const char* const list =
         Read("tls.protocols", kSSLDefaultProtocols, "lib/ssl: protocol list %s\n");
   return list;
}

uint64_t SSLProtocolFlagsFromList(std::string_view list) {
   // For "tls1.2" the result is the whole mask without SSL_OP_NO_TLSv1_2. TLS 1.3 has no row in
   // the table, so its flag always stays. An empty list switches every version off.
   return SSL_OP_NO_SSL_MASK &
          ~FindProtocols(list, ", ", &Protocol::name, "tarvex/ssl/protocols or tls.protocols");
}

uint64_t SSLFlagsOfDisabledProtocols(std::string_view list) {
   // A blank is no separator here: in "tlsv1, tlsv1.1" the second name starts with one and is
   // reported as unknown.
   return FindProtocols(list, ",", &Protocol::nameToDisable, "TARVEX_SSL_DISABLED_PROTOCOLS");
}

uint64_t SSLGetCommonOptions() {
   return SSL_OP_CIPHER_SERVER_PREFERENCE | SSL_OP_SINGLE_DH_USE | SSL_OP_SINGLE_ECDH_USE |
          SSL_OP_NO_COMPRESSION | SSL_OP_NO_TICKET | SSL_OP_DONT_INSERT_EMPTY_FRAGMENTS |
          SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION;
}

void SSLSetContextOptions(SSL_CTX* context, uint64_t options) {
   // Adds to the options that the context has and clears none.
   SSL_CTX_set_options(context, options);
   // The system's configuration may allow only protocols that these options switch off.
   SSL_CTX_set_min_proto_version(context, 0);
   // True when at least one of the three flags is missing. The default list sets all three, and
   // the level then stays as it is.
   if ((options & kOldProtocols) != kOldProtocols) {
      // The library's level may forbid them. Certificates are still held to that level.
      X509_VERIFY_PARAM_set_auth_level(SSL_CTX_get0_param(context),
                                       SSL_CTX_get_security_level(context));
      SSL_CTX_set_security_level(context, 0);
   }
}
