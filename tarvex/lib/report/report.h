#pragma once

#include "tarvex/api.h"

// What every folder may say, down to the lowest: lib/log defines both. Formats are those of
// lib/string/format.h. A message begins with the name of the reporting function, a colon and a
// blank, and ends with a newline.
TARVEX_API void Log(const char* format, ...);
TARVEX_API void Warning(const char* format, ...);
