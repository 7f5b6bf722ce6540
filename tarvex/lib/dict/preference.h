#pragma once

#include "tarvex/api.h"

// The flat layer's own settings, from dictionary files of the machine and of the user. The first
// that defines a name answers: the product's settings.ini, the user's preferences.ini and
// config.ini, the product's config.ini. The user's are left out when the last one sets
// disableUserPreferences.
//
// Any thread may ask. A missing name gets the default, which then stays its value for later callers
// too unless it is empty.

// Reads the files, once for the process; until then every question gets its default. Always true.
TARVEX_API bool Preference_Init();

// A new text that the caller frees, or null.
TARVEX_API char* Preference_GetString(const char* defaultValue, const char* name);
TARVEX_API bool Preference_GetBool(bool defaultValue, const char* name);
// The name comes from a format of lib/string/format.h.
TARVEX_API bool Preference_GetBoolFormatted(bool defaultValue, const char* nameFormat, ...);
