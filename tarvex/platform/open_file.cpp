#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <random>
#include <utility>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file_internal.h"
#include "tarvex/platform/path.h"

namespace Tarvex::Platform {

namespace {

// Marks by which openers see what the others do and deny: locks on the open file itself, far past
// any data, in a region for each kind. Each opener locks one byte of its own choice, because the
// kernel refuses shared locks on files open only for writing and exclusive ones on those open only
// for reading. All mark first and look afterwards, so of two who meet at least one sees the other.
enum ShareRegion : int64_t { kReads, kWrites, kDeniesRead, kDeniesWrite };

constexpr off_t kShareRegionSize = off_t{1} << 32;

struct flock ShareLock(short type, ShareRegion region, off_t offset, off_t length) {
   struct flock lock {};
   lock.l_type = type;
   lock.l_whence = SEEK_SET;
   lock.l_start = (off_t{1} << 62) + region * kShareRegionSize + offset;
   lock.l_len = length;
   return lock;
}

void MarkShare(int descriptor, bool writable, ShareRegion region) {
   static thread_local std::minstd_rand random{std::random_device{}()};
   for (int attempt = 0; attempt < 8; ++attempt) {
      auto lock = ShareLock(writable ? F_WRLCK : F_RDLCK, region, random() % kShareRegionSize, 1);
      if (fcntl(descriptor, F_OFD_SETLK, &lock) == 0 || errno != EAGAIN) {
         return;  // a file system without locks has no sharing conflicts either
      }
   }
}

bool IsShareMarked(int descriptor, ShareRegion region) {
   auto lock = ShareLock(F_WRLCK, region, 0, kShareRegionSize);
   return fcntl(descriptor, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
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
   const auto isFree = [&] {
      return std::none_of(std::begin(kRules), std::end(kRules), [&](const Rule& rule) {
         return (flags & rule.flag) && IsShareMarked(descriptor, rule.conflict);
      });
   };
   // Whoever tries to keep others out again and again must not disturb them meanwhile.
   if ((flags & (kOpenDenyRead | kOpenDenyWrite)) && !isFree()) {
      return false;
   }
   for (const Rule& rule : kRules) {
      if (flags & rule.flag) {
         MarkShare(descriptor, flags & kOpenWrite, rule.mark);
      }
   }
   return isFree();
}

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
   if (!(flags & kOpenUnshared) && !Share(descriptor, uses)) {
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
   FileDescriptor file(Uninterrupted([&] { return open(native.c_str(), systemFlags, mode); }));
   if (!file) {
      FailForPath(native);
      return {};
   }
   const bool isMine = action == OpenAction::kCreateNew && (flags & kOpenUnshared);
   return isMine || (flags & kOpenAnything) || Settle(file.Get(), flags, action) ? std::move(file)
                                                                                 : FileDescriptor();
}

}  // namespace Tarvex::Platform
