#include "tarvex/platform/core_file.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/futex.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "tarvex/platform/core_image.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/lost_file.h"
#include "tarvex/platform/thread.h"
#include "tarvex/platform/time_limit.h"

namespace Tarvex::Platform {

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kSanitized = true;  // they own the signals, and terabytes of addresses
#else
constexpr bool kSanitized = false;
#endif

constexpr std::chrono::seconds kLongestStall{20};

int32_t CurrentThread() {
   return static_cast<int32_t>(syscall(SYS_gettid));
}

// Calls `visit` with each name in a directory. False when it cannot be read.
template <typename Visit>
bool VisitNames(const char* directory, const Visit& visit) {
   const int descriptor = open(directory, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
   if (descriptor < 0) {
      return false;
   }
   alignas(dirent64) char buffer[4096];
   ssize_t length;
   while ((length = syscall(SYS_getdents64, descriptor, buffer, sizeof buffer)) > 0) {
      for (ssize_t at = 0; at < length;) {
         const auto* const entry = reinterpret_cast<const dirent64*>(buffer + at);
         visit(entry->d_name);
         at += entry->d_reclen;
      }
   }
   close(descriptor);
   return length == 0;
}

// --- The threads ---

constexpr int32_t kMaxThreads = 4096;

enum class Answer : int32_t { kNone, kWriting, kThere };

// Costs no memory until a dump is written. The first is the calling thread.
ThreadRegisters threads[kMaxThreads];
std::atomic<Answer> answers[kMaxThreads];
std::atomic<int32_t> threadCount;
std::atomic<uint32_t> threadsStand;  // 0 or 1; a futex
std::atomic<bool> threadsAreHalted;  // by StopOtherThreads

void StoreRegisters(const ucontext_t& context, ThreadRegisters& thread) {
#if defined(__x86_64__)
   auto& to = reinterpret_cast<struct user_regs_struct&>(thread.values);
   const auto& from = context.uc_mcontext.gregs;
   to = {};
   to.r15 = from[REG_R15];
   to.r14 = from[REG_R14];
   to.r13 = from[REG_R13];
   to.r12 = from[REG_R12];
   to.rbp = from[REG_RBP];
   to.rbx = from[REG_RBX];
   to.r11 = from[REG_R11];
   to.r10 = from[REG_R10];
   to.r9 = from[REG_R9];
   to.r8 = from[REG_R8];
   to.rax = from[REG_RAX];
   to.rcx = from[REG_RCX];
   to.rdx = from[REG_RDX];
   to.rsi = from[REG_RSI];
   to.rdi = from[REG_RDI];
   to.orig_rax = ~0ull;  // not in a system call that a debugger would restart
   to.rip = from[REG_RIP];
   to.rsp = from[REG_RSP];
   to.eflags = from[REG_EFL];
   to.cs = 0x33;
   to.ss = 0x2b;
   // What the thread-local variables hang on; all threads but the caller's are asked on their own.
   unsigned long base = 0;
   syscall(SYS_arch_prctl, 0x1003 /* ARCH_GET_FS */, &base);
   to.fs_base = base;
#elif defined(__aarch64__)
   memcpy(&thread.values, context.uc_mcontext.regs, sizeof thread.values);
#endif
}

// Asleep: thousands of threads that look every now and then would keep the processors busy.
void StandUntilReleased() {
   constexpr time_t kLongestStandSeconds = 10;
   struct timespec end;
   clock_gettime(CLOCK_MONOTONIC, &end);
   end.tv_sec += kLongestStandSeconds;
   while (threadsStand) {
      if (syscall(SYS_futex, &threadsStand, FUTEX_WAIT_BITSET_PRIVATE, 1, &end, nullptr,
                  FUTEX_BITSET_MATCH_ANY) != 0 &&
          errno == ETIMEDOUT) {
         if (!threadsAreHalted) {
            return;
         }
         end.tv_sec += kLongestStandSeconds;
      }
   }
}

void ReleaseThreads() {
   threadsStand = 0;
   syscall(SYS_futex, &threadsStand, FUTEX_WAKE_PRIVATE, INT_MAX, nullptr, nullptr, 0);
}

// Runs on each of the other threads.
void OnStandStill(int, siginfo_t* info, void* context) {
   const int error = errno;
   const int32_t place = info->si_value.sival_int;
   // A thread that had the signal blocked gets it late, when nobody waits for its answer any more.
   if (info->si_code == SI_QUEUE && info->si_pid == getpid() && threadsStand && place > 0 &&
       place < threadCount && threads[place].id == CurrentThread()) {
      Answer expected = Answer::kNone;
      if (answers[place].compare_exchange_strong(expected, Answer::kWriting)) {
         StoreRegisters(*static_cast<const ucontext_t*>(context), threads[place]);
         answers[place] = Answer::kThere;
      }
      StandUntilReleased();  // also too late to be described
   }
   errno = error;
}

// A signal that the host has no use for. Ours from then on: one that is still on its way when the
// dump is done must not end the process.
int StandStillSignal() {
   static std::atomic<int> chosen{0};
   if (chosen == 0) {
      int number = SIGRTMAX;
      struct sigaction previous {};
      while (number > SIGRTMIN &&
             (sigaction(number, nullptr, &previous) != 0 || previous.sa_handler != SIG_DFL)) {
         --number;
      }
      struct sigaction action {};
      action.sa_sigaction = OnStandStill;
      action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
      sigfillset(&action.sa_mask);
      sigaction(number, &action, nullptr);
      chosen = number;
   }
   return chosen;
}

// Where a thread that blocks signals waits: the kernel tells no more than these two. Enough for a
// stack through code that keeps unwind tables.
void ReadWaitingPlace(ThreadRegisters& thread) {
   thread.values[0] = 0;
#if defined(__x86_64__)
   char path[64], text[256];
   snprintf(path, sizeof path, "/proc/self/task/%d/syscall", thread.id);
   const int descriptor = open(path, O_RDONLY | O_CLOEXEC);
   const ssize_t length = descriptor < 0 ? 0 : read(descriptor, text, sizeof text - 1);
   if (descriptor >= 0) {
      close(descriptor);
   }
   text[std::max<ssize_t>(length, 0)] = 0;
   auto& to = reinterpret_cast<struct user_regs_struct&>(thread.values);
   to = {};
   if (char* const counter = strrchr(text, ' ')) {
      *counter = 0;
      if (const char* const stack = strrchr(text, ' ')) {
         to.rip = strtoull(counter + 1, nullptr, 16);
         to.rsp = strtoull(stack + 1, nullptr, 16);
      }
   }
#endif
}

// Keeps the other threads where they are while it exists, with their registers written down. Those
// that are halted already stay so.
class ThreadsStandStill {
public:
   explicit ThreadsStandStill(const ucontext_t& own) {
      if (threadsAreHalted) {
         StoreRegisters(own, threads[0]);
         return;
      }
      const int signal = StandStillSignal();
      const int32_t self = CurrentThread();
      threads[0].id = self;
      StoreRegisters(own, threads[0]);
      threadCount = 1;
      threadsStand = 1;
      VisitNames("/proc/self/task", [&](const char* name) {
         const int32_t id = atoi(name);
         const int32_t place = threadCount;
         if (id <= 0 || id == self || place == kMaxThreads) {
            return;
         }
         threads[place].id = id;
         answers[place] = Answer::kNone;
         threadCount = place + 1;
         siginfo_t info{};
         info.si_code = SI_QUEUE;
         info.si_pid = getpid();
         info.si_uid = getuid();
         info.si_value.sival_int = place;
         syscall(SYS_rt_tgsigqueueinfo, getpid(), id, signal, &info);
      });
      WaitForAnswers();
   }
   ThreadsStandStill(const ThreadsStandStill&) = delete;
   ThreadsStandStill& operator=(const ThreadsStandStill&) = delete;
   ~ThreadsStandStill() {
      if (!threadsAreHalted) {
         ReleaseThreads();
      }
   }

private:
   static void WaitForAnswers() {
      constexpr int32_t kLongestWait = 300;
      int32_t waited = 0;
      for (int32_t place = 1; place < threadCount; ++place) {
         while (answers[place] != Answer::kThere && waited < kLongestWait &&
                Exists(threads[place].id)) {
            const struct timespec millisecond { 0, 1'000'000 };
            nanosleep(&millisecond, nullptr);
            ++waited;
         }
         Answer expected = Answer::kNone;
         if (answers[place].compare_exchange_strong(expected, Answer::kWriting)) {
            ReadWaitingPlace(threads[place]);
         }
      }
   }

   static bool Exists(int32_t thread) { return syscall(SYS_tgkill, getpid(), thread, 0) == 0; }
};

// --- The copy of the process ---

// Without the C library, whose fork takes locks that a thread standing still may hold. No signal
// tells the host of its end, and no waiting of the host takes it away.
pid_t CopyProcess() {
   return static_cast<pid_t>(syscall(SYS_clone, 0, nullptr, nullptr, nullptr, nullptr));
}

[[noreturn]] void WriteAsCopy(int descriptor, pid_t processId) {
   sigset_t all;
   sigfillset(&all);
   sigprocmask(SIG_SETMASK, &all, nullptr);
   // Ports and locks must not outlive the process in here.
   if (descriptor > 0) {
      syscall(SYS_close_range, 0, descriptor - 1, 0);
   }
   syscall(SYS_close_range, descriptor + 1, ~0u, 0);
   const Errno error = WriteCoreImage(descriptor, processId, threads, threadCount);
   syscall(SYS_exit_group, std::min(error.value, 255));
   __builtin_unreachable();
}

Errno WaitForCopy(pid_t copy, int descriptor) {
   off_t size = -1;
   constexpr std::chrono::milliseconds kPause{10};
   for (auto waited = kPause.zero(); waited < kLongestStall; waited += kPause) {
      int status;
      const pid_t ended = waitpid(copy, &status, __WALL | WNOHANG);
      if (ended == copy) {
         return {WIFEXITED(status) ? WEXITSTATUS(status) : EFAULT};
      }
      if (ended < 0 && errno != EINTR) {
         return Errno::Last();
      }
      struct stat file;
      if (fstat(descriptor, &file) == 0 && file.st_size != size) {
         size = file.st_size;
         waited = kPause.zero();
         ExtendTimeLimit(2 * kLongestStall);
      }
      const struct timespec pause { 0, std::chrono::nanoseconds(kPause).count() };
      nanosleep(&pause, nullptr);
   }
   kill(copy, SIGKILL);
   return {ETIMEDOUT};
}

// Not inlined, so that the registers belong to a frame that stays.
__attribute__((noinline)) Errno WriteProcess(int descriptor) {
   ucontext_t context;
   getcontext(&context);
   const pid_t processId = getpid();
   pid_t copy;
   {
      const ThreadsStandStill standStill(context);
      copy = CopyProcess();
      if (copy == 0) {
         WriteAsCopy(descriptor, processId);
      }
      if (copy < 0) {
         // No room for a copy: then the process writes itself.
         return WriteCoreImage(descriptor, processId, threads, threadCount);
      }
   }
   return WaitForCopy(copy, descriptor);
}

// Half a dump on a full disk keeps the log from being written, and even an empty one would push an
// older dump out of its series.
void RemoveOpenFile(int descriptor) {
   [[maybe_unused]] int ignored = ftruncate(descriptor, 0);
   char link[64], path[PATH_MAX];
   snprintf(link, sizeof link, "/proc/self/fd/%d", descriptor);
   const ssize_t length = readlink(link, path, sizeof path - 1);
   if (length > 0) {
      path[length] = 0;
      ignored = unlink(path);
   }
}

}  // namespace

void StopOtherThreads() {
   if (!kSanitized && !threadsAreHalted) {
      ucontext_t context;
      getcontext(&context);
      const ThreadsStandStill standStill(context);
      threadsAreHalted = true;
   }
}

void ReleaseOtherThreads() {
   if (threadsAreHalted.exchange(false)) {
      ReleaseThreads();
   }
}

int32_t CreateNumberedFile(const char* directory, const char* prefix, const char* extension,
                           int32_t maxFiles) {
   char path[PATH_MAX];
   const auto fits = [&path](int length) {
      return length >= 0 && static_cast<size_t>(length) < sizeof path;
   };
   if (!fits(snprintf(path, sizeof path, "%s/", directory))) {
      Fail(kErrorFilenameTooLong);
      return -1;
   }
   MakeParentFolders(path);

   const std::string_view start = prefix, end = extension;
   // 0 for other files.
   const auto numberOf = [&](std::string_view name) -> int64_t {
      if (name.ends_with(".gz")) {
         name.remove_suffix(3);
      }
      if (name.size() <= start.size() + end.size() || !name.starts_with(start) ||
          !name.ends_with(end)) {
         return 0;
      }
      char* behind;
      const int64_t number = strtol(name.data() + start.size(), &behind, 10);
      // The highest number leaves no room for a next file.
      const bool isNumber = behind == name.data() + name.size() - end.size();
      return isNumber && number > 0 && number < INT_MAX ? number : 0;
   };
   int64_t last = 0;
   VisitNames(path, [&](const char* name) { last = std::max(last, numberOf(name)); });
   if (maxFiles > 0) {
      // The newest that exist stay; a copy named by a date may have the highest number of all.
      int64_t firstKept = last + 1;
      for (int32_t kept = 1; kept < maxFiles && firstKept > 0; ++kept) {
         int64_t next = 0;
         VisitNames(path, [&](const char* name) {
            const int64_t number = numberOf(name);
            next = number < firstKept ? std::max(next, number) : next;
         });
         firstKept = next;
      }
      char old[PATH_MAX];
      VisitNames(path, [&](const char* name) {
         const int64_t number = numberOf(name);
         if (number > 0 && number < firstKept) {
            snprintf(old, sizeof old, "%s/%s", directory, name);
            unlink(old);
         }
      });
   }
   for (int32_t attempt = 0; attempt < 100; ++attempt) {
      if (!fits(snprintf(path, sizeof path, "%s/%s%lld%s", directory, prefix,
                         static_cast<long long>(++last), extension))) {
         Fail(kErrorFilenameTooLong);
         return -1;
      }
      const int descriptor = open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
      if (descriptor >= 0 || errno != EEXIST) {
         return descriptor >= 0 ? descriptor : (FailFromErrno(), -1);
      }
   }
   Fail(kErrorFileExists);
   return -1;
}

bool WriteCoreFile(int32_t descriptor) {
   static std::atomic_flag writing;
   if (kSanitized || writing.test_and_set()) {
      RemoveOpenFile(descriptor);
      return Fail(kSanitized ? kErrorNotSupported : kErrorSharingViolation);
   }
   fchmod(descriptor, 0600);
   const Errno error = WriteProcess(descriptor);
   writing.clear();
   if (error) {
      RemoveOpenFile(descriptor);
      return Fail(ErrorFromErrno(error));
   }
   return true;
}

}  // namespace Tarvex::Platform
