#pragma once

#include <cstddef>
#include <cstdint>

// The text of a system error (platform/error.h), without a line end or full stop. It lives as long
// as the process; both functions leave the thread's last error as it was.
const char* Err_CodeToString(int32_t code);
const char* Err_LastErrorString();

// Writes the text to the buffer, cut between two characters if it must be, and returns the buffer.
char* Err_Errno2String(int32_t code, char* buffer, size_t size);

// The error of a text that Err_CodeToString returned, found by its address; -1 for any other text.
int32_t Err_String2Errno(const char* text);
