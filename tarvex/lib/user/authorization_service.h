#pragma once

#include <cstddef>
#include <cstdint>

#include "tarvex/api.h"

// Opens protected files, such as private keys, for processes that may not open them themselves: the
// authorization service, a program that runs as root, does it for them.

// Returns an open descriptor that the caller closes, or -1 with the reason as the last error, which
// is logged too when the service was asked. The arguments are those of the service model: the kind
// is 2155 or 2156, access 0x80000000 reads and 0x40000000 writes, the share mode must allow both
// (3) and the disposition be "open existing" (3).
TARVEX_API int64_t W32Auth_OpenSecurable(int32_t kind, const char* path, uint32_t access,
                                         uint32_t shareMode, uint32_t disposition, uint32_t flags);

// Whether this process is root's or the maker's group's, and so opens such files itself.
TARVEX_API bool W32AuthCanOpenDirectly();

enum W32AuthOutcome {
   kAuthConnected,
   kAuthNotAvailable,
   kAuthAccessDenied,
   kAuthBusy,
   kAuthProtocolError,
};

// Connects to the service's socket, and stays connected only when root listens there. A failure
// leaves a text in the buffer.
TARVEX_API W32AuthOutcome W32AuthConnect(int64_t* pipe, char* error, size_t errorSize);

// Sends one message,
//    opensecurablePATH|KIND ACCESS SHAREMODE DISPOSITION FLAGS PROCESSID
// with signed decimal numbers and no NUL, and reads one: "TOKEN" with the open file passed along,
// or "ERROR" and a message. Each has at most 499 bytes.
TARVEX_API W32AuthOutcome W32AuthOpenSecurableRequest(char* error, size_t errorSize, int64_t pipe,
                                                      int32_t kind, const char* path,
                                                      uint32_t access, uint32_t shareMode,
                                                      uint32_t disposition, uint32_t flags,
                                                      int64_t* file);

// One read or write on a pipe or socket that fails with error 258 when it takes longer than so many
// milliseconds.
TARVEX_API bool W32Util_ReadFileTimeout(int64_t handle, void* buffer, uint32_t count,
                                        uint32_t* transferred, uint32_t timeout);
TARVEX_API bool W32Util_WriteFileTimeout(int64_t handle, const void* buffer, uint32_t count,
                                         uint32_t* transferred, uint32_t timeout);

// Where the service listens and as whom; for tests.
struct AuthorizationServiceAddress {
   const char* path;
   uint32_t user;
};
extern AuthorizationServiceAddress authorizationService;
