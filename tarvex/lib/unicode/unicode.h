#pragma once

#include <cstddef>
#include <cstdint>

#include "tarvex/api.h"

// The flat layer keeps all text as terminated UTF-8. Strings handed to the string operations must
// be valid; an invalid one is an impossible state and panics. Positions and lengths count code
// points, and a length of -1 means up to the end.
//
// Functions that return a text or a buffer return a new one, which the caller releases with free().

// Encodings with a meaning of their own; 8 to 323 are the other rows of encoding_table.cpp.
enum UnicodeEncoding : int32_t {
   kEncodingUnknown = -2,
   kEncodingDefault = -1,  // that of the process's locale
   kEncodingUtf8 = 0,
   kEncodingUtf16le = 1,
   kEncodingUtf16be = 2,
   kEncodingUtf16 = 3,
   kEncodingUtf32le = 4,
   kEncodingUtf32be = 5,
   kEncodingUtf32 = 6,
   kEncodingAscii = 7,
   kEncodingLatin1 = 8,
   kEncodingCount = 324,
};

// ---- Conversion: unicode.cpp
// A buffer's length is in bytes; -1 means that a zero code unit ends it.

// Null for no buffer. A buffer that cannot be converted is logged and comes back escaped.
TARVEX_API char* Unicode_AllocWithLength(const void* buffer, int64_t length, int32_t encoding);
// As above, but null when the buffer is not valid. Without `strict` US-ASCII is repaired.
TARVEX_API char* UnicodeAllocInternal(const void* buffer, int64_t length, int32_t encoding,
                                      bool strict);

// The string in another encoding, terminated; null for no string, and when it cannot be
// represented.
TARVEX_API char* Unicode_GetAllocBytes(const char* text, int32_t encoding);
TARVEX_API char* UnicodeGetAllocBytesInternal(const char* text, int32_t encoding, int64_t length,
                                              size_t* outLength);

// Writes as many whole characters as fit, with a terminator. True when that was all of them.
TARVEX_API bool Unicode_CopyBytes(void* destination, const char* text, size_t size,
                                  size_t* outLength, int32_t encoding);

TARVEX_API bool Unicode_IsBufferValid(const void* buffer, int64_t length, int32_t encoding);
// Whether every byte is below 128.
TARVEX_API bool UnicodeCheckAscii(const char* bytes, size_t length);

// For logs: control bytes, the backslash and all bytes from 0x7F up become "\x" and two digits.
TARVEX_API char* Unicode_EscapeBuffer(const void* buffer, int64_t length, int32_t encoding);

// The bytes before the terminator.
TARVEX_API size_t Unicode_LengthInBytes(const void* buffer, int32_t encoding);

// ---- String operations: unicode_operations.cpp

TARVEX_API char* Unicode_Duplicate(const char* text);
TARVEX_API int32_t Unicode_LengthInCodePoints(const char* text);
TARVEX_API size_t Unicode_UTF16Strlen(const char16_t* text);
// A format of lib/string/format.h.
TARVEX_API char* Unicode_Format(const char* format, ...);
// Joins all strings up to the first null; null when the first is.
TARVEX_API char* Unicode_Join(const char* first, ...) __attribute__((sentinel));

// A start outside the string means its end; a length below 0 or too long means up to the end.
TARVEX_API char* Unicode_Substr(const char* text, int32_t start, int32_t length);
TARVEX_API char* Unicode_ReplaceRange(const char* destination, int32_t start, int32_t length,
                                      const char* source, int32_t sourceStart,
                                      int32_t sourceLength);

// The position in the whole string of the first or last occurrence, or -1.
TARVEX_API int32_t Unicode_FindSubstrInRange(const char* text, int32_t start, int32_t length,
                                             const char* search, int32_t searchStart,
                                             int32_t searchLength);
TARVEX_API int32_t Unicode_FindLastSubstrInRange(const char* text, int32_t start, int32_t length,
                                                 const char* search, int32_t searchStart,
                                                 int32_t searchLength);

// -1, 0 or 1, by code points. -1 also when a string is not valid.
TARVEX_API int32_t Unicode_CompareRange(const char* text1, int32_t start1, int32_t length1,
                                        const char* text2, int32_t start2, int32_t length2,
                                        bool ignoreCase);

// ---- Letters: case_fold.cpp

// Simple case folding, as of Unicode 5.0, for a unit of the Basic Multilingual Plane.
TARVEX_API char16_t UnicodeSimpleCaseFold(char16_t unit);

// ---- Names of encodings: encoding_names.cpp

// The row in encoding_table.cpp, or -1. "windows-1252" finds a code page by its number; otherwise
// case and punctuation count only where two names differ in nothing else.
TARVEX_API int32_t UnicodeIANALookup(const char* name);
// kEncodingUnknown when the name is not known or its encoding not supported.
TARVEX_API int32_t Unicode_EncodingNameToEnum(const char* name);
// Panics for a value that no encoding has.
TARVEX_API const char* Unicode_EncodingEnumToName(int32_t encoding);
TARVEX_API int32_t Unicode_GetCurrentEncoding();
// Replaces kEncodingDefault by the current encoding.
TARVEX_API int32_t Unicode_ResolveEncoding(int32_t encoding);
TARVEX_API bool Unicode_IsEncodingValid(int32_t encoding);
