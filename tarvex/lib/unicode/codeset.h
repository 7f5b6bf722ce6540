#pragma once

#include <cstddef>
#include <cstdint>

#include "tarvex/api.h"

struct DynBuf;

// Conversion between encodings, named as in encoding_table.cpp. All of it is strict: input that is
// not valid in its encoding, a character that the target lacks and an unsupported pair make a
// conversion fail. Only conversions from and to US-ASCII can replace or drop characters instead.
//
// Routines with an output pointer store a new allocation there, which the caller releases with
// free(); zero bytes behind it, enough to terminate a text, are not counted in its length. On
// failure they store null.

enum CodeSetFlags : uint32_t {
   kCodeSetStrict = 0,      // fail on a character that cannot be represented
   kCodeSetSubstitute = 1,  // replace it
   kCodeSetSkip = 2,        // drop it
};

TARVEX_API bool CodeSet_GenericToGeneric(const char* from, const char* buffer, size_t length,
                                         const char* to, uint32_t flags, char** out,
                                         size_t* outLength = nullptr);
// Appends to `out`, which stays as it was on failure.
TARVEX_API bool CodeSet_GenericToGenericDb(const char* from, const char* buffer, size_t length,
                                           const char* to, uint32_t flags, DynBuf* out);

// "Current" is the encoding of the process's locale.
TARVEX_API bool CodeSet_CurrentToUtf8(const char* buffer, size_t length, char** out,
                                      size_t* outLength = nullptr);
TARVEX_API bool CodeSet_Utf8ToCurrent(const char* buffer, size_t length, char** out,
                                      size_t* outLength = nullptr);
TARVEX_API bool CodeSet_Utf8ToUtf16le(const char* buffer, size_t length, char** out,
                                      size_t* outLength = nullptr);
TARVEX_API bool CodeSet_Utf16leToUtf8(const char* buffer, size_t length, char** out,
                                      size_t* outLength = nullptr);
TARVEX_API bool CodeSet_Utf16leToCurrent(const char* buffer, size_t length, char** out,
                                         size_t* outLength = nullptr);

// The name of the current encoding, "windows-65001" for UTF-8. Valid for ever.
TARVEX_API const char* CodeSet_GetCurrentCodeSet();

TARVEX_API bool CodeSet_Validate(const char* buffer, size_t length, const char* encoding);
TARVEX_API bool CodeSet_IsValidUTF8(const char* buffer, size_t length);
TARVEX_API bool CodeSet_IsStringValidUTF8(const char* text);

// The length in bytes of the character at `position`, 0 when it is invalid or runs past `end`.
// Encoded surrogates pass: they are a matter for whoever uses the code point.
TARVEX_API uint32_t CodeSet_GetUtf8(const char* position, const char* end, char32_t* codePoint);

// The number of characters in a terminated text, -1 when it is not valid.
TARVEX_API int32_t CodeSet_LengthInCodePoints(const char* text);

// Both work on terminated texts; a null text gives a null output and succeeds.
TARVEX_API bool CodeSet_UTF8ToUTF32(const char* text, char32_t** out);
TARVEX_API bool CodeSet_UTF32ToUTF8(const char32_t* codePoints, char** out);
