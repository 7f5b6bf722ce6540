#pragma once

#include <cstddef>
#include <cstdint>

// Fills the buffer with numbers that nobody can guess: for ids, keys and secrets. False, with the
// reason logged, when the system has none; then the buffer must not be used. Safe to call from any
// thread. Both names are the same function.
[[nodiscard]] bool Random_Crypto(size_t size, void* buffer);
[[nodiscard]] bool RandomBytesWin32(size_t size, void* buffer);

// The next value of the minimal standard generator of Park and Miller, which is the next seed too.
// For decisions that may be guessed.
uint32_t Random_SimpleNext(uint32_t seed);

// A shift-register generator, for delays and temporary names. The state is for one thread at a
// time; the caller frees it with free().
void* Random_QuickSeed(uint32_t seed);
uint32_t Random_Quick(void* state);
