#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <random>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file_internal.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/standard_streams.h"

namespace Tarvex::Platform {

namespace {

// Marks by which openers see what the others do and deny: locks on the open file itself, far past
// any data, in a region for each kind. Each opener locks one byte of its own choice, because the
// kernel refuses shared locks on files open only for writing. All mark first and look afterwards,
// so of two who meet at least one sees the other.
enum ShareRegion : int64_t { kReads, kWrites, kDeniesRead, kDeniesWrite };

constexpr off_t kShareRegionSize = off_t{1} << 32;

off_t ShareStart(ShareRegion region) {
   return (off_t{1} << 62) + region * kShareRegionSize;
}

struct flock ShareLock(short type, off_t start, off_t length) {
   struct flock lock {};
   lock.l_type = type;
   lock.l_whence = SEEK_SET;
   lock.l_start = start;
   lock.l_len = length;
   return lock;
}

// False while another program has locked the whole file in a way that leaves no room for a mark.
bool MarkShare(int descriptor, short type, ShareRegion region) {
   static thread_local std::minstd_rand random{std::random_device{}()};
   for (int attempt = 0; attempt < 8; ++attempt) {
      auto lock = ShareLock(type, ShareStart(region) + random() % kShareRegionSize, 1);
      if (fcntl(descriptor, F_OFD_SETLK, &lock) == 0 || errno != EAGAIN) {
         return true;  // a file system without locks has no sharing conflicts either
      }
   }
   return false;
}

// The lines of a list of locks, without their numbers: "OFDLCK ADVISORY READ -1 08:01:77 5 5".
std::vector<std::string> ListLocks(const std::string& path) {
   std::vector<std::string> locks;
   std::ifstream list(path);
   for (std::string line; std::getline(list, line);) {
      const size_t at = line.find("OFDLCK");
      if (at != line.npos) {
         locks.push_back(line.substr(at));
      }
   }
   return locks;
}

// The same question for a file that another program has locked as a whole: that lock hides ours
// from the one below.
bool IsShareListed(int descriptor, ShareRegion region) {
   struct stat status;
   if (fstat(descriptor, &status) != 0) {
      return false;
   }
   const auto own = ListLocks("/proc/self/fdinfo/" + std::to_string(descriptor));
   // The device stands there, too, but on some file systems not as the one that we know.
   const std::string inode = ':' + std::to_string(status.st_ino);
   return std::ranges::any_of(ListLocks("/proc/locks"), [&](const std::string& lock) {
      std::istringstream words(lock);
      std::string skipped, file;
      off_t start = 0;
      return words >> skipped >> skipped >> skipped >> skipped >> file >> start &&
             file.ends_with(inode) && start >= ShareStart(region) &&
             start < ShareStart(region) + kShareRegionSize && std::ranges::count(own, lock) == 0;
   });
}

bool IsShareMarked(int descriptor, ShareRegion region) {
   auto lock = ShareLock(F_WRLCK, ShareStart(region), kShareRegionSize);
   if (fcntl(descriptor, F_OFD_GETLK, &lock) != 0 || lock.l_type == F_UNLCK) {
      return false;
   }
   // What begins before the region is no mark.
   return lock.l_start >= ShareStart(region) || IsShareListed(descriptor, region);
}

bool Share(int descriptor, uint32_t flags) {
   struct Rule {
      uint32_t flag;
      ShareRegion mark;
      ShareRegion conflict;
   };
   constexpr Rule kRules[] = {{kOpenRead, kReads, kDeniesRead},
                              {kOpenWrite, kWrites, kDeniesWrite},
                              {kOpenDenyRead, kDeniesRead, kReads},
                              {kOpenDenyWrite, kDeniesWrite, kWrites}};
   constexpr uint32_t kDenies = kOpenDenyRead | kOpenDenyWrite;
   const short type = (fcntl(descriptor, F_GETFL) & O_ACCMODE) == O_WRONLY ? F_WRLCK : F_RDLCK;
   const auto isFree = [&] {
      return std::ranges::none_of(kRules, [&](const Rule& rule) {
         return (flags & rule.flag) && IsShareMarked(descriptor, rule.conflict);
      });
   };
   // Whoever tries to keep others out again and again must not disturb them meanwhile.
   if ((flags & kDenies) && !isFree()) {
      return false;
   }
   for (const Rule& rule : kRules) {
      // Who cannot say what he denies must not believe that he does.
      if ((flags & rule.flag) && !MarkShare(descriptor, type, rule.mark) && (flags & kDenies)) {
         return false;
      }
   }
   return isFree();
}

constexpr uint32_t kTakesPart = kOpenShared | kOpenDenyRead | kOpenDenyWrite;

bool Empties(OpenAction action) {
   return action == OpenAction::kTruncate || action == OpenAction::kCreateOrTruncate;
}

int SystemFlags(uint32_t flags, OpenAction action) {
   const bool writes = flags & kOpenWrite;
   const bool reads = (flags & kOpenRead) || !writes;
   int result = O_CLOEXEC | O_NOCTTY;
   result |= !reads ? O_WRONLY : writes || Empties(action) ? O_RDWR : O_RDONLY;
   result |= writes && (flags & kOpenAppend) ? O_APPEND : 0;
   result |= flags & kOpenWriteThrough ? O_SYNC : 0;
   result |= flags & kOpenRegular ? O_NOFOLLOW | O_NONBLOCK : 0;
   switch (action) {
      case OpenAction::kOpen:
      case OpenAction::kTruncate:
         return result;
      case OpenAction::kCreateNew:
         return result | O_CREAT | O_EXCL;
      default:
         return result | O_CREAT;
   }
}

// Decides whether what was opened may be used, and only then empties it.
bool Settle(int descriptor, uint32_t flags, OpenAction action) {
   struct stat status;
   if (fstat(descriptor, &status) != 0) {
      return FailFromErrno();
   }
   if (!S_ISREG(status.st_mode)) {
      const bool isRefused = S_ISDIR(status.st_mode) || (flags & kOpenRegular);
      return !isRefused || Fail(kErrorAccessDenied);
   }
   // Emptying a file is writing, whatever comes after.
   const uint32_t uses = flags | (Empties(action) ? uint32_t{kOpenWrite} : 0);
   if ((flags & kTakesPart) && !Share(descriptor, uses)) {
      return Fail(kErrorSharingViolation);
   }
   if (flags & kOpenSequential) {
      posix_fadvise(descriptor, 0, 0, POSIX_FADV_SEQUENTIAL);
   }
   return !Empties(action) || TruncateFile(descriptor, 0);
}

}  // namespace

FileDescriptor OpenFile(const std::string& path, uint32_t flags, OpenAction action, uint32_t mode) {
   std::string native;
   if (!ToNativePath(path, native)) {
      return {};
   }
   const int systemFlags = SystemFlags(flags, action);
   if ((systemFlags & O_ACCMODE) != O_RDONLY) {
      SecureFileWrites();
   }
   FileDescriptor file(Uninterrupted([&] { return open(native.c_str(), systemFlags, mode); }));
   if (!file) {
      FailForPath(native);
      return {};
   }
   const bool isMine = action == OpenAction::kCreateNew && !(flags & kTakesPart);
   return isMine || (flags & kOpenAnything) || Settle(file.Get(), flags, action) ? std::move(file)
                                                                                 : FileDescriptor();
}

}  // namespace Tarvex::Platform
