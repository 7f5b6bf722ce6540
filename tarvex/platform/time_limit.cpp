/*
 * Gives a thread a kernel timer that raises SIGALRM on that same thread, where OnAlarm calls the
 * function carried in the signal's value. SetTimeLimit prepares signal and timer, and
 * ExtendTimeLimit starts the countdown.
 */
#include "tarvex/platform/time_limit.h"

#include <signal.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <cerrno>

namespace Tarvex::Platform {

namespace {

// The kernel's timers, not the C library's, which may allocate.
constexpr int kNoTimer = -1;
// With initial-exec it lies in the thread's static storage, so the first access allocates nothing.
thread_local constinit int timer __attribute__((tls_model("initial-exec"))) = kNoTimer;

void OnAlarm(int, siginfo_t* info, void*) {
   // A SIGALRM sent by kill has another code and is ignored.
   if (info->si_code == SI_TIMER && info->si_value.sival_ptr) {
      // The interrupted code may be just about to read errno.
      const int error = errno;
      reinterpret_cast<void (*)()>(info->si_value.sival_ptr)();
      errno = error;
   }
}

}  // namespace

void SetTimeLimit(std::chrono::seconds limit, void (*function)()) {
   struct sigaction action {};
   action.sa_sigaction = OnAlarm;
   // What the function does may get stuck as well, and set a limit against it.
   action.sa_flags = SA_SIGINFO | SA_NODEFER | SA_RESTART;
   sigaction(SIGALRM, &action, nullptr);
   sigset_t alarm;
   sigemptyset(&alarm);
   sigaddset(&alarm, SIGALRM);
   pthread_sigmask(SIG_UNBLOCK, &alarm, nullptr);

   if (timer != kNoTimer) {
      syscall(SYS_timer_delete, timer);
   }
   struct sigevent event {};
   event.sigev_notify = SIGEV_THREAD_ID;
   event.sigev_signo = SIGALRM;
   event.sigev_value.sival_ptr = reinterpret_cast<void*>(function);
   event._sigev_un._tid = static_cast<int>(syscall(SYS_gettid));
   if (syscall(SYS_timer_create, CLOCK_MONOTONIC, &event, &timer) != 0) {
      timer = kNoTimer;
   }
   ExtendTimeLimit(limit);
}

void ExtendTimeLimit(std::chrono::seconds limit) {
   if (timer != kNoTimer) {
      struct itimerspec time {};
      time.it_value.tv_sec = limit.count();
      // The interval stays zero, so it fires once; 0 seconds disarms it.
      syscall(SYS_timer_settime, timer, 0, &time, nullptr);
   }
}

}  // namespace Tarvex::Platform
