/*
 * Wraps POSIX threads: ids, pauses, detached starts, names and a call at a thread's end.
 * StartThread puts the function on the heap and RunThread takes it over on the new thread. The id
 * is cached in a thread_local, which a fork resets in the child.
 */
#include "tarvex/platform/thread.h"

#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <system_error>
#include <thread>
#include <utility>

#include "tarvex/platform/error.h"
#include "tarvex/platform/impersonation.h"

namespace Tarvex::Platform {

namespace {

thread_local constinit uint32_t threadId = 0;

// The thread that lives on in a forked child has a new id.
[[maybe_unused]] const int kForgetInChild = pthread_atfork(nullptr, nullptr, [] { threadId = 0; });

constexpr size_t kLeastStackSize = 512 * 1024;

void* RunThread(void* argument) {
   // Owns the function from here on, so what it has captured is destroyed on this thread once the
   // call returns.
   const std::unique_ptr<std::function<void()>> function(
         static_cast<std::function<void()>*>(argument));
   (*function)();
   return nullptr;
}

// The key's value is the function itself, and the key's destructor calls it. The system skips null
// values, so setting null takes a function back.
pthread_key_t ThreadEndKey() {
   static const pthread_key_t key = [] {
      pthread_key_t made;
      const int error = pthread_key_create(
            &made, [](void* function) { reinterpret_cast<void (*)()>(function)(); });
      if (error != 0) {
         throw std::system_error(error, std::generic_category(), "No key for the end of threads");
      }
      return made;
   }();
   return key;
}

}  // namespace

uint32_t ThreadId() {
   if (threadId == 0) [[unlikely]] {
      threadId = static_cast<uint32_t>(gettid());
   }
   return threadId;
}

bool IsMainThread() {
   // Linux gives a process's first thread the process id.
   return gettid() == getpid();
}

void YieldThread() {
   sched_yield();
}

void Sleep(std::chrono::milliseconds time) {
   if (time <= time.zero()) {
      YieldThread();
   } else {
      std::this_thread::sleep_for(time);
   }
}

bool StartThread(std::function<void()> function, size_t stackSize) {
   auto argument = std::make_unique<std::function<void()>>(std::move(function));
   pthread_attr_t attributes;
   pthread_attr_init(&attributes);
   pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
   pthread_attr_setstacksize(&attributes, std::max(stackSize, kLeastStackSize));
   pthread_t thread;
   const ProcessIdentityScope asProcess;  // a new thread is who its creator is
   const Errno error{pthread_create(&thread, &attributes, RunThread, argument.get())};
   pthread_attr_destroy(&attributes);
   if (error) {
      return Fail(ErrorFromErrno(error));
   }
   // The new thread deletes it, perhaps already has. After a failed start it is still owned here
   // and freed.
   argument.release();
   return true;
}

void CallAtThreadEnd(void (*function)()) {
   pthread_setspecific(ThreadEndKey(), reinterpret_cast<void*>(function));
}

void SetThreadName(const std::string& name) {
   // The system refuses a name of more than 16 bytes with the closing zero, so a longer one is
   // cut.
   pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
}

}  // namespace Tarvex::Platform
