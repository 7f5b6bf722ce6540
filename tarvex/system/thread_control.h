#pragma once

#include "tarvex/system/thread.h"

namespace Tarvex::System {

class ThreadControlWin32 : public ObjectImpl, public virtual ThreadControl {
public:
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
   // A handle that is broken or closed counts as ready: its owner learns of it when it uses it.
   void WaitForHandles(const std::vector<WaitEntry>& entries,
                       std::vector<int32_t>& signalled) override;
};

}  // namespace Tarvex::System
