#pragma once

#include "tarvex/api.h"

// Paths as text, and where a product keeps its files. Paths are UTF-8 and keep the form in which
// they were given (platform/path.h). Every text returned is a new allocation that the caller frees;
// null stands for none.

// --- Taking paths apart and joining them ---

// True for "/a", "C:\a" and "\\server\share"; false for null.
TARVEX_API bool Util_IsAbsolutePath(const char* path);

// The same, and true also for a path that begins with a single backslash.
TARVEX_API bool File_IsFullPath(const char* path);

// The path made absolute and normalised; the current directory for null.
TARVEX_API char* File_FullPath(const char* path);

// Volume ("X:" or "\\server\share", empty for native paths), directory with its trailing separator,
// and base name. Any part may be null when it is not wanted.
TARVEX_API void File_SplitName(const char* path, char** volume, char** directory, char** base);

// Directory without trailing separators, and what follows the last separator. "/a" lies in "/".
TARVEX_API void File_GetPathName(const char* path, char** directory, char** base);

TARVEX_API char* File_StripSlashes(const char* path);
TARVEX_API char* File_PathJoin(const char* directory, const char* name);

// The file `name` (with `extension`, when given) beside `path`; without a name, `path` with another
// extension.
TARVEX_API char* Util_ComposeSiblingFileName(const char* path, const char* name,
                                             const char* extension);

// Replaces "$NAME" by the environment variable of that name. $PID and $USER are known when no
// variable has the name; other unknown names stay as they are.
TARVEX_API char* Util_ExpandString(const char* text);

// The absolute, normalised path with each name as the file system has it. The first function leaves
// paths on other machines as they are.
TARVEX_API char* Util_GetCanonicalPath(const char* path);
TARVEX_API char* W32Util_RobustGetLongPath(const char* path);

// --- Where things are kept ---
// A function that ends in "FilePath" joins the name, when one is given, to the directory.

// Shared by all products of the maker, machine-wide for root. Created when missing.
TARVEX_API char* Util_GetCommonAppDataDir();
TARVEX_API char* Util_GetCommonAppDataFilePath(const char* name);

// This product's directory in the one above. Created when missing.
TARVEX_API char* Util_GetProductAppDataDir();
TARVEX_API char* Util_GetProductAppDataFilePath(const char* name);

// The user's own settings, and data that stays on this machine (that directory is not created).
TARVEX_API char* W32Util_GetAppDataPath();
TARVEX_API char* Util_GetAppDataFilePath(const char* name);
TARVEX_API char* Util_GetLocalAppDataFilePath(const char* name);

// Where the product is installed, ending in a separator. Empty when the settings don't say.
TARVEX_API char* Util_GetInstallDir();
TARVEX_API char* Util_GetInstallFilePath(const char* name);
