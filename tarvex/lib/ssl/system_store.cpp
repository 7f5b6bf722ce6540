#include <cstdlib>
#include <memory>

#include "tarvex/lib/report/report.h"
#include "tarvex/lib/ssl/authority_file.h"
#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/lib/ssl/verify_internal.h"
#include "tarvex/lib/ssl/verify_problem.h"

namespace {

using StoreHandle = std::unique_ptr<X509_STORE, CryptoReleaser<X509_STORE_free>>;
using ContextHandle = std::unique_ptr<X509_STORE_CTX, CryptoReleaser<X509_STORE_CTX_free>>;
using StackHandle = std::unique_ptr<STACK_OF(X509), void (*)(STACK_OF(X509)*)>;

// Notes every error and lets the check go on to the next.
int CollectProblem(int isOk, X509_STORE_CTX* context) {
   if (!isOk) {
      auto* problems = static_cast<uint64_t*>(X509_STORE_CTX_get_app_data(context));
      *problems |= SSLProblemFromSystemError(X509_STORE_CTX_get_error(context),
                                             X509_STORE_CTX_get_error_depth(context) == 0);
   }
   return 1;
}

// A new store each time: it reads the few files that the chain needs, and an authority that was
// removed is trusted no more.
StoreHandle OpenSystemStore() {
   StoreHandle store(X509_STORE_new());
   X509_LOOKUP* lookup =
         store ? X509_STORE_add_lookup(store.get(), X509_LOOKUP_hash_dir()) : nullptr;
   return lookup && X509_LOOKUP_add_dir(lookup, nullptr, X509_FILETYPE_DEFAULT) == 1
                ? std::move(store)
                : nullptr;
}

// Some systems have all authorities in one file, and no folder. Null where SSL_CERT_DIR alone says
// whom to trust.
std::shared_ptr<const AuthorityFile::Contents> ReadSystemFile() {
   const char* const own = secure_getenv("SSL_CERT_FILE");
   if (!own && secure_getenv("SSL_CERT_DIR")) {
      return nullptr;
   }
   static AuthorityFile& file = *new AuthorityFile(own ? own : X509_get_default_cert_file());
   return file.Get();
}

// All problems that a store has with the peer's chain, or in its place a file that was read.
uint64_t CheckChain(X509_STORE_CTX* connection, X509_STORE* store,
                    const AuthorityFile::Contents* file = nullptr) {
   const ContextHandle context(X509_STORE_CTX_new());
   if (!store || !context ||
       X509_STORE_CTX_init(context.get(), store, SSLGetPeerLeafCert(connection),
                           X509_STORE_CTX_get0_untrusted(connection)) != 1) {
      Warning("%s: The system's authorities cannot be asked.\n",
              "SSLVerifyCertAgainstExternalStore");
      return kSSLProblemCheckFailed;
   }
   const StackHandle authorities(file ? sk_X509_new_null() : nullptr,
                                 [](STACK_OF(X509) * stack) { sk_X509_free(stack); });
   if (file) {
      for (const X509Handle& authority : file->certificates) {
         sk_X509_push(authorities.get(), authority.get());
      }
      X509_STORE_CTX_set0_trusted_stack(context.get(), authorities.get());
   }
   // Strength of keys and usage count here as they do for the connection. Revocation lists are the
   // connection's alone.
   X509_VERIFY_PARAM* demands = X509_STORE_CTX_get0_param(context.get());
   X509_VERIFY_PARAM_set1(demands, X509_STORE_CTX_get0_param(connection));
   X509_VERIFY_PARAM_clear_flags(demands, X509_V_FLAG_CRL_CHECK | X509_V_FLAG_CRL_CHECK_ALL);

   uint64_t problems = 0;
   X509_STORE_CTX_set_app_data(context.get(), &problems);
   X509_STORE_CTX_set_verify_cb(context.get(), CollectProblem);
   if (X509_verify_cert(context.get()) != 1 && problems == 0) {
      problems = kSSLProblemCheckFailed;
   }
   return problems;
}

}  // namespace

uint64_t SSLVerifyCertAgainstExternalStore(X509_STORE_CTX* context, SSLVerifyParam* param) {
   const StoreHandle store = OpenSystemStore();
   uint64_t problems = CheckChain(context, store.get());
   const auto file = problems & kSSLUnknownAuthority ? ReadSystemFile() : nullptr;
   if (file) {
      const uint64_t others = CheckChain(context, store.get(), file.get());
      problems = others & kSSLUnknownAuthority ? problems : others;
   }
   uint64_t named = problems;
   if (problems & kSSLUnknownAuthority &&
       !(CheckChain(context, X509_STORE_CTX_get0_store(context)) & kSSLUnknownAuthority)) {
      named &= ~kSSLUnknownAuthority;
   }
   for (int bit = 0; bit < 64; ++bit) {
      if (named >> bit & 1) {
         SSLAddProblem(param, SSLProblemMessage(bit), uint64_t{1} << bit);
      }
   }
   return problems;
}
