#pragma once

#include <cstddef>

#include "tarvex/api.h"

// A byte buffer that grows, as a plain record for callers to embed. Running out of memory is
// reported, not fatal: the operation returns false and the contents stay as they were.
struct DynBuf {
   char* data;
   size_t size;       // bytes in use
   size_t allocated;  // bytes of storage
};

TARVEX_API void DynBuf_Init(DynBuf* buffer);

// Starts empty in storage from malloc, which then belongs to the buffer.
TARVEX_API void DynBuf_InitWithMemory(DynBuf* buffer, size_t allocated, void* data);
TARVEX_API void DynBuf_Destroy(DynBuf* buffer);

// Replaces the contents by a full block from malloc, which then belongs to the buffer.
TARVEX_API void DynBuf_Attach(DynBuf* buffer, size_t size, void* data);

// Hands the storage to the caller, who frees it with free(). The size can still be read; initialise
// the record before using it again.
TARVEX_API void* DynBuf_Detach(DynBuf* buffer);

// Makes the storage larger, and at least `minimum` bytes.
TARVEX_API bool DynBuf_Enlarge(DynBuf* buffer, size_t minimum);
TARVEX_API bool DynBuf_Append(DynBuf* buffer, const void* data, size_t size);

// Gives back the storage that is not in use.
TARVEX_API bool DynBuf_Trim(DynBuf* buffer);
