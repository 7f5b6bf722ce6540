#pragma once

#include <cstddef>
#include <cstdint>

// Base64 with the standard alphabet and "=" in the last group (RFC 4648). Texts are NUL-terminated.
// Decoding skips white space and ends at the NUL or the first "="; any other byte outside the
// alphabet is an error. Length parameters may be null.

// The room that the text of `size` bytes takes, NUL included.
size_t Base64_EncodedLength(const void* data, size_t size);

// False, with length 0, when the text does not fit.
bool Base64_Encode(const void* data, size_t size, char* text, size_t textSize, size_t* length);

// An upper bound for the bytes in a text of this length; exact when it holds no white space.
size_t Base64_DecodedLength(const char* text, size_t length);

// False when the text is bad or holds more than fits.
bool Base64_Decode(const char* text, void* data, size_t size, size_t* length);

// The same with a new block, which the caller frees with free(); null on failure.
bool Base64_EncodeAlloc(const void* data, size_t size, char** text);
bool Base64_DecodeAlloc(const char* text, uint8_t** data, size_t* length);
