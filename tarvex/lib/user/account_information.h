#pragma once

#include <cstdint>

#include "tarvex/api.h"

// A user name, a password and a number for each machine that the host manages, stored encrypted for
// the calling user alone. Names and texts are UTF-8. Failures are logged.

// 1 when stored, else 0. Replaces an earlier entry.
TARVEX_API int Auth_StoreAccountInformationForVM(const char* entry, uint32_t number,
                                                 const char* user, const char* password);

// 1 with new texts that the caller wipes and frees, 0 when there is no such entry, -1 when there
// may be one that can't be read, as without permission or after it was changed by others.
TARVEX_API int Auth_RetrieveAccountInformationForVM(const char* entry, uint32_t* number,
                                                    char** user, char** password);

// 1 when there was one and it is gone, else 0.
TARVEX_API int Auth_DeleteAccountInformationForVM(const char* entry);
