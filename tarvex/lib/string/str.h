#pragma once

#include <cstdarg>
#include <cstddef>

// Bounded functions on NUL-terminated texts. A size counts the NUL, a length does not.
//
// Two ways to meet a destination that is too small, one for each function: copying, appending and
// Str_Sprintf hold it for impossible and end the process through Panic, with nothing written;
// Str_Snprintf and Str_Vsnprintf cut the text between two UTF-8 characters and return -1.
// Formats are those of lib/string/format.h: an int64_t is "%I64d".

char* Str_Strcpy(char* destination, const char* source, size_t size);
char* Str_Strcat(char* destination, const char* source, size_t size);

// Appends at most `n` bytes of the source, or all of it when it fits.
void Str_Strncat(char* destination, size_t size, const char* source, size_t n);

// The length of the text, at most `maximum`; reads no byte beyond that.
size_t Str_Strlen(const char* text, size_t maximum);

// The first occurrence of the needle that lies wholly in the first `n` bytes of the text, or null.
const char* Str_Strnstr(const char* text, const char* needle, size_t n);

// Return the length of the text, or -1 when it was cut or could not be formatted. The buffer is
// terminated either way, unless its size is 0.
int Str_Vsnprintf(char* buffer, size_t size, const char* format, va_list arguments);
int Str_Snprintf(char* buffer, size_t size, const char* format, ...);

int Str_Sprintf(char* buffer, size_t size, const char* format, ...);

// Return a new text, which the caller frees with free(), and store its length when a place for it
// is given. On failure the first two return null and the Safe forms panic.
char* Str_Asprintf(size_t* length, const char* format, ...);
char* Str_Vasprintf(size_t* length, const char* format, va_list arguments);
char* Str_SafeAsprintf(size_t* length, const char* format, ...);
char* Str_SafeVasprintf(size_t* length, const char* format, va_list arguments);

// Where to end a UTF-8 text that must be cut at `end` so that no partial character stays behind:
// `end` itself, or the start of the character that it would split.
size_t Str_CharacterCut(const char* text, size_t end);
