/*
 * Wraps the C allocation functions so that a failed request ends in Panic, while a null that is no
 * failure, from a size of 0 or a null text, is passed on.
 */
#include "tarvex/lib/memory/alloc.h"

#include <cstring>

#include "tarvex/lib/report/panic.h"

namespace {

void* Checked(void* block, bool wanted) {
   if (block == nullptr && wanted) [[unlikely]] {
      Panic("Unrecoverable memory allocation failure\n");
   }
   return block;
}

}  // namespace

void* Util_CallocOrPanic(size_t count, size_t size) {
   // A count times size that overflows makes calloc return null, and so panics too.
   return Checked(calloc(count, size), count != 0 && size != 0);
}

void* Util_MallocOrPanic(size_t size) {
   return Checked(malloc(size), size != 0);
}

void* Util_ReallocOrPanic(void* block, size_t size) {
   return Checked(realloc(block, size), size != 0);
}

char* Util_StrdupOrPanic(const char* text) {
   return text == nullptr ? nullptr : static_cast<char*>(Checked(strdup(text), true));
}

char* Util_StrndupOrPanic(const char* text, size_t n) {
   return text == nullptr ? nullptr : static_cast<char*>(Checked(strndup(text, n), true));
}
