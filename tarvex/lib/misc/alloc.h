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

// The next run of characters that are not in `delimiters`, from `*index` on, as a new text; null at
// the end. Moves the index behind the run. Empty tokens never appear.
char* StrUtil_NextToken(uint32_t* index, const char* text, const char* delimiters);

// Reads an unsigned decimal number at the cursor and moves the cursor behind it. False, with both
// unchanged, when there is none or it does not fit 32 bits.
bool StrUtil_GetNextUintToken(uint32_t* value, const char** cursor);

bool StrUtil_StartsWith(const char* text, const char* prefix);
bool StrUtil_EndsWith(const char* text, const char* suffix);
