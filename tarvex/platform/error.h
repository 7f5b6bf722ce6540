#pragma once

#include <cerrno>
#include <cstdint>
#include <string>

// The numbered system errors of the service model that the library is written to. Callers test
// these numbers and users read them in logs, so they are interface, whatever the system below calls
// them.
namespace Tarvex::Platform {

enum Error : int32_t {
   kErrorNone = 0,
   kErrorFileNotFound = 2,
   kErrorPathNotFound = 3,
   kErrorTooManyOpenFiles = 4,
   kErrorAccessDenied = 5,
   kErrorInvalidHandle = 6,
   kErrorNotEnoughMemory = 8,
   kErrorInvalidData = 13,
   kErrorOutOfMemory = 14,
   kErrorNotSameDevice = 17,
   kErrorNoMoreFiles = 18,
   kErrorWriteProtect = 19,
   kErrorGeneralFailure = 31,
   kErrorSharingViolation = 32,
   kErrorLockViolation = 33,
   kErrorNotSupported = 50,
   kErrorBadNetworkPath = 53,
   kErrorFileExists = 80,
   kErrorInvalidParameter = 87,
   kErrorBrokenPipe = 109,
   kErrorDiskFull = 112,
   kErrorInsufficientBuffer = 122,
   kErrorDirectoryNotEmpty = 145,
   kErrorBusy = 170,
   kErrorAlreadyExists = 183,
   kErrorFilenameTooLong = 206,
   kErrorFileTooLarge = 223,
   kErrorPipeBusy = 231,
   kErrorPipeClosing = 232,
   kErrorWaitTimeout = 258,
   kErrorInvalidAddress = 487,
   kErrorOperationAborted = 995,
   kErrorIoDevice = 1117,
   kErrorPrivilegeNotHeld = 1314,
   kErrorLogonFailure = 1326,
   kErrorNoneMapped = 1332,
   kErrorLogonTypeNotGranted = 1385,
   kErrorTimeout = 1460,
   kErrorAccountExpired = 1793,
   kErrorNotEnoughQuota = 1816,
   kErrorPasswordMustChange = 1907,
   kErrorServerDown = 8250,
   kErrorLocalError = 8251,
   kErrorSocketInterrupted = 10004,
   kErrorSocketAccess = 10013,
   kErrorSocketInvalidArgument = 10022,
   kErrorTooManySockets = 10024,
   kErrorWouldBlock = 10035,
   kErrorNotSocket = 10038,
   kErrorProtocolOption = 10042,
   kErrorSocketNotSupported = 10045,
   kErrorAddressFamily = 10047,
   kErrorAddressInUse = 10048,
   kErrorAddressNotAvailable = 10049,
   kErrorNetworkUnreachable = 10051,
   kErrorConnectionAborted = 10053,
   kErrorConnectionReset = 10054,
   kErrorNotConnected = 10057,
   kErrorSocketTimedOut = 10060,
   kErrorConnectionRefused = 10061,
   kErrorHostUnreachable = 10065,
   kErrorHostNotFound = 11001,
   kErrorHostTryAgain = 11002,
   kErrorHostNoRecovery = 11003,
   kErrorHostNoData = 11004,
};

// The calling thread's last system error. Functions of this layer set it when they fail and leave
// it alone when they succeed.
int32_t GetLastError();
void SetLastError(int32_t error);

// A number of the system below: a type of its own, so that it cannot pass for one of the model's.
struct Errno {
   static Errno Last() { return {errno}; }
   explicit operator bool() const { return value != 0; }

   int value = 0;
};

// The model's number for it. What the table does not hold keeps no meaning across systems and
// becomes 20000 + errno, which ErrorText still explains.
int32_t ErrorFromErrno(Errno error);

// The same for an error of a socket operation, which has numbers of its own.
int32_t ErrorFromSocketErrno(Errno error);

// Sets the last error from errno and returns false, so that a failing function can end with it.
bool FailFromErrno();
bool Fail(int32_t error);

// The text of an error, without a line end. Empty when the number has none.
std::string ErrorText(int32_t error);
// The same without the heap.
const char* GetFixedErrorText(int32_t error);

}  // namespace Tarvex::Platform
