/*
 * Hands out library contexts that are made together on the first request and kept until the
 * process ends. Whether the first context is still as delivered is examined anew on each call.
 */
#include "tarvex/lib/ssl/library_contexts.h"

#include <array>
#include <cstring>

namespace {

bool IsFirstContextAsDelivered() {
   bool isAsDelivered = EVP_default_properties_is_fips_enabled(nullptr) != 1;
   OSSL_PROVIDER_do_all(
         nullptr,
         [](OSSL_PROVIDER* provider, void* result) {
            if (strcmp(OSSL_PROVIDER_get0_name(provider), "default") != 0) {
               *static_cast<bool*>(result) = false;
            }
            // A result of 1 lets the walk go on to the next provider.
            return 1;
         },
         &isAsDelivered);
   return isAsDelivered;
}

}  // namespace

OSSL_LIB_CTX* SSLGetLibraryContext(size_t index) {
   static const auto contexts = [] {
      std::array<OSSL_LIB_CTX*, kSSLLibraryContexts> made;
      for (OSSL_LIB_CTX*& context : made) {
         context = OSSL_LIB_CTX_new();
      }
      return made;
   }();
   return IsFirstContextAsDelivered() ? contexts[index] : nullptr;
}
