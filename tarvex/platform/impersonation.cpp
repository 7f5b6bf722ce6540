#include "tarvex/platform/impersonation.h"

#include <sys/fsuid.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <utility>

#include "tarvex/platform/error.h"

namespace Tarvex::Platform {

namespace {

// Asked first: the first touch of the pointer below allocates, and a panic may have no heap.
thread_local constinit bool isImpersonating = false;
// Who the thread was before; null when it does not impersonate.
thread_local std::unique_ptr<const Identity> ownIdentity;

// The C library's functions of these names change all threads of the process; the system calls
// change the caller only. Real and saved ids stay, which is what lets a thread go back.

bool SetGroups(const std::vector<uint32_t>& groups) {
   // Asked only when refused: a thread that panics goes back without allocating.
   return syscall(SYS_setgroups, groups.size(), groups.data()) == 0 ||
          GetThreadIdentity().groups == groups;
}

bool SetGroup(uint32_t group) {
   return syscall(SYS_setresgid, -1, group, -1) == 0;
}

bool SetUser(uint32_t user) {
   return syscall(SYS_setresuid, -1, user, -1) == 0;
}

// Root's rights come and go with the user id, and changing groups needs them.

bool BecomeUser(const Identity& user) {
   return (SetGroups(user.groups) && SetGroup(user.group) && SetUser(user.user)) || FailFromErrno();
}

bool GoBack(const Identity& own) {
   return (SetUser(own.user) && SetGroup(own.group) && SetGroups(own.groups)) || FailFromErrno();
}

// Whether a thread of this process acts as the user.
bool HasThreadOf(uint32_t user) {
   std::error_code none;
   for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task", none)) {
      std::ifstream status(thread.path() / "status");
      uint32_t actual = 0;
      for (std::string line; std::getline(status, line);) {
         if (sscanf(line.c_str(), "Uid: %*u %u", &actual) == 1 && actual == user) {
            return true;
         }
      }
   }
   return false;
}

}  // namespace

bool IsImpersonating() {
   return isImpersonating;
}

bool Impersonate(const Identity& user) {
   auto own = std::make_unique<const Identity>(GetThreadIdentity());
   if (user.user != own->user && !BecomeUser(user)) {
      const int32_t error = GetLastError();
      if (!GoBack(*own)) {
         abort();  // never go on as half one user and half another
      }
      return Fail(error);
   }
   ownIdentity = std::move(own);
   isImpersonating = true;
   return true;
}

bool StopImpersonating() {
   if (isImpersonating) {
      if (!GoBack(*ownIdentity)) {
         return false;
      }
      isImpersonating = false;
      ownIdentity.reset();
   }
   return true;
}

bool AssumeIdentity(const Identity& own) {
   return isImpersonating || GetThreadIdentity().user == own.user ||
          (HasThreadOf(own.user) && GoBack(own));
}

ImpersonationScope::ImpersonationScope(const Identity* user)
      : _changes(user != nullptr), _isActive(!user || Impersonate(*user)) {}

ImpersonationScope::~ImpersonationScope() {
   if (_changes && _isActive && !StopImpersonating()) {
      abort();  // what follows was not meant to run with the user's rights
   }
}

ProcessIdentityScope::ProcessIdentityScope() {
   if (IsImpersonating()) {
      auto user = std::make_unique<const Identity>(GetThreadIdentity());
      if (StopImpersonating()) {
         _user = std::move(user);
      }
   }
}

ProcessIdentityScope::~ProcessIdentityScope() {
   if (_user && !Impersonate(*_user)) {
      abort();  // what follows was meant to run with the user's rights only
   }
}

FileOwnerScope::FileOwnerScope(uint32_t user, uint32_t group)
      : _isActive(user != 0 && geteuid() == 0) {
   if (_isActive) {
      setfsgid(group);
      setfsuid(user);
   }
}

FileOwnerScope::~FileOwnerScope() {
   if (_isActive) {
      setfsuid(geteuid());
      setfsgid(getegid());
   }
}

}  // namespace Tarvex::Platform
