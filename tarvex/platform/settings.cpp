/*
 * Keeps each setting as a file of its own, in directories that follow the parts of its key. Reads
 * go through the stores in order and end at the first that has the value, while writes and
 * deletions touch the first store alone. New contents go through a ReplacementFile, so a reader
 * finds the old value or the new one, never a part. Between calls only the path of a moved store
 * is kept in memory, under a mutex.
 */
#include "tarvex/platform/settings.h"

#include <sys/stat.h>
#include <unistd.h>

#include <string_view>
#include <vector>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/folders.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/replacement_file.h"
#include "tarvex/platform/thread.h"

namespace Tarvex::Platform {

namespace {

constexpr char kMachineStore[] = "/var/lib/Ostrel/settings";
// Write and ReadSetting share this bound, which also limits the buffer that a read allocates from
// the file's size. 1048576 bytes still pass, one more does not.
constexpr size_t kLargestValue = 1 << 20;

constinit Mutex storeMutex;
// Never freed, so that threads that still run while the process ends can use it. The reference may
// be used only while the mutex is held.
std::string& MovedStore() TARVEX_REQUIRES(storeMutex) {
   static std::string& path = *new std::string;
   return path;
}

// Where values are looked for, in order; the first is where they are written.
bool GetStores(std::vector<std::string>& stores) {
   {
      // The path is copied under the mutex, so that SetSettingsDirectory cannot change it midway.
      // A moved store stands alone, without the machine's behind it.
      const MutexLock lock(storeMutex);
      if (!MovedStore().empty()) {
         stores = {MovedStore()};
         return true;
      }
   }
   std::string own;
   if (geteuid() == 0) {
      stores = {kMachineStore};
   } else if (GetDataFolder(DataFolder::kRoaming, own)) {
      stores = {JoinPath(own, "Ostrel/settings"), kMachineStore};
   } else {
      return false;
   }
   return true;
}

// A file name for any text. A value's name ends in "=", so that it never meets a key of that name.
std::string EscapeName(std::string_view text) {
   constexpr char kDigits[] = "0123456789ABCDEF";
   std::string name;
   // Unsigned, since where char is signed the bytes of UTF-8 beyond ASCII would be negative, count
   // as below ' ' and give a negative index.
   for (unsigned char byte : text) {
      // Escaping '%' itself keeps different texts from getting the same name, and escaping a
      // leading dot keeps ".." from climbing out of the store: "../a" becomes "%2E.%2Fa".
      if (byte == '/' || byte == '\\' || byte == '%' || byte == '=' || byte < ' ' ||
          (byte == '.' && name.empty())) {
         name += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
      } else {
         name += static_cast<char>(byte);
      }
   }
   return name;
}

std::string KeyDirectory(const std::string& store, std::string_view key) {
   std::string directory = store;
   while (!key.empty()) {
      size_t end = std::min(key.find('\\'), key.size());
      if (end > 0) {
         directory = JoinPath(directory, EscapeName(key.substr(0, end)));
      }
      // After the last part there is no backslash to drop, and removing more than is left would be
      // undefined.
      key.remove_prefix(std::min(end + 1, key.size()));
   }
   return directory;
}

// The value B under the key A is the file A/B=, while the key A\B is the directory A/B. An empty
// name gives just "=".
std::string ValuePath(const std::string& store, const std::string& key, const std::string& name) {
   return JoinPath(KeyDirectory(store, key), EscapeName(name) + '=');
}

// Only their owner may write to them, whatever the process's umask.
bool MakeKey(const std::string& store, const std::string& key) {
   return CreateDirectories(KeyDirectory(store, key), 0755);
}

// Reading a value that is not there, or in a store that is not there, is the same to callers.
bool FailAsMissing() {
   return Fail(GetLastError() == kErrorPathNotFound ? kErrorFileNotFound : GetLastError());
}

bool Write(const std::string& key, const std::string& name, const std::string& value, bool secret,
           const Deadline& deadline) {
   if (value.size() > kLargestValue) {
      return Fail(kErrorFileTooLarge);  // nobody could read it
   }
   std::vector<std::string> stores;
   if (!GetStores(stores) || !MakeKey(stores[0], key)) {
      return false;
   }
   ReplacementFile file;
   size_t done = 0;
   // The file stays private until it is complete; fchmod then sets the mode exactly, as the umask
   // does not apply to it. When a step fails, the destructor removes what was written.
   return file.Open(ValuePath(stores[0], key, name), 0600, deadline) &&
          WriteFile(file.Get(), value.data(), value.size(), done) &&
          (fchmod(file.Get(), secret ? 0600 : 0644) == 0 || FailFromErrno()) && file.Commit();
}

}  // namespace

// Leaves `value` as it was on failure; WriteSettingOnce relies on that.
bool ReadSetting(const std::string& key, const std::string& name, std::string& value) {
   std::vector<std::string> stores;
   if (!GetStores(stores)) {
      return false;
   }
   for (const std::string& store : stores) {
      FileDescriptor file = OpenFile(ValuePath(store, key, name), kOpenRead, OpenAction::kOpen);
      FileStatus status;
      if (!file) {
         if (GetLastError() == kErrorFileNotFound || GetLastError() == kErrorPathNotFound) {
            // Only a missing value leads on to the next store. One that is there but cannot be
            // opened, such as root's secret for another user, ends the search with its error.
            continue;
         }
         return false;
      }
      if (!GetFileStatus(file.Get(), status)) {
         return false;
      }
      if (status.size > kLargestValue) {
         return Fail(kErrorFileTooLarge);
      }
      std::string read(status.size, '\0');
      size_t done = 0;
      if (!ReadFile(file.Get(), read.data(), read.size(), done)) {
         return false;
      }
      read.resize(done);
      value = std::move(read);
      return true;
   }
   return FailAsMissing();
}

bool WriteSetting(const std::string& key, const std::string& name, const std::string& value,
                  bool secret) {
   return Write(key, name, value, secret, Deadline(ReplacementFile::kPatience));
}

// The first read takes no lock, so a value that exists costs no more than a read. Otherwise a lock
// file beside the value is taken and the read repeated, as another writer may have been faster.
// The lock file stays: were it removed, one writer could hold the old file while the next locks a
// new one.
bool WriteSettingOnce(const std::string& key, const std::string& name, std::string& value,
                      bool secret) {
   if (ReadSetting(key, name, value)) {
      return true;
   }
   std::vector<std::string> stores;
   if (GetLastError() != kErrorFileNotFound || !GetStores(stores) || !MakeKey(stores[0], key)) {
      return false;
   }
   // One deadline for both the guard and the write, so that the two waits do not add up.
   const Deadline deadline(ReplacementFile::kPatience);
   // The lock keeps two first writers apart; it ends with the descriptor.
   FileDescriptor guard = OpenFile(ValuePath(stores[0], key, name) + "lock", kOpenRead | kOpenWrite,
                                   OpenAction::kOpenOrCreate, 0600);
   if (!guard) {
      return false;
   }
   while (!LockOpenFile(guard.Get(), true)) {
      if (GetLastError() != kErrorLockViolation || deadline.IsOver()) {
         return false;
      }
      Sleep(ReplacementFile::kRetryPause);
   }
   if (ReadSetting(key, name, value)) {
      return true;
   }
   return GetLastError() == kErrorFileNotFound && Write(key, name, value, secret, deadline);
}

// For a user with a store of their own, the machine's value shows again afterwards. One that
// exists only there fails as missing.
bool DeleteSetting(const std::string& key, const std::string& name) {
   std::vector<std::string> stores;
   return GetStores(stores) && (RemoveFile(ValuePath(stores[0], key, name)) || FailAsMissing());
}

// A key is there as soon as its directory is, even without values, and DeleteSetting leaves the
// directory in place.
bool HasSettingsKey(const std::string& key) {
   std::vector<std::string> stores;
   if (!GetStores(stores)) {
      return false;
   }
   for (const std::string& store : stores) {
      if (CheckAccess(KeyDirectory(store, key), kAccessExists)) {
         return true;
      }
   }
   return FailAsMissing();
}

void SetSettingsDirectory(const std::string& path) {
   const MutexLock lock(storeMutex);
   MovedStore() = path;
}

}  // namespace Tarvex::Platform
