#pragma once

#include <memory>

#include "tarvex/platform/identity.h"

// Lets the calling thread alone act as another user: the system then holds its files, sockets and
// the like to that user's rights. Identities do not nest. The thread can always go back, so code
// that must not be able to belongs into a process of its own.
namespace Tarvex::Platform {

bool IsImpersonating();

// Needs the right to change identities, except for the user who the thread is already. A failure
// changes nothing. The thread must not be impersonating.
bool Impersonate(const Identity& user);

// Does nothing when the thread is not impersonating.
bool StopImpersonating();

// Makes the calling thread act as `own` unless it impersonates: one that was started by other means
// than StartThread, while its creator impersonated, is that user without knowing it. Changes
// nothing when the whole process has given that identity up meanwhile.
bool AssumeIdentity(const Identity& own);

// Lets the thread act as a user until the scope ends; null changes nothing.
class ImpersonationScope {
public:
   explicit ImpersonationScope(const Identity* user);
   ~ImpersonationScope();
   ImpersonationScope(const ImpersonationScope&) = delete;
   ImpersonationScope& operator=(const ImpersonationScope&) = delete;

   // False, with the last error, when the thread may not: it goes on as it is then.
   bool IsActive() const { return _isActive; }

private:
   const bool _changes;
   const bool _isActive;
};

// Lets an impersonating thread be the process itself until the scope ends, for work that is not the
// user's: starting threads and processes, or writing the process's own files.
class ProcessIdentityScope {
public:
   ProcessIdentityScope();
   ~ProcessIdentityScope();
   ProcessIdentityScope(const ProcessIdentityScope&) = delete;
   ProcessIdentityScope& operator=(const ProcessIdentityScope&) = delete;

private:
   std::unique_ptr<const Identity> _user;
};

// Lets what a thread of root's creates belong to this user until the scope ends, and only where the
// user may create it.
class FileOwnerScope {
public:
   FileOwnerScope(uint32_t user, uint32_t group);
   ~FileOwnerScope();
   FileOwnerScope(const FileOwnerScope&) = delete;
   FileOwnerScope& operator=(const FileOwnerScope&) = delete;

   // False when the thread is not root's or the user is root: it goes on as it is then.
   bool IsActive() const { return _isActive; }

private:
   const bool _isActive;
};

}  // namespace Tarvex::Platform
