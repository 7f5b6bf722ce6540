#pragma once

#include <cstdint>
#include <vector>

#include "tarvex/system/thread.h"

namespace Tarvex::System {

class ThreadWin32 : public ObjectImpl, public virtual Thread {
public:
   void Sleep(int64_t microseconds) override;
   void WaitForHandle(int32_t handle) override;
   void WaitForHandle(int32_t handle, int64_t timeout) override;
   Object* GetTlsValue(int32_t key) override;
   void SetTlsValue(int32_t key, Object* value) override;

   void ReleaseTlsValues();

private:
   struct Value {
      Ref<Object> object;
      uint32_t version = 0;  // of the key under which it was stored; 0 when empty
   };

   std::vector<Value> _values;  // by the keys' indexes
};

// Makes `thread` the calling thread's object. For a thread that has none yet.
void AttachThread(ThreadWin32* thread);

}  // namespace Tarvex::System
