#include "tarvex/lib/digest/random.h"

#include <iterator>

#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/random.h"

bool RandomBytesWin32(size_t size, void* buffer) {
   if (size > UINT32_MAX) {
      Log("%s: Overflow: %I64d\n", "RandomBytesWin32", size);
      return false;
   }
   if (!Tarvex::Platform::FillRandom(buffer, size)) {
      Log("%s: CryptGenRandom failed: %d\n", "RandomBytesWin32", Tarvex::Platform::GetLastError());
      return false;
   }
   return true;
}

bool Random_Crypto(size_t size, void* buffer) {
   return RandomBytesWin32(size, buffer);
}

uint32_t Random_SimpleNext(uint32_t seed) {
   // Carta's way to take seed * 16807 modulo 2^31 - 1 without a division.
   const uint64_t product = uint64_t{seed} * 33614;
   const uint32_t next =
         (static_cast<uint32_t>(product) >> 1) + static_cast<uint32_t>(product >> 32);
   return static_cast<int32_t>(next) > 0 ? next : (next & 0x7FFFFFFF) + 1;
}

namespace {

struct QuickState {
   uint32_t words[25];
   int32_t i;
   int32_t j;
};

// Published with the TT800 generator.
constexpr uint32_t kFirstWords[] = {
      0x95F24DAB, 0x0B685215, 0xE76CCAE7, 0xAF3EC239, 0x715FAD23, 0x24A590AD, 0x69E4B5EF,
      0xBF456141, 0x96BC1B7B, 0xA7BDF825, 0xC1DE75B7, 0x8858A9C9, 0x2DA87693, 0xB657F9DD,
      0xFFDC8A9F, 0x8121DA71, 0x8B823ECB, 0x885D05F5, 0x4E20CD47, 0x5A9AD5D9, 0x512C0C03,
      0xEA857CCD, 0x4CC1D30F, 0x8891A8A1, 0xA6B7AADB,
};
constexpr int32_t kLast = std::size(kFirstWords) - 1;

int32_t After(int32_t index) {
   return index == kLast ? 0 : index + 1;
}

}  // namespace

void* Random_QuickSeed(uint32_t seed) {
   auto* state = static_cast<QuickState*>(Util_MallocOrPanic(sizeof(QuickState)));
   for (int32_t i = 0; i <= kLast; ++i) {
      state->words[i] = kFirstWords[i] ^ seed;
   }
   state->i = kLast;
   state->j = 6;
   return state;
}

uint32_t Random_Quick(void* opaque) {
   auto* state = static_cast<QuickState*>(opaque);
   state->i = After(state->i);
   state->j = After(state->j);
   const uint32_t word = state->words[state->i];
   uint32_t y = state->words[state->j] ^ word >> 1 ^ ((word & 1) != 0 ? 0x8EBFD028 : 0);
   state->words[After(state->i)] = y;
   y ^= (y & 0x56B64A) << 7;
   y ^= (y & 0xFFFFB716) << 15;
   return y ^ y >> 16;
}
