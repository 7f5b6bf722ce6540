#pragma once

#include <cstdint>

#include "tarvex/api.h"

// Where interfaces speak UTF-16 or another character set than UTF-8. New texts are released with
// free().

// The text as terminated UTF-16; null when it is not valid.
TARVEX_API char16_t* Win32U_Utf8ToWide(const char* text);
// The same from another code page: 65001 is UTF-8, 1252 Western European and so on.
TARVEX_API char16_t* Win32U_MultiByteToWideAlloc(const char* text, uint32_t codePage);

// The value of an environment variable as UTF-8, null when it is not set. The text stays valid for
// ever, whatever becomes of the variable, and is the same one while the value is.
TARVEX_API const char* Win32U_Getenv(const char* name);

// The program or shared library that holds an address: where it begins in memory, and its path.
// Null when there is none.
TARVEX_API const void* Win32U_GetModuleHandleOfAddress(const void* address);
TARVEX_API char* Win32U_GetModulePathOfAddress(const void* address);
