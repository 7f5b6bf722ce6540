#include "tarvex/lib/digest/sha1.h"
#include "tarvex/lib/digest/sha256.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/ssl/crypto_library.h"

void SHA1Free(evp_md_ctx_st* state) {
   EVP_MD_CTX_free(state);
}

void SHA1Init(SHA1Context* context) {
   context->state.reset(EVP_MD_CTX_new());
   VERIFY(context->state != nullptr);
   VERIFY(EVP_DigestInit_ex(context->state.get(), EVP_sha1(), nullptr) == 1);
}

void SHA1Update(SHA1Context* context, const void* data, size_t size) {
   VERIFY(EVP_DigestUpdate(context->state.get(), data, size) == 1);
}

void SHA1Final(uint8_t digest[kSha1Size], SHA1Context* context) {
   VERIFY(EVP_DigestFinal_ex(context->state.get(), digest, nullptr) == 1);
   context->state.reset();
}

void SHA256Digest(const void* data, size_t size, uint8_t digest[kSha256Size]) {
   VERIFY(EVP_Digest(data, size, digest, nullptr, EVP_sha256(), nullptr) == 1);
}
