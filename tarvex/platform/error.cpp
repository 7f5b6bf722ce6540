/*
 * Keeps the last error of each thread and translates errno values into the model's numbers, and
 * those into text. There are two translators, since the same errno gets another number when a
 * socket has failed. They call each other: ErrorFromErrno passes socket errors on, and the default
 * of ErrorFromSocketErrno leads back. This ends only because each value passed on has a case of
 * its own in the second function, a rule that any change to either switch must keep.
 */
#include "tarvex/platform/error.h"

#include <cstring>

namespace Tarvex::Platform {

namespace {

// Lies above the model's highest number, 11004, so a shifted errno cannot be mistaken for one of
// them. ErrorFromErrno adds it and GetFixedErrorText subtracts it.
constexpr int32_t kFirstUnmapped = 20000;

// Each thread starts with kErrorNone in a copy of its own, so no lock is needed.
thread_local int32_t lastError = kErrorNone;

// The text is a string literal, which lives as long as the program; GetFixedErrorText can
// therefore hand out the pointer without a copy.
struct ErrorName {
   int32_t error;
   const char* text;
};

// Searched from the front for an equal number, so the order of the rows does not matter. A new
// number in the Error enumeration needs a row here, or its text is empty.
constexpr ErrorName kTexts[] = {
      {kErrorNone, "The operation completed successfully."},
      {kErrorFileNotFound, "The file was not found."},
      {kErrorPathNotFound, "The path was not found."},
      {kErrorTooManyOpenFiles, "Too many files are open."},
      {kErrorAccessDenied, "Access is denied."},
      {kErrorInvalidHandle, "The handle is invalid."},
      {kErrorNotEnoughMemory, "There is not enough memory for this operation."},
      {kErrorInvalidData, "The data is invalid."},
      {kErrorOutOfMemory, "There is not enough storage to complete this operation."},
      {kErrorNotSameDevice, "The file cannot be moved to another disk."},
      {kErrorNoMoreFiles, "There are no more files."},
      {kErrorWriteProtect, "The file system is read-only."},
      {kErrorGeneralFailure, "The other side did not work as it should."},
      {kErrorSharingViolation, "The file is in use by another process."},
      {kErrorLockViolation, "Another process has locked the file."},
      {kErrorNotSupported, "The request is not supported."},
      {kErrorBadNetworkPath, "The network path was not found."},
      {kErrorFileExists, "The file exists."},
      {kErrorInvalidParameter, "A parameter is not correct."},
      {kErrorBrokenPipe, "The pipe has been ended."},
      {kErrorDiskFull, "There is not enough space on the disk."},
      {kErrorInsufficientBuffer, "The buffer for the result is too small."},
      {kErrorDirectoryNotEmpty, "The folder is not empty."},
      {kErrorBusy, "The resource is in use."},
      {kErrorAlreadyExists, "It exists already."},
      {kErrorFilenameTooLong, "The file name or its extension is too long."},
      {kErrorFileTooLarge, "The file is too large."},
      {kErrorPipeBusy, "The pipe is busy."},
      {kErrorPipeClosing, "The pipe is being closed."},
      {kErrorWaitTimeout, "The wait has timed out."},
      {kErrorInvalidAddress, "An address is not valid."},
      {kErrorOperationAborted, "The operation was aborted."},
      {kErrorIoDevice, "An input or output error occurred on the device."},
      {kErrorPrivilegeNotHeld, "A right that the operation needs is missing."},
      {kErrorLogonFailure, "The user name or password is incorrect."},
      {kErrorNoneMapped, "There is no such account."},
      {kErrorLogonTypeNotGranted, "The user may not log on in this way."},
      {kErrorTimeout, "The time limit for the operation has passed."},
      {kErrorAccountExpired, "The account has expired."},
      {kErrorNotEnoughQuota, "The quota does not allow this operation."},
      {kErrorPasswordMustChange, "The password must be changed first."},
      {kErrorServerDown, "The directory server does not answer."},
      {kErrorLocalError, "An error occurred on this side of the directory service."},
      {kErrorSocketInterrupted, "A blocking operation was interrupted."},
      {kErrorSocketAccess, "The socket may not be used in this way."},
      {kErrorSocketInvalidArgument, "An invalid argument was supplied to a socket."},
      {kErrorTooManySockets, "Too many sockets are open."},
      {kErrorWouldBlock, "The socket is not ready for this operation yet."},
      {kErrorNotSocket, "The operation was attempted on something that is not a socket."},
      {kErrorProtocolOption, "The socket option is unknown or not supported."},
      {kErrorSocketNotSupported, "The operation is not supported by this kind of socket."},
      {kErrorAddressFamily, "The address does not fit the protocol."},
      {kErrorAddressInUse, "The address is in use already."},
      {kErrorAddressNotAvailable, "The address is not one of this host."},
      {kErrorNetworkUnreachable, "There is no way to the network."},
      {kErrorConnectionAborted, "The connection was aborted on this side."},
      {kErrorConnectionReset, "The connection was reset by the remote side."},
      {kErrorNotConnected, "The socket is not connected."},
      {kErrorSocketTimedOut, "The remote side did not answer in time."},
      {kErrorConnectionRefused, "The remote side refused the connection."},
      {kErrorHostUnreachable, "There is no way to the host."},
      {kErrorHostNotFound, "There is no host of this name."},
      {kErrorHostTryAgain, "The name of the host could not be looked up at the moment."},
      {kErrorHostNoRecovery, "The name service does not work as it should."},
      {kErrorHostNoData, "The host has no address."},
};

}  // namespace

int32_t GetLastError() {
   return lastError;
}

// Also serves to put back a value saved earlier, as ListDirectory does.
void SetLastError(int32_t error) {
   lastError = error;
}

int32_t ErrorFromErrno(Errno error) {
   switch (error.value) {
      case 0:
         return kErrorNone;
      // ENOENT does not tell whether the file itself or a directory on the way to it is missing,
      // so it becomes "file not found" here. Only ENOTDIR gives "path not found".
      case ENOENT:
         return kErrorFileNotFound;
      case ENOTDIR:
         return kErrorPathNotFound;
      // The limit of the process and that of the whole system give the same number.
      case EMFILE:
      case ENFILE:
         return kErrorTooManyOpenFiles;
      case EACCES:
      case EPERM:
      // Comes, for example, from opening a directory for writing.
      case EISDIR:
         return kErrorAccessDenied;
      case EBADF:
         return kErrorInvalidHandle;
      case ENOMEM:
         return kErrorNotEnoughMemory;
      case EXDEV:
         return kErrorNotSameDevice;
      case EROFS:
         return kErrorWriteProtect;
      case EBUSY:
      case ETXTBSY:
         return kErrorSharingViolation;
      // CreateDirectory does not let this case through: it reports kErrorAlreadyExists, 183, in
      // place of 80.
      case EEXIST:
         return kErrorFileExists;
      case EINVAL:
         return kErrorInvalidParameter;
      case EPIPE:
         return kErrorBrokenPipe;
      case ENOSPC:
         return kErrorDiskFull;
      case ENOTEMPTY:
         return kErrorDirectoryNotEmpty;
      case ENAMETOOLONG:
         return kErrorFilenameTooLong;
      case EFBIG:
         return kErrorFileTooLarge;
      case ECANCELED:
         return kErrorOperationAborted;
      case EIO:
         return kErrorIoDevice;
      case EDQUOT:
         return kErrorNotEnoughQuota;
      // On Linux this is the same value as EOPNOTSUPP, so a second label for that would not
      // compile. The error is 50 here but 10045 from ErrorFromSocketErrno.
      case ENOTSUP:
      case ENOSYS:
      case ENOLCK:  // a network file system without a lock service
         return kErrorNotSupported;
      // These keep their socket numbers even when the caller did not know that a socket was
      // involved. Each one needs a case in ErrorFromSocketErrno, or the two functions would call
      // each other without end.
      case EADDRINUSE:
      case EADDRNOTAVAIL:
      case ECONNABORTED:
      case ECONNREFUSED:
      case ECONNRESET:
      case EHOSTUNREACH:
      case ENETUNREACH:
      case ENOTCONN:
      case ENOTSOCK:
      case ENOPROTOOPT:
      case EAFNOSUPPORT:
      case ETIMEDOUT:
         return ErrorFromSocketErrno(error);
      default:
         // ELOOP, which is 40 on Linux, becomes 20040, and GetFixedErrorText finds the system's
         // description by taking 20000 off again.
         return kFirstUnmapped + error.value;
   }
}

// Holds only what differs for sockets or exists only there. EINTR, 4 on Linux, gives 10004 here
// but 20004 from ErrorFromErrno, which has no case for it.
int32_t ErrorFromSocketErrno(Errno error) {
   switch (error.value) {
      case EINTR:
         return kErrorSocketInterrupted;
      // EWOULDBLOCK has the same value on Linux and needs no label.
      case EAGAIN:
         return kErrorWouldBlock;
      case EACCES:
         return kErrorSocketAccess;
      case EBADF:
      case ENOTSOCK:
         return kErrorNotSocket;
      case EINVAL:
         return kErrorSocketInvalidArgument;
      case EMFILE:
      case ENFILE:
         return kErrorTooManySockets;
      case ENOPROTOOPT:
         return kErrorProtocolOption;
      case EOPNOTSUPP:
         return kErrorSocketNotSupported;
      case EAFNOSUPPORT:
         return kErrorAddressFamily;
      case EADDRINUSE:
         return kErrorAddressInUse;
      case EADDRNOTAVAIL:
         return kErrorAddressNotAvailable;
      case ENETUNREACH:
         return kErrorNetworkUnreachable;
      case ECONNABORTED:
         return kErrorConnectionAborted;
      // Writing to a connection that has ended gives EPIPE or ECONNRESET depending on the moment;
      // callers get one number for both.
      case ECONNRESET:
      case EPIPE:
         return kErrorConnectionReset;
      case ENOTCONN:
         return kErrorNotConnected;
      case ETIMEDOUT:
         return kErrorSocketTimedOut;
      case ECONNREFUSED:
         return kErrorConnectionRefused;
      case EHOSTUNREACH:
         return kErrorHostUnreachable;
      default:
         // Errors that are not peculiar to sockets keep their general number: ENOMEM becomes 8
         // either way.
         return ErrorFromErrno(error);
   }
}

// The constant result also lets it end a condition, as in CreateDirectories, where it runs only if
// the type is wrong.
bool Fail(int32_t error) {
   lastError = error;
   return false;
}

bool FailFromErrno() {
   // Reads errno at this moment, so nothing that may change errno can stand between the failed
   // call and this one.
   return Fail(ErrorFromErrno(Errno::Last()));
}

const char* GetFixedErrorText(int32_t error) {
   for (const ErrorName& entry : kTexts) {
      if (entry.error == error) {
         return entry.text;
      }
   }
   // Accepts 20001 to 24095. 20000 itself is left out, since an errno of 0 becomes kErrorNone and
   // not a shifted number.
   const bool isUnmapped = error > kFirstUnmapped && error < kFirstUnmapped + 4096;
   // Returns a fixed text without allocating, or null for an errno that the C library does not
   // know.
   const char* const text = isUnmapped ? strerrordesc_np(error - kFirstUnmapped) : nullptr;
   // Never null, so ErrorText can build a string from it directly.
   return text ? text : "";
}

std::string ErrorText(int32_t error) {
   return GetFixedErrorText(error);
}

}  // namespace Tarvex::Platform
