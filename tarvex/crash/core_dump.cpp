/*
 * Dumps of the running process are written in two ways. GenerateCoreDump finds the folder in the
 * settings, lets a file roller open the next file and logs what fails. WritePanicDump uses a
 * folder and prefix laid down in static buffers beforehand, because it must do without heap and
 * locks. A change of location therefore updates both the settings and the buffers. The atomic
 * dumpingThread keeps ordinary dumps from overlapping and lets a panic wait for one that is under
 * way.
 */
#include "tarvex/crash/core_dump.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>

#include "tarvex/core/app.h"
#include "tarvex/core/functor.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/string_util.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/crash/panic_dump.h"
#include "tarvex/lib/file/file_io.h"
#include "tarvex/lib/file/path.h"
#include "tarvex/logging/file_roller_impl.h"
#include "tarvex/platform/core_file.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/process.h"
#include "tarvex/platform/thread.h"
#include "tarvex/platform/time_limit.h"

namespace Tarvex::System {

namespace {

using Service::LogDefault;
using Service::Logger;

constexpr char kSeparator[] = "-";
constexpr char kExtension[] = ".dmp";

struct Location {
   std::string directory;
   std::string baseName;
};

// The mutex guards only the location. The numbers are atomic, so that WritePanicDump can read
// maxFiles without a lock, and the roller is touched only by the thread that holds dumpingThread.
struct Settings {
   Platform::Mutex mutex;
   Location location TARVEX_GUARDED_BY(mutex);
   std::atomic<int32_t> maxFiles{-1};
   std::atomic<int32_t> type{-1};
   std::atomic<CompressionType> compression{CompressionType::kNone};
   Ref<FileRoller> roller;  // belongs to the thread that dumps
};

Settings& GetSettings() {
   // Never deleted, so that a dump while the process is ending still finds its settings.
   static auto* const settings = new Settings;
   return *settings;
}

void LogError(int32_t error) {
   LogDefault(Logger::kError, "error %1 : %2", error, Platform::ErrorText(error));
}

// --- Where dumps go ---

std::string ProgramName() {
   const std::string path = Platform::GetProgramPath();
   std::string name(Platform::PathName(path));
   // Without a dot, rfind returns npos, the largest size_t, and min keeps the whole name.
   // "Server.x64.bin" becomes "server.x64".
   name.resize(std::min(name.size(), name.rfind('.')));
   return StringUtil::ToLower(name);
}

std::string UserDataDirectory() {
   const std::unique_ptr<char, decltype(&std::free)> path(Util_GetLocalAppDataFilePath(nullptr),
                                                          &std::free);
   // The text is copied into the result before the buffer is freed. An empty result stands for
   // "not found", which FindLocation reports.
   return path ? path.get() : "";
}

// The location once more, for a process that cannot allocate.
struct {
   char directory[PATH_MAX];
   char prefix[NAME_MAX];
} emergencyLocation;

// Works on a copy, so that the defaults filled in here do not enter the settings.
void KeepForEmergencies(Location location) {
   if (location.directory.empty()) {
      location.directory = UserDataDirectory();
   }
   if (location.baseName.empty()) {
      location.baseName = ProgramName();
   }
   std::string native;
   // If the conversion fails, the folder from the previous call stays in place. snprintf cuts a
   // path that is too long and still ends it with a zero.
   if (Platform::ToNativePath(location.directory, native)) {
      snprintf(emergencyLocation.directory, sizeof emergencyLocation.directory, "%s",
               native.c_str());
   }
   snprintf(emergencyLocation.prefix, sizeof emergencyLocation.prefix, "%s%s",
            location.baseName.c_str(), kSeparator);
}

// Nothing may be allocated for the first time while a panic holds the other threads.
[[maybe_unused]] const bool kept = (GetSettings(), KeepForEmergencies({}), true);

void SetLocation(const std::string* baseName, const std::string& directory) {
   Settings& settings = GetSettings();
   const Platform::MutexLock lock(settings.mutex);
   // The host may change its working directory later.
   const std::string absolute = directory.empty() ? directory : Platform::AbsolutePath(directory);
   // An empty directory stays empty and means the default. If no absolute path can be formed, the
   // given one is kept, since an empty one would silently select the default.
   settings.location.directory = absolute.empty() ? directory : absolute;
   if (baseName) {
      settings.location.baseName = *baseName;
   }
   // Still under the lock, so that two setters cannot write the buffers at the same time.
   KeepForEmergencies(settings.location);
}

// Copies the location out, so that the caller can do its slow file work without the lock. A
// default name is stored in the settings, but a default folder is looked up again in each call.
bool FindLocation(Location& location) {
   Settings& settings = GetSettings();
   const Platform::MutexLock lock(settings.mutex);
   if (settings.location.baseName.empty()) {
      settings.location.baseName = ProgramName();
   }
   location = settings.location;
   if (location.directory.empty()) {
      location.directory = UserDataDirectory();
   }
   if (location.directory.empty()) {
      LogDefault(Logger::kError, "CoreDump: unable to determine app data path");
      return false;
   }
   if (location.baseName.empty()) {
      // Taken before logging, which may itself change the last error.
      const int32_t error = Platform::GetLastError();
      LogDefault(Logger::kError, "CoreDump: unable to determine module name\n");
      LogError(error);
      return false;
   }
   return true;
}

// --- Writing ---

class DumpFile {
public:
   // Marks the descriptor as unused, so that Close does nothing if Open never succeeds.
   DumpFile() { FileIO_Invalidate(&_file); }
   DumpFile(const DumpFile&) = delete;
   DumpFile& operator=(const DumpFile&) = delete;
   ~DumpFile() { Close(); }

   // The next file of the series; without a roller's help when it fails, so that there is one.
   bool Open(const Location& location) {
      std::string native;
      if (!Platform::ToNativePath(location.directory, native)) {
         return false;
      }
      std::error_code ignored;  // a failure shows when the file is created
      std::filesystem::create_directories(native, ignored);
      try {
         Roller(location)->RollFileIO(&_file);
         return true;
      } catch (const std::exception& error) {
         LogDefault(Logger::kWarning, "CoreDump: Unable to roll the dumps in %1: %2",
                    location.directory, error.what());
      }
      // Reached when the roller has thrown. With -1 there is no limit on the number of files.
      _file.handle = Platform::CreateNumberedFile(
            native.c_str(), (location.baseName + kSeparator).c_str(), kExtension, -1);
      return FileIO_IsValid(&_file);
   }

   int32_t Get() const { return static_cast<int32_t>(_file.handle); }

   // False when the system reports only now that the disk is full.
   bool Close() { return !FileIO_IsValid(&_file) || FileIO_Close(&_file) == FILEIO_SUCCESS; }

private:
   static FileRoller* Roller(const Location& location) {
      Settings& settings = GetSettings();
      // The roller is made for the first dump and then kept, with the limit and compression of
      // that moment. After a failed dump WriteDump drops it, and the next dump reads both settings
      // anew.
      if (!settings.roller) {
         const bool compress = settings.compression == CompressionType::kCompressOlder;
         GetSystemFactorySafe()->CreateFileRoller(location.directory, location.baseName, kSeparator,
                                                  kExtension, "", settings.maxFiles, -1, compress,
                                                  settings.roller);
      }
      return settings.roller.Get();
   }

   FileIODescriptor _file;
};

void WriteDump() {
   // A user whom the thread acts as must neither own a dump nor keep it from being written.
   const Platform::ProcessIdentityScope asProcess;
   Location location;
   if (!FindLocation(location)) {
      return;
   }
   // Said first: a log that crashes or hangs must not leave an empty file behind.
   LogDefault(Logger::kInfo, "CoreDump: Writing minidump");
   DumpFile file;
   // The order matters: closing comes last and counts as part of the success. If an earlier step
   // fails, the destructor closes the file.
   const bool written = file.Open(location) && Platform::WriteCoreFile(file.Get()) && file.Close();
   if (!written) {
      const int32_t error = Platform::GetLastError();
      LogDefault(Logger::kError, "CoreDump: Unable to write minidump");
      LogError(error);
      GetSettings().roller.Reset();  // it counts the dump that is gone
   }
}

// The thread that writes a dump; 0 for none.
constinit std::atomic<uint32_t> dumpingThread{0};

}  // namespace

void GenerateCoreDump() {
   uint32_t none = 0;
   // Succeeds only when no dump is running. A thread that comes here again during its own dump
   // also finds a value other than 0 and returns.
   if (dumpingThread.compare_exchange_strong(none, Platform::ThreadId())) {
      // Releases the claim even if WriteDump throws; otherwise no later call could write a dump.
      const ScopeGuard release([] { dumpingThread = 0; });
      WriteDump();
   }
}

// Polls, since the caller may be panicking and must not depend on a lock. It returns at once if
// this thread is itself the one dumping, which would otherwise wait for itself, and gives up after
// 60 s / 10 ms = 6000 pauses.
void WaitForOtherDump() {
   constexpr std::chrono::seconds kLongestWait{60};
   constexpr std::chrono::milliseconds kPause{10};
   for (auto waited = kPause.zero(); waited < kLongestWait; waited += kPause) {
      const uint32_t other = dumpingThread;
      if (other == 0 || other == Platform::ThreadId()) {
         return;
      }
      // The panic step that calls this has a limit of 5 seconds, less than the longest wait, so
      // the limit is pushed on in each round.
      Platform::ExtendTimeLimit(std::chrono::seconds(5));
      Platform::Sleep(kPause);
   }
}

int32_t WritePanicDump() {
   const int32_t file = Platform::CreateNumberedFile(
         emergencyLocation.directory, emergencyLocation.prefix, kExtension, GetSettings().maxFiles);
   // Returns 0 only if the file was created and written. The error goes back to the caller, which
   // has a way of logging that works in a panic.
   return file >= 0 && Platform::WriteCoreFile(file) ? 0 : Platform::GetLastError();
}

void TidyUpDumps() {
   Settings& settings = GetSettings();
   Location location;
   if (settings.compression != CompressionType::kCompressOlder || !FindLocation(location)) {
      return;
   }
   try {
      // Uses a roller of its own, because the one in the settings belongs to the dumping thread
      // and this may be another.
      MakeRef<FileRollerImpl>(location.directory, location.baseName, kSeparator, kExtension, "",
                              settings.maxFiles, -1, FileRollerImpl::kCompress)
            ->TidyUp();
   } catch (const Exception&) {
      // There is no folder yet, and so no dump.
   }
}

void SetErrorLocation(const std::string& baseName, const std::string& directory) {
   SetLocation(&baseName, directory);
}

bool SetCoreDumpDirectory(const std::string& directory) {
   SetLocation(nullptr, directory);
   return true;
}

void SetCoreDumpMaxFiles(int32_t count) {
   GetSettings().maxFiles = count;
}

void SetCoreDumpCompression(CompressionType type) {
   GetSettings().compression = type;
   // Before the application is initialized, the value is only stored.
   if (Service::IsAppInitialized()) {
      TidyUpDumps();
   }
}

void SetCoreDumpParameters(int32_t type) {
   GetSettings().type = type;
}

}  // namespace Tarvex::System
