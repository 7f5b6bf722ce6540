#pragma once

#include <cstdint>

// A fixed number of bits, all clear at first. Bit i is bit i % 32 of word i / 32.
struct BitVector {
   uint32_t bitCount;
   uint32_t wordCount;
   uint32_t words[];

   bool Test(uint32_t index) const { return (words[index / 32] >> (index % 32) & 1) != 0; }
   void Set(uint32_t index) { words[index / 32] |= 1u << (index % 32); }
   void Clear(uint32_t index) { words[index / 32] &= ~(1u << (index % 32)); }
};

// TryAlloc returns null when memory runs out; Alloc panics.
BitVector* BitVector_TryAlloc(uint32_t bitCount);
BitVector* BitVector_Alloc(uint32_t bitCount);
void BitVector_Free(BitVector* vector);

// Finds the first bit from `start` on that is set (or clear). Without one, returns false and stores
// the number of bits.
bool BitVector_NextBit(const BitVector* vector, uint32_t start, bool set, uint32_t* index);
