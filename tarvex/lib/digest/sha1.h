#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

struct evp_md_ctx_st;

inline constexpr size_t kSha1Size = 20;

void SHA1Free(evp_md_ctx_st* state);

// The state of one SHA-1 digest, for one thread at a time. SHA1Final wipes it.
struct SHA1Context {
   struct Freer {
      void operator()(evp_md_ctx_st* state) const { SHA1Free(state); }
   };
   std::unique_ptr<evp_md_ctx_st, Freer> state;
};

void SHA1Init(SHA1Context* context);
void SHA1Update(SHA1Context* context, const void* data, size_t size);
void SHA1Final(uint8_t digest[kSha1Size], SHA1Context* context);
