#include "tarvex/lib/memory/dyn_buf.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

constexpr size_t kFirstAllocation = 128;
constexpr size_t kLargestStep = 256 * 1024;

}  // namespace

void DynBuf_Init(DynBuf* buffer) {
   *buffer = {};
}

void DynBuf_InitWithMemory(DynBuf* buffer, size_t allocated, void* data) {
   *buffer = {static_cast<char*>(data), 0, allocated};
}

void DynBuf_Destroy(DynBuf* buffer) {
   free(buffer->data);
   *buffer = {};
}

void DynBuf_Attach(DynBuf* buffer, size_t size, void* data) {
   free(buffer->data);
   *buffer = {static_cast<char*>(data), size, size};
}

void* DynBuf_Detach(DynBuf* buffer) {
   void* data = buffer->data;
   buffer->data = nullptr;
   buffer->allocated = 0;
   return data;
}

bool DynBuf_Enlarge(DynBuf* buffer, size_t minimum) {
   size_t step =
         buffer->allocated == 0 ? kFirstAllocation : std::min(buffer->allocated, kLargestStep);
   size_t allocated;
   if (__builtin_add_overflow(buffer->allocated, step, &allocated)) {
      return false;
   }
   allocated = std::max(allocated, minimum);
   void* data = realloc(buffer->data, allocated);
   if (data == nullptr) {
      return false;
   }
   buffer->data = static_cast<char*>(data);
   buffer->allocated = allocated;
   return true;
}

bool DynBuf_Append(DynBuf* buffer, const void* data, size_t size) {
   size_t needed;
   if (size == 0) {
      return true;
   }
   if (__builtin_add_overflow(buffer->size, size, &needed) ||
       (needed > buffer->allocated && !DynBuf_Enlarge(buffer, needed))) {
      return false;
   }
   memcpy(buffer->data + buffer->size, data, size);
   buffer->size = needed;
   return true;
}

bool DynBuf_Trim(DynBuf* buffer) {
   if (buffer->size == 0) {
      DynBuf_Destroy(buffer);
      return true;
   }
   void* data = realloc(buffer->data, buffer->size);
   if (data == nullptr) {
      return false;
   }
   buffer->data = static_cast<char*>(data);
   buffer->allocated = buffer->size;
   return true;
}
