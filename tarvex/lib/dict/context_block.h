#pragma once

#include <cstdint>

#include "tarvex/api.h"

// Writes a stack trace as one line, "[context]", base64 text, "[/context]", that tells the product,
// its build, a short text, and for each frame its module and the offset in it. The buffer must hold
// 1,024 bytes; returns 0 with nothing written when it is smaller, else 1.
//
// The record in the base64 text, in little-endian order and at most 640 bytes long: 0x01BBAACC (4),
// "S", 4, the product code (4), the build number (4), the number of frames (1, at most 64), the
// text and a zero byte; then for each frame a byte with the module's index and, as its top bit, the
// length of the offset (3 or 4 bytes), the offset, and where an index comes up first the module's
// file name and a zero byte. A frame outside all modules has one without a name, which begins at 0.
// A record that is full ends before all frames are told.
TARVEX_API int32_t Util_BacktraceContextBlock(int32_t count, void* const* frames, char* buffer,
                                              int32_t size, const char* text);
