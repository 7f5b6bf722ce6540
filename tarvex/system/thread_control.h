#pragma once

#include "tarvex/platform/identity.h"
#include "tarvex/system/thread.h"

namespace Tarvex::System {

// Makes a fault, an abort, an uncaught exception and a call of a pure virtual function on a pool
// thread a panic, unless the setting "UseSETranslator" is false. Threads that are not the pool's
// keep the host's own handling.
class ThreadControlWin32 : public ObjectImpl, public virtual ThreadControl {
public:
   ThreadControlWin32();

   void Configure(Service::Config::View* view) override;
   void Shutdown() override {}
   bool ReservedQuery() override { return true; }
   void CreateThread(const std::function<void()>& function, int32_t stackSizeKb,
                     Ref<Thread>& out) override;
   void InitThread() override;
   void ExitThread() override {}
   void SetThreadName(const std::string& name) override;
   int32_t GetMaxWaitHandles() override { return 64; }
   // One event, which both handles name. It stays signalled until it is cleared.
   void CreateWakeEvent(int32_t& readHandle, int32_t& writeHandle) override;
   void SignalWakeEvent(int32_t handle) override;
   void ClearWakeEvent(int32_t handle) override;
   // A handle that is broken counts as ready: its owner learns of it when it uses it.
   // SystemException when one is not open.
   void WaitForHandles(const std::vector<WaitEntry>& entries,
                       std::vector<int32_t>& signalled) override;

private:
   const Platform::Identity _identity;  // of the pool's threads
   bool _translatesFaults = false;
};

}  // namespace Tarvex::System
