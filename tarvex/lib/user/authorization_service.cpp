#include "tarvex/lib/user/authorization_service.h"

#include <algorithm>
#include <string>

#include "tarvex/lib/dict/preference.h"
#include "tarvex/lib/file/safe_directory.h"
#include "tarvex/lib/host/product_state.h"
#include "tarvex/lib/log/error_text.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/platform/local_socket.h"
#include "tarvex/platform/process.h"

using namespace Tarvex::Platform;

constinit AuthorizationServiceAddress authorizationService{"/run/ostrel-authdpipe", 0};

namespace {

constexpr uint32_t kShareReadWrite = 3;
constexpr uint32_t kShareDelete = 4;
constexpr uint32_t kOpenExisting = 3;
constexpr uint32_t kDeleteOnClose = 0x04000000;
constexpr uint32_t kWriteThrough = 0x80000000;
constexpr uint32_t kSequentialScan = 0x08000000;
constexpr std::chrono::seconds kConnectTimeout{5};
constexpr std::chrono::seconds kExchangeTimeout{90};
constexpr size_t kLongestMessage = 499;

bool CheckArguments(uint32_t shareMode, uint32_t disposition, uint32_t flags) {
   constexpr char kName[] = "W32Auth_OpenSecurable";
   if ((shareMode & kShareReadWrite) != kShareReadWrite) {
      Warning("%s: must open with share read/write\n", kName);
   } else if (disposition != kOpenExisting) {
      Warning("%s: must open with OPEN_EXISTING\n", kName);
   } else if (flags & kDeleteOnClose) {
      Warning("%s: FILE_FLAG_DELETE_ON_CLOSE disallowed\n", kName);
   } else {
      return true;
   }
   return Fail(kErrorInvalidParameter);
}

FileDescriptor OpenDirectly(const char* path, uint32_t access, uint32_t flags) {
   constexpr uint32_t kReads = 0x80000000 | 0x10000000 | 0x1;         // generic, all, data
   constexpr uint32_t kWrites = 0x40000000 | 0x10000000 | 0x2 | 0x4;  // and appending
   uint32_t wanted = kOpenShared | (access & kWrites ? kOpenWrite : kOpenRead);
   if (access & kReads) {
      wanted |= kOpenRead;
   }
   if (flags & kWriteThrough) {
      wanted |= kOpenWriteThrough;
   }
   if (flags & kSequentialScan) {
      wanted |= kOpenSequential;
   }
   return OpenFile(path, wanted, OpenAction::kOpen);
}

int32_t ErrorOf(W32AuthOutcome outcome) {
   switch (outcome) {
      case kAuthNotAvailable:
         return kErrorFileNotFound;
      case kAuthAccessDenied:
         return kErrorAccessDenied;
      case kAuthBusy:
         return kErrorBusy;
      default:
         return kErrorGeneralFailure;
   }
}

FileDescriptor AskService(int32_t kind, const char* path, uint32_t access, uint32_t shareMode,
                          uint32_t flags) {
   char error[1024] = "";
   int64_t pipe = -1;
   int64_t file = -1;
   SetLastError(kErrorNone);
   W32AuthOutcome outcome = W32AuthConnect(&pipe, error, sizeof error);
   if (outcome == kAuthConnected) {
      const FileDescriptor owner(static_cast<int>(pipe));
      outcome = W32AuthOpenSecurableRequest(error, sizeof error, pipe, kind, path, access,
                                            shareMode | kShareDelete, kOpenExisting, flags, &file);
   }
   if (outcome != kAuthConnected) {
      if (GetLastError() == kErrorNone) {
         SetLastError(ErrorOf(outcome));
      }
      Log("%s", error);
   }
   return FileDescriptor(static_cast<int>(file));
}

}  // namespace

int64_t W32Auth_OpenSecurable(int32_t kind, const char* path, uint32_t access, uint32_t shareMode,
                              uint32_t disposition, uint32_t flags) {
   if (!CheckArguments(shareMode, disposition, flags)) {
      return -1;
   }
   if (W32AuthCanOpenDirectly()) {
      if (kind != 2155 && kind != 2156) {
         NOT_IMPLEMENTED();
      }
      FileDescriptor file = OpenDirectly(path, access, flags);
      if (file || GetLastError() == kErrorFileNotFound) {
         return file.Release();
      }
   }
   return AskService(kind, path, access, shareMode, flags).Release();
}

bool W32AuthCanOpenDirectly() {
   if (Preference_GetBool(false, "authd.forceUseForStandaloneQUILLET")) {
      return false;
   }
   const ProcessIdentityScope asProcess;
   char* error;
   bool member;
   if (!W32Util_IsAdminOrInOstrelGroup(nullptr, true, &error, &member)) {
      const Util_Owned<> owner(error);
      Warning("An error occurred while checking group membership:\n\n%s\n", error);
      return false;
   }
   return member;
}

W32AuthOutcome W32AuthConnect(int64_t* pipe, char* error, size_t errorSize) {
   *pipe = -1;
   FileDescriptor socket = ConnectLocalSocket(authorizationService.path, kConnectTimeout);
   uint32_t user;
   // Anybody else who listens there could hand out files of their own as keys.
   if (socket && GetPeerUser(socket.Get(), user) &&
       (user == authorizationService.user || Fail(kErrorAccessDenied))) {
      *pipe = socket.Release();
      return kAuthConnected;
   }
   Str_Snprintf(error, errorSize, "%s could not connect to %s for the following reason: %s\n",
                ProductState_GetName(), "the Ostrel Authorization Service", Err_LastErrorString());
   switch (GetLastError()) {
      case kErrorAccessDenied:
         return kAuthAccessDenied;
      case kErrorPipeBusy:
         return kAuthBusy;
      default:
         return kAuthNotAvailable;
   }
}

W32AuthOutcome W32AuthOpenSecurableRequest(char* error, size_t errorSize, int64_t pipe,
                                           int32_t kind, const char* path, uint32_t access,
                                           uint32_t shareMode, uint32_t disposition, uint32_t flags,
                                           int64_t* file) {
   *file = -1;
   const int socket = static_cast<int>(pipe);
   char message[kLongestMessage + 1];
   const int length =
         Str_Snprintf(message, sizeof message, "%s%s|%d %d %d %d %d %d", "opensecurable", path,
                      kind, access, shareMode, disposition, flags, GetProcessId());
   if (length < 0) {
      Str_Snprintf(error, errorSize, "The path is too long: %s\n", path);
      SetLastError(kErrorFilenameTooLong);
      return kAuthProtocolError;
   }
   size_t done;
   if (!WriteWithin(socket, message, length, kExchangeTimeout, done)) {
      Str_Snprintf(error, errorSize, "WriteFile failed (code %d)", GetLastError());
      return kAuthProtocolError;
   }
   FileDescriptor passed;
   if (!ReadWithin(socket, message, kLongestMessage, kExchangeTimeout, done, &passed)) {
      Str_Snprintf(error, errorSize, "ReadFile failed (code %d)", GetLastError());
      return kAuthProtocolError;
   }
   message[done] = '\0';
   const std::string reply = message;
   const std::string rest = reply.substr(std::min<size_t>(reply.size(), 6));
   if (reply.starts_with("ERROR")) {
      Str_Snprintf(error, errorSize, "%s", rest.c_str());
   } else if (!reply.starts_with("TOKEN")) {
      Str_Snprintf(error, errorSize, "Unknown response \"%s\".", reply.c_str());
   } else if (!passed) {
      Str_Snprintf(error, errorSize, "Malformed %s response: %s\n", "TOKEN", rest.c_str());
   } else {
      *file = passed.Release();
      return kAuthConnected;
   }
   return kAuthProtocolError;
}

bool W32Util_ReadFileTimeout(int64_t handle, void* buffer, uint32_t count, uint32_t* transferred,
                             uint32_t timeout) {
   size_t done;
   const bool succeeded = ReadWithin(static_cast<int>(handle), buffer, count,
                                     std::chrono::milliseconds(timeout), done);
   *transferred = static_cast<uint32_t>(done);
   return succeeded;
}

bool W32Util_WriteFileTimeout(int64_t handle, const void* buffer, uint32_t count,
                              uint32_t* transferred, uint32_t timeout) {
   size_t done;
   const bool succeeded = WriteWithin(static_cast<int>(handle), buffer, count,
                                      std::chrono::milliseconds(timeout), done);
   *transferred = static_cast<uint32_t>(done);
   return succeeded;
}
