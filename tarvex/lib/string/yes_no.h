#pragma once

// Reads a yes/no setting: true, t, yes, y, on, 1 or an empty text; false, f, no, n, off or 0; in
// any case. Anything else is false and sets `failed`, which may be null.
bool Util_ParseBool(const char* text, bool* failed);

// The same as 1 or 0, and -1 for default, dontcare or auto.
int Util_ParseTriState(const char* text, bool* failed);
