#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>

// Allocation that ends the process through Panic when memory runs out, so that callers need not
// handle it. Everything returned belongs to the caller, who frees it with free(). A size of 0 may
// give null, and a null text gives null; neither is a failure.
void* Util_CallocOrPanic(size_t count, size_t size);
void* Util_MallocOrPanic(size_t size);
void* Util_ReallocOrPanic(void* block, size_t size);
char* Util_StrdupOrPanic(const char* text);

// Copies at most `n` bytes of the text; the copy is always terminated.
char* Util_StrndupOrPanic(const char* text, size_t n);

// Owns a block or text that free() releases.
struct Util_Freer {
   void operator()(void* block) const { free(block); }
};
template <class T = char>
using Util_Owned = std::unique_ptr<T, Util_Freer>;
