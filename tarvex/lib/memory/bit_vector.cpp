#include "tarvex/lib/memory/bit_vector.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "tarvex/lib/report/panic.h"

BitVector* BitVector_TryAlloc(uint32_t bitCount) {
   const auto wordCount = static_cast<uint32_t>((uint64_t{bitCount} + 31) / 32);
   const size_t size = sizeof(BitVector) + sizeof(uint32_t) * std::max(wordCount, 1u);
   auto* vector = static_cast<BitVector*>(calloc(1, size));
   if (vector != nullptr) {
      vector->bitCount = bitCount;
      vector->wordCount = wordCount;
   }
   return vector;
}

BitVector* BitVector_Alloc(uint32_t bitCount) {
   BitVector* vector = BitVector_TryAlloc(bitCount);
   VERIFY(vector != nullptr);
   return vector;
}

void BitVector_Free(BitVector* vector) {
   free(vector);
}

bool BitVector_NextBit(const BitVector* vector, uint32_t start, bool set, uint32_t* index) {
   *index = vector->bitCount;
   if (start >= vector->bitCount) {
      return false;
   }
   uint32_t wanted = ~0u << (start % 32);  // bits of the word that may still match
   for (uint32_t i = start / 32; i < vector->wordCount; ++i, wanted = ~0u) {
      const uint32_t matches = (set ? vector->words[i] : ~vector->words[i]) & wanted;
      if (matches != 0) {
         *index = std::min(vector->bitCount, i * 32 + std::countr_zero(matches));
         return *index < vector->bitCount;
      }
   }
   return false;
}
