/*
 * Finds or makes a private directory for temporary files, and creates files or directories under
 * random names. File_GetSafeTmpDir first tests the path it remembers; when that fails,
 * FindSafeTmpDir takes a parent from FileGetTmpDir and tries a fixed name for the user, then
 * existing directories that extend this name, then new random ones. FileAcceptableSafeTmpDir
 * decides on each candidate and also makes it when it is missing. The remembered path is shared by
 * all threads and touched only under the singleton lock. File_MakeSafeTempFile picks a directory
 * and leaves the search for a free name to File_MakeTempEx.
 */
#include "tarvex/lib/file/temp.h"

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "tarvex/lib/file/file.h"
#include "tarvex/lib/file/file_internal.h"
#include "tarvex/lib/file/preferred_folder.h"
#include "tarvex/lib/file/safe_directory.h"
#include "tarvex/lib/lock/guard.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/folders.h"
#include "tarvex/platform/identity.h"
#include "tarvex/platform/path.h"

using namespace Tarvex::Platform;

namespace {

constexpr char kPrefix[] = "ostrel";
constexpr int kMostNewDirectories = 251;
constexpr uint32_t kMostNames = 0x3FFFFFFF;

// Writes the directory only on success, so a caller can go on to its next candidate after a
// refusal. Null is refused too.
bool FileTryTmpDir(const char* candidate, std::string& directory) {
   const Util_Owned<> expanded(candidate ? Util_ExpandString(candidate) : nullptr);
   if (!expanded || !FileIsWritableDir(expanded.get())) {
      return false;
   }
   directory = StripPathSeparators(expanded.get());
   return true;
}

bool FileAcceptableSafeTmpDir(const std::string& directory, bool supportsAcls) {
   // Where the volume keeps no permissions, the tests of owner and mode are skipped and it is
   // enough that the directory is there or can be made.
   if (!supportsAcls) {
      return File_EnsureDirectoryEx(directory.c_str());
   }
   FileStatus status;
   if (!GetFileStatus(directory, status, false) && W32Util_MakeSafeDirectory(directory.c_str())) {
      return true;
   }
   // Another process of this user may have made it since, and must not get another one. One of
   // root's is safe for everybody, but of no use to other users.
   return W32Util_IsDirectorySafe(directory.c_str()) && FileIsWritableDir(directory.c_str());
}

bool FileFindExistingSafeTmpDir(const std::string& parent, const std::string& prefix,
                                bool supportsAcls, std::string& directory) {
   std::vector<DirectoryEntry> entries;
   // The result is not looked at: without entries the search finds nothing, and the caller goes on
   // to make a new directory.
   ListDirectory(parent, entries);
   for (const DirectoryEntry& entry : entries) {
      directory = JoinPath(parent, entry.name);
      if (entry.name.starts_with(prefix) && entry.type == FileType::kDirectory &&
          FileAcceptableSafeTmpDir(directory, supportsAcls)) {
         return true;
      }
   }
   return false;
}

bool FileCreateSafeTmpDir(const std::string& parent, const std::string& prefix, bool supportsAcls,
                          std::string& directory) {
   // A number that is already taken is not skipped: its directory is used if it passes the test.
   // After a failure the last path tried stays in the output, for the warning below.
   for (int attempt = 0; attempt < kMostNewDirectories; ++attempt) {
      directory = JoinPath(parent, prefix + std::to_string(FileSimpleRandom()));
      if (FileAcceptableSafeTmpDir(directory, supportsAcls)) {
         return true;
      }
   }
   Warning(
         "%s: Failed to create a safe temporary directory, path \"%s\". The maximum number of "
         "attempts was exceeded.\n",
         __func__, directory.c_str());
   return false;
}

bool FindSafeTmpDir(bool usePreferences, std::string& directory) {
   const Util_Owned<> parent(FileGetTmpDir(usePreferences));
   if (!parent) {
      Warning("%s: FileGetTmpDir failed.\n", "File_GetSafeTmpDir");
      return false;
   }
   // An account without a name, as containers have them, still has a number.
   uint32_t id = GetThreadIdentity().user;
   std::string user;
   // The name follows the calling thread's user, so threads that act for different users start
   // from different candidates.
   if (!GetUserName(id, user)) {
      user = std::to_string(id);
   }
   bool supportsAcls = File_DoesVolumeSupportAcls(parent.get());
   std::string prefix = std::string(kPrefix) + '-' + user;
   directory = JoinPath(parent.get(), prefix);
   // The dash keeps longer names out of the search: for a user "ann" it finds "ostrel-ann-17" but
   // not "ostrel-anna".
   prefix += '-';
   // The order matters: the fixed name comes first so that all processes of a user meet in one
   // directory, and random names come last because each success there leaves one more directory
   // behind.
   return FileAcceptableSafeTmpDir(directory, supportsAcls) ||
          FileFindExistingSafeTmpDir(parent.get(), prefix, supportsAcls, directory) ||
          FileCreateSafeTmpDir(parent.get(), prefix, supportsAcls, directory);
}

// Creates the file or directory; for a file the result is its descriptor.
bool CreateTemporary(const std::string& path, bool createFile, int& descriptor) {
   if (!createFile) {
      descriptor = 0;
      return CreateDirectory(path, 0700);
   }
   FileDescriptor file = OpenFile(path, kOpenRead | kOpenWrite, OpenAction::kCreateNew, 0600);
   // Released so that the descriptor stays open when the object ends; from here on it belongs to
   // the caller.
   descriptor = file.Release();
   return descriptor >= 0;
}

// The prefix is the data pointer given to File_MakeTempEx: "tag" and 157 make "tag157".
// File_MakeTempEx frees the text.
char* FileMakeTempNameFunc(uint32_t number, void* prefix) {
   return NewText(static_cast<const char*>(prefix) + std::to_string(number));
}

}  // namespace

bool File_DoesVolumeSupportAcls(const char* path) {
   return KeepsPermissions(path);
}

bool FileIsWritableDir(const char* path) {
   return File_IsDirectory(path) && CheckAccess(path, kAccessWrite | kAccessExecute);
}

// Tries the preferred folder, then the system's, then "Temp" in the user's local data folder. Only
// the last is made when it is missing.
char* FileGetTmpDir(bool usePreferences) {
   std::string directory;
   if (usePreferences) {
      const Util_Owned<> preferred(File_PreferredTmpDir());
      if (FileTryTmpDir(preferred.get(), directory)) {
         return NewText(directory);
      }
   }
   if (FileTryTmpDir(GetTemporaryFolder().c_str(), directory)) {
      return NewText(directory);
   }
   std::string local;
   if (GetDataFolder(DataFolder::kLocal, local)) {
      local = JoinPath(local, "Temp");
      CreateDirectories(local, 0700);  // a new user's home has no data folder either
      if (File_EnsureDirectoryEx(local.c_str()) && FileTryTmpDir(local.c_str(), directory)) {
         return NewText(directory);
      }
   }
   Warning("%s: Couldn't get a temporary directory\n", __func__);
   return nullptr;
}

char* File_GetSafeTmpDir(bool usePreferences) {
   static std::atomic<MXUserExclLock*> storage{nullptr};
   // The string is never destroyed, so threads that still run while the process exits can use it.
   static std::string& remembered = *new std::string;
   const MXUserExclGuard hold(
         MXUser_CreateSingletonExclLockInt(&storage, "getSafeTmpDirLock", 0xF0007086));
   // The parent is asked about permissions because the remembered directory itself may have been
   // removed; in that case the test makes it again under the same name.
   const std::string parent(ParentPath(remembered));
   const bool isGood =
         !remembered.empty() && FileAcceptableSafeTmpDir(remembered, KeepsPermissions(parent));
   if (isGood || FindSafeTmpDir(usePreferences, remembered)) {
      return NewText(remembered);
   }
   // The failed search may have left a refused candidate here. Empty makes the next call search
   // from the start.
   remembered.clear();
   return nullptr;
}

// Creating is itself the test whether a name is free, so nobody can take the name between a test
// and its use.
int File_MakeTempEx(const char* directory, bool createFile, File_MakeTempNameFunc* makeName,
                    void* data, char** path) {
   *path = nullptr;
   if (!directory || !makeName) {
      errno = EFAULT;
      return -1;
   }
   const char* kind = createFile ? "file" : "directory";
   uint32_t number = 0;
   for (uint32_t attempt = 0; attempt < kMostNames; ++attempt) {
      // The number climbs by a random 0 to 255, then its lowest bit is set for files and cleared
      // for directories. A first step of 156 gives 157 for a file or 156 for a directory; a second
      // step of 10 gives 167 or 166.
      number = ((number + (FileSimpleRandom() >> 8 & 0xFF)) & ~1u) | createFile;
      const Util_Owned<> name(makeName(number, data));
      std::string candidate = JoinPath(directory, name.get());
      int descriptor;
      if (CreateTemporary(candidate, createFile, descriptor)) {
         *path = NewText(candidate);
         return descriptor;
      }
      int32_t error = GetLastError();
      // Only a taken name is worth another try; any other error would meet the next name as well.
      if (error != kErrorFileExists && error != kErrorAlreadyExists) {
         // Logging may change both error values, so they are kept and put back for the caller.
         int reason = errno;
         Log("FILE: Failed to create temporary %s \"%s\": %s.\n", kind, candidate.c_str(),
             ErrorText(error).c_str());
         errno = reason;
         SetLastError(error);
         return -1;
      }
   }
   Warning("FILE: Failed to create temporary %s \"%s\": The name space is full.\n", kind,
           directory);
   errno = EAGAIN;
   return -1;
}

int File_MakeSafeTempFile(const char* tag, char** path) {
   char* directory = nullptr;
   char* prefix = nullptr;
   if (File_IsFullPath(tag)) {
      File_GetPathName(tag, &directory, &prefix);
   } else {
      directory = File_GetSafeTmpDir(true);
      prefix = NewText(tag ? tag : kPrefix);
   }
   // The owners free both texts after the call. If no safe directory was found, the null goes on
   // to File_MakeTempEx, which answers with EFAULT.
   const Util_Owned<> directoryOwner(directory);
   const Util_Owned<> prefixOwner(prefix);
   return File_MakeTempEx(directory, true, &FileMakeTempNameFunc, prefix, path);
}
