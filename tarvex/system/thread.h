#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "tarvex/core/config.h"
#include "tarvex/core/object.h"

namespace Tarvex::System {

// One thread of the process and its values. A value belongs to its own thread; another thread's
// object may be held but not asked.
class TARVEX_API Thread : public virtual Object {
public:
   // Suspends the calling thread; below 1000 it only gives up the rest of its time slice.
   virtual void Sleep(int64_t microseconds) = 0;
   virtual void WaitForHandle(int32_t handle) = 0;
   // TimeoutException when the time has passed.
   virtual void WaitForHandle(int32_t handle, int64_t timeout) = 0;
   // The value under a key of ReserveTlsKey, without a new reference; null when there is none.
   virtual Object* GetTlsValue(int32_t key) = 0;
   virtual void SetTlsValue(int32_t key, Object* value) = 0;
};

struct WaitEntry {
   int32_t handle;
   int32_t kind;  // 0 and 1: until it can be read; 2: until it can be written
};

// How the thread pool makes and manages its threads.
class TARVEX_API ThreadControl : public virtual Object {
public:
   // Reads the per-thread settings; called once, before any thread is started. The view may be
   // null.
   virtual void Configure(Service::Config::View* view) = 0;
   virtual void Shutdown() = 0;
   virtual bool ReservedQuery() = 0;
   // Starts a thread. SystemException when the system refuses.
   virtual void CreateThread(const std::function<void()>& function, int32_t stackSizeKb,
                             Ref<Thread>& out) = 0;
   // Prepare the calling thread for pool work, and undo it.
   virtual void InitThread() = 0;
   virtual void ExitThread() = 0;
   virtual void SetThreadName(const std::string& name) = 0;
   virtual int32_t GetMaxWaitHandles() = 0;
   // An event that ends a wait of WaitForHandles.
   virtual void CreateWakeEvent(int32_t& readHandle, int32_t& writeHandle) = 0;
   virtual void SignalWakeEvent(int32_t handle) = 0;
   virtual void ClearWakeEvent(int32_t handle) = 0;
   // Waits without limit; `signalled` gets the positions of the entries that are ready.
   virtual void WaitForHandles(const std::vector<WaitEntry>& entries,
                               std::vector<int32_t>& signalled) = 0;
};

// Keys for values that every thread holds for itself. A key is an index and a version, so that a
// key used after its release finds nothing.
TARVEX_API int32_t ReserveTlsKey();
TARVEX_API void ReleaseTlsKey(int32_t key);

// The calling thread's object; no reference is added. Not for a thread that has detached.
TARVEX_API Thread* GetThisThread();
// False once the calling thread has released its values: then nothing that needs them may run.
TARVEX_API bool ThreadIsAttached();
TARVEX_API int64_t GetThreadId();

// Run on every thread that joins or leaves the pool. Register them before the pool starts.
TARVEX_API void AddThreadEnlistCallbacks(const std::function<void()>& enlist,
                                         const std::function<void()>& delist);
TARVEX_API void RunThreadEnlistCallbacks();
TARVEX_API void RunThreadDelistCallbacks();

}  // namespace Tarvex::System
