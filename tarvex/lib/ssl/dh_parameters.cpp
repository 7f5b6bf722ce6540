#include "tarvex/lib/ssl/dh_parameters.h"

#include <map>
#include <string>

#include "tarvex/lib/lock/guard.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/lib/ssl/server_certificate_internal.h"
#include "tarvex/lib/ssl/state.h"
#include "tarvex/platform/file.h"

using namespace Tarvex::Platform;

namespace {

// What each file held when it was first asked for; null for none. Under the state lock.
std::map<std::string, PKeyHandle>& Cache() {
   static auto& cache = *new std::map<std::string, PKeyHandle>;
   return cache;
}

PKeyHandle SSLReadDHParamFile(const std::string& path) {
   const FileDescriptor file = OpenFile(path, kOpenRead, OpenAction::kOpen);
   if (!file) {
      return nullptr;
   }
   const CryptoErrorScope errors;
   const BioHandle bio = SSLCreateMemBIOFromFile(file.Get());
   PKeyHandle parameters(bio ? PEM_read_bio_Parameters(bio.get(), nullptr) : nullptr);
   if (!parameters || !EVP_PKEY_is_a(parameters.get(), "DH")) {
      Warning("Error reading DH parameter file \"%s\".\n", path.c_str());
      return nullptr;
   }
   return parameters;
}

}  // namespace

void SSLUseDHParams(SSL* connection) {
   const EVP_PKEY* key = SSL_get_privatekey(connection);
   const SSLDefaultFiles files = SSLGetDefaultFiles();
   const std::string& path =
         key && EVP_PKEY_get_bits(key) > 2048 ? files.dhParameters4096 : files.dhParameters2048;
   const MXUserRecGuard lock(SSLStateLock());
   auto entry = Cache().find(path);
   if (entry == Cache().end()) {
      entry = Cache().emplace(path, SSLReadDHParamFile(path)).first;
   }
   EVP_PKEY* parameters = entry->second.get();
   // The connection takes over a reference, unless it finds them too weak.
   if (parameters && EVP_PKEY_up_ref(parameters) == 1) {
      if (SSL_set0_tmp_dh_pkey(connection, parameters) == 1) {
         SSL_set_dh_auto(connection, 0);
      } else {
         EVP_PKEY_free(parameters);
         ERR_clear_error();
      }
   }
}

void SSLForgetDHParams() {
   const MXUserRecGuard lock(SSLStateLock());
   Cache().clear();
}
