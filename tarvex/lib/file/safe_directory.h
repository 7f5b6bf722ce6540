#pragma once

#include "tarvex/api.h"
#include "tarvex/platform/identity.h"

// Who the caller is, and whether a directory is fit for private files. Identities are texts that
// the caller frees: "S-1-5-32-544" for the administrators, which is root here, "S-1-22-1-<id>" for
// other users and "S-1-22-2-<id>" for groups. Failures are logged.

TARVEX_API bool W32Util_GetCurrentUserSid(char** sid);
TARVEX_API bool W32Util_GetLocalAdminGroupSid(char** sid);
TARVEX_API bool W32Util_GetOstrelGroupSid(char** sid);

// Whether the identity (null: the calling thread's) is root or in the group "__ostrel__". Returns
// false with an error text, which the caller frees, when that cannot be told. There are no linked
// tokens here, so skipping them changes nothing.
TARVEX_API bool W32Util_IsAdminOrInOstrelGroup(const Tarvex::Platform::Identity* token,
                                               bool skipLinkedToken, char** error, bool* member);

// A safe directory is a real one, not a link, that belongs to the caller or root and that nobody
// else may write.
TARVEX_API bool W32Util_IsDirectorySafe(const char* path);

// Fails when the path exists.
TARVEX_API bool W32Util_MakeSafeDirectory(const char* path);
