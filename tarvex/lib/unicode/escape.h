#pragma once

#include <cstddef>

// A copy in which every byte whose flag is set becomes the escape text and two upper-case
// hexadecimal digits. The caller releases it with free(); the length excludes the terminator.
char* Escape_DoString(const char* escape, const bool (&flags)[256], const char* buffer,
                      size_t length, size_t* outLength = nullptr);

// The reverse, for an escape of one byte. An escape byte without two digits behind it stays.
char* Escape_Undo(char escape, const char* buffer, size_t length, size_t* outLength = nullptr);
