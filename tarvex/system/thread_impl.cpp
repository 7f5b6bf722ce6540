/*
 * Implements the Thread object, with its sleeping, waiting and table of thread-local values, and
 * ties each thread to its object through threadRecord. Pool threads are attached when they start,
 * others on their first GetThisThread; when a thread ends, the detach code empties the table and
 * drops the reference. The table has no lock, as only its own thread may use it.
 */
#include "tarvex/system/thread_impl.h"

#include <utility>

#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/thread.h"
#include "tarvex/platform/wait.h"
#include "tarvex/system/clock.h"
#include "tarvex/system/thread_record.h"
#include "tarvex/system/tls_key.h"

namespace Tarvex::System {

void ThreadWin32::Sleep(int64_t microseconds) {
   const WaitScope wait;
   // The division rounds down: 1999 microseconds sleep for 1 millisecond, 999 for none.
   Platform::Sleep(std::chrono::milliseconds(microseconds / 1000));
}

void ThreadWin32::WaitForHandle(int32_t handle) {
   WaitForHandle(handle, -1);
}

void ThreadWin32::WaitForHandle(int32_t handle, int64_t timeout) {
   const WaitScope wait;
   Platform::Watched watched{handle, false, false};
   const int32_t ready =
         Platform::WaitForDescriptors(&watched, 1, std::chrono::microseconds(timeout));
   // Negative means that the system failed, 0 that the time ran out, and more that the handle is
   // ready.
   if (ready < 0) {
      ThrowLastSystemError();
   }
   if (ready == 0) {
      throw TimeoutException();
   }
}

Object* ThreadWin32::GetTlsValue(int32_t key) {
   const uint32_t index = TlsIndex(key);
   // What an earlier key with the same index left behind belongs to somebody else.
   return index < _values.size() && _values[index].version == TlsVersion(key)
                ? _values[index].object.Get()
                : nullptr;
}

void ThreadWin32::SetTlsValue(int32_t key, Object* value) {
   const uint32_t index = TlsIndex(key);
   const uint32_t version = TlsVersion(key);
   // Version 0 marks an empty place. If index 5 still holds a value of version 2 and the key has
   // version 3, the old value is logged and then replaced.
   if (index < _values.size() && _values[index].version != 0 && _values[index].version != version) {
      // A copy, since logging may set values, too.
      const Value leaked = _values[index];
      Service::LogDefault(Service::Logger::kError,
                          "Found leaked TLS object at index %1. Expected version=%2, found "
                          "version=%3, found object=%4",
                          index, version, leaked.version, leaked.object);
   }
   // Looked at only after logging, which may have resized the table.
   if (index >= _values.size()) {
      _values.resize(index + 1);
   }
   // Storing null empties the place, so that a later key with this index reports no leak.
   _values[index].version = value ? version : 0;
   // The old value goes when the table is whole again: its destructor may use it.
   const Ref<Object> old = std::exchange(_values[index].object, Ref<Object>(value));
}

void ThreadWin32::ReleaseTlsValues() {
   // Destructors may store new values. Some would do so each time.
   for (int round = 0; round < 4 && !_values.empty(); ++round) {
      // Moved out first, so that a destructor that stores a value writes to a fresh table and not
      // to the one being walked. Such values go in the next round; any left after the fourth go
      // with the thread object.
      std::vector<Value> values;
      values.swap(_values);
      for (Value& value : values) {
         value.object.Reset();
      }
   }
}

void AttachThread(ThreadWin32* thread) {
   // The record is a plain pointer, so this reference keeps the object alive until the thread
   // detaches.
   thread->IncRef();
   threadRecord.thread = thread;
   DetachAtThreadEnd();
}

Thread* GetThisThread() {
   if (!threadRecord.thread) [[unlikely]] {
      AttachThread(new ThreadWin32);
   }
   return threadRecord.thread;
}

bool ThreadIsAttached() {
   return !threadRecord.detached;
}

int64_t GetThreadId() {
   return Platform::ThreadId();
}

}  // namespace Tarvex::System
