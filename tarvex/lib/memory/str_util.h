#pragma once

#include <cstdint>

// The next run of characters that are not in `delimiters`, from `*index` on, as a new text; null at
// the end. Moves the index behind the run. Empty tokens never appear.
char* StrUtil_NextToken(uint32_t* index, const char* text, const char* delimiters);

// Reads an unsigned decimal number at the cursor and moves the cursor behind it. False, with both
// unchanged, when there is none or it does not fit 32 bits.
bool StrUtil_GetNextUintToken(uint32_t* value, const char** cursor);

bool StrUtil_StartsWith(const char* text, const char* prefix);
bool StrUtil_EndsWith(const char* text, const char* suffix);
