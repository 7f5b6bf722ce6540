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

// Reads a yes/no setting: true, t, yes, y, on, 1 or an empty text; false, f, no, n, off or 0; in
// any case. Anything else is false and sets `failed`, which may be null.
bool Util_ParseBool(const char* text, bool* failed);

// The same as 1 or 0, and -1 for default, dontcare or auto.
int Util_ParseTriState(const char* text, bool* failed);

// Sleeps at least this long, in steps of whole milliseconds.
void Util_SleepMicroseconds(int32_t count);

// The calling thread's name for log lines, valid while the thread lives.
const char* Util_GetThreadName();
