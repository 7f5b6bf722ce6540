#pragma once

#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::System {

// The access token of an authenticated user.
class TARVEX_API AuthTokenHelper : public virtual Object {
public:
   // A Platform::Identity, which stays owned by this object; null where the system does not know
   // the user.
   virtual void* GetToken() = 0;
};

// Lets the calling thread act as a user. All state is the thread's, so one object serves any
// thread. Threads that the library makes meanwhile are the process's. Any other, a std::thread say,
// begins as the user and stays so, until it calls ThreadPool::EnlistThread.
class TARVEX_API Impersonator : public virtual Object {
public:
   // False when the thread is impersonating already. `userName` is for the log only.
   virtual bool Impersonate(const std::string& userName, AuthTokenHelper* token) = 0;
   // Back to the process's identity. False when the thread was not impersonating.
   virtual bool Revert() = 0;
   virtual std::string GetCurrentUserName() = 0;
};

}  // namespace Tarvex::System
