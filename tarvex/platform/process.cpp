/*
 * Answers questions about processes from signal 0 and the files under /proc. FindProcess and
 * GetProcessStart share ReadProcessRecord, which parses a process's stat file; the latter adds
 * BootMark, a hash of the kernel's boot id, because ticks since the boot repeat from one boot to
 * the next.
 */
#include "tarvex/platform/process.h"

#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string_view>

#include "tarvex/platform/file.h"

namespace Tarvex::Platform {

namespace {

// Reads at most 1024 bytes; a failure gives an empty text, in which no caller finds what it looks
// for.
std::string ReadSmallFile(const std::string& path) {
   char buffer[1024];
   size_t done = 0;
   FileDescriptor file = OpenFile(path, kOpenRead, OpenAction::kOpen);
   return file && ReadFile(file.Get(), buffer, sizeof buffer, done) ? std::string(buffer, done)
                                                                    : "";
}

struct ProcessRecord {
   char state = 0;
   uint64_t startTicks = 0;
};

bool ReadProcessRecord(int id, ProcessRecord& record) {
   std::string text = ReadSmallFile("/proc/" + std::to_string(id) + "/stat");
   // The second field is the program's name in parentheses, which may hold anything.
   size_t end = text.rfind(')');
   if (end == text.npos) {
      return false;
   }
   // What follows the name starts with field 3, the state. Skipping fields 4 to 21 leads to field
   // 22, the start time; a text that ends early makes the last read fail.
   std::istringstream fields(text.substr(end + 1));
   fields >> record.state;
   std::string skipped;
   for (int field = 4; field < 22; ++field) {
      fields >> skipped;
   }
   return static_cast<bool>(fields >> record.startTicks);
}

// Tells one run of the machine from the others. Kept once it could be read: descriptors may have
// run out for a while.
uint32_t BootMark() {
   static std::atomic<uint32_t> kept{0};
   // Zero means not yet known. Threads that get here together compute the same hash, so relaxed
   // order is enough.
   if (const uint32_t mark = kept.load(std::memory_order_relaxed)) {
      return mark;
   }
   const std::string id = ReadSmallFile("/proc/sys/kernel/random/boot_id");
   uint32_t hash = 5381;
   for (unsigned char byte : id) {
      hash = hash * 33 + byte;
   }
   if (!id.empty()) {
      kept.store(hash, std::memory_order_relaxed);
   }
   return hash;
}

}  // namespace

int GetProcessId() {
   return getpid();
}

ProcessExistence FindProcess(int id) {
   // kill would take zero or a negative id for a group of processes.
   if (id <= 0) {
      return ProcessExistence::kGone;
   }
   // Signal 0 only tests; EPERM proves that the process exists but belongs to somebody else.
   if (kill(id, 0) != 0 && errno != EPERM) {
      return errno == ESRCH ? ProcessExistence::kGone : ProcessExistence::kUnknown;
   }
   ProcessRecord record;
   // A zombie still answers kill, so its state decides. An unreadable record counts as existing.
   bool ended = ReadProcessRecord(id, record) && (record.state == 'Z' || record.state == 'X');
   return ended ? ProcessExistence::kGone : ProcessExistence::kExists;
}

uint64_t GetProcessStart(int id) {
   ProcessRecord record;
   if (!ReadProcessRecord(id, record)) {
      return 0;
   }
   return uint64_t{BootMark()} << 32 | static_cast<uint32_t>(record.startTicks);
}

uint64_t GetProcessNamespace() {
   struct stat status;
   return stat("/proc/self/ns/pid", &status) == 0 ? status.st_ino : 0;
}

int64_t GetPrivateMemory() {
   std::ifstream status("/proc/self/status");
   int64_t kilobytes = 0;
   std::string line;
   while (std::getline(status, line)) {
      // Both lines are in kilobytes: 1000 and 24 give 1024 * 1024 bytes.
      for (const std::string_view name : {"RssAnon:", "VmSwap:"}) {
         if (line.starts_with(name)) {
            kilobytes += strtoll(line.c_str() + name.size(), nullptr, 10);
         }
      }
   }
   return kilobytes * 1024;
}

std::string GetProgramPath() {
   char buffer[PATH_MAX];
   ssize_t length = readlink("/proc/self/exe", buffer, sizeof buffer);
   // readlink writes no closing zero, so the length must be given.
   std::string path(buffer, length > 0 ? length : 0);
   // A program that was replaced while it runs, as by an update, is marked so.
   constexpr std::string_view kDeleted = " (deleted)";
   // A file may really bear this ending, so it is cut only when no such file exists.
   if (path.ends_with(kDeleted) && access(path.c_str(), F_OK) != 0) {
      path.resize(path.size() - kDeleted.size());
   }
   return path;
}

}  // namespace Tarvex::Platform
