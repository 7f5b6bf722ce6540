#include "tarvex/platform/fault.h"

#include <signal.h>
#include <sys/mman.h>
#include <ucontext.h>

#include <atomic>
#include <cerrno>
#include <mutex>

#include "tarvex/platform/stack.h"

namespace Tarvex::Platform {

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kSanitized = true;
#else
constexpr bool kSanitized = false;
#endif

constexpr int kSignals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGABRT};

constinit std::atomic<FaultHandler> faultHandler{nullptr};
struct sigaction previousActions[NSIG];
thread_local constinit bool wantsFaults = false;
constinit std::atomic<bool> allWantFaults{false};

struct Signal {
   int number;
   siginfo_t* info;
   void* context;
};

uint32_t CodeOf(const Signal& signal) {
   switch (signal.number) {
      case SIGSEGV:
         return IsBelowStack(signal.info->si_addr) ? kFaultStackOverflow : kFaultAccessViolation;
      case SIGBUS:
         return kFaultPageError;
      case SIGFPE:
         return signal.info->si_code == FPE_INTDIV   ? kFaultDivideByZero
                : signal.info->si_code == FPE_INTOVF ? kFaultIntegerOverflow
                                                     : kFaultFloatingPoint;
      case SIGTRAP:
         return kFaultBreakpoint;
      case SIGABRT:
         return kFaultAbort;
      default:
         return kFaultIllegalInstruction;
   }
}

bool HasPreviousHandler(int number) {
   const struct sigaction& previous = previousActions[number];
   return previous.sa_flags & SA_SIGINFO ||
          (previous.sa_handler != SIG_DFL && previous.sa_handler != SIG_IGN);
}

Fault Describe(const Signal& signal) {
   Fault fault{};
   fault.code = CodeOf(signal);
   fault.canGoOn = signal.number == SIGTRAP || HasPreviousHandler(signal.number);
   fault.signal = &signal;
#if defined(__x86_64__)
   const auto& registers = static_cast<const ucontext_t*>(signal.context)->uc_mcontext.gregs;
   const auto get = [&registers](int index) { return static_cast<uint64_t>(registers[index]); };
   fault.hasRegisters = true;
   fault.rip = get(REG_RIP);
   fault.rsp = get(REG_RSP);
   fault.rbp = get(REG_RBP);
   fault.rax = get(REG_RAX);
   fault.rbx = get(REG_RBX);
   fault.rcx = get(REG_RCX);
   fault.rdx = get(REG_RDX);
   fault.rdi = get(REG_RDI);
   fault.rsi = get(REG_RSI);
   fault.r8 = get(REG_R8);
   fault.r9 = get(REG_R9);
   fault.r10 = get(REG_R10);
   fault.r11 = get(REG_R11);
   fault.r12 = get(REG_R12);
   fault.r13 = get(REG_R13);
   fault.r14 = get(REG_R14);
   fault.r15 = get(REG_R15);
   constexpr uint64_t kWriteBit = 1 << 1, kFetchBit = 1 << 4;  // of the page fault's error code
   fault.hasAddress = signal.number == SIGSEGV || signal.number == SIGBUS;
   fault.address = reinterpret_cast<uint64_t>(signal.info->si_addr);
   fault.access = get(REG_ERR) & kFetchBit   ? kFaultExecute
                  : get(REG_ERR) & kWriteBit ? kFaultWrite
                                             : kFaultRead;
#endif
   return fault;
}

void CallPreviousHandler(const Signal& signal) {
   const struct sigaction& previous = previousActions[signal.number];
   if (previous.sa_flags & SA_SIGINFO) {
      previous.sa_sigaction(signal.number, signal.info, signal.context);
   } else {
      previous.sa_handler(signal.number);
   }
}

void OnSignal(int number, siginfo_t* info, void* context) {
   const int error = errno;
   const Signal signal{number, info, context};
   const bool isWanted = wantsFaults || (allWantFaults && !HasPreviousHandler(number));
   if (isWanted) {
      faultHandler.load()(Describe(signal));
   }
   if (HasPreviousHandler(number)) {
      CallPreviousHandler(signal);
   } else if (!isWanted || number != SIGTRAP) {
      // Ends the process the system's way: the instruction runs again, or the signal comes again
      // when somebody has sent it.
      struct sigaction usual {};
      sigaction(number, &usual, nullptr);
      if (info->si_code <= 0 || number == SIGTRAP) {
         raise(number);
      }
   }
   errno = error;
}

// The stack on which a thread's faults are handled: its own may be what has run out. Writing a
// panic down takes more room than the usual size for such a stack.
class FaultStack {
public:
   FaultStack() {
      _memory = mmap(nullptr, kSize, PROT_READ | PROT_WRITE,
                     MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
      if (_memory != MAP_FAILED) {
         stack_t stack{};
         stack.ss_sp = _memory;
         stack.ss_size = kSize;
         sigaltstack(&stack, nullptr);
      }
   }
   FaultStack(const FaultStack&) = delete;
   FaultStack& operator=(const FaultStack&) = delete;
   ~FaultStack() {
      if (_memory != MAP_FAILED) {
         stack_t none{};
         none.ss_flags = SS_DISABLE;
         sigaltstack(&none, nullptr);
         munmap(_memory, kSize);
      }
   }

private:
   static constexpr size_t kSize = 512 * 1024;  // of which only what is used takes memory

   void* _memory;
};

}  // namespace

void SetFaultHandler(FaultHandler handler) {
   if (kSanitized) {
      return;
   }
   faultHandler = handler;
   static std::once_flag installed;
   std::call_once(installed, [] {
      struct sigaction action {};
      action.sa_sigaction = OnSignal;
      // A fault within the handling of one is handled as well.
      action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
      for (int number : kSignals) {
         sigaction(number, nullptr, &previousActions[number]);
         sigaction(number, &action, nullptr);
      }
   });
}

void HandleFaultsOfThisThread() {
   if (faultHandler.load()) {
      wantsFaults = true;  // also those of the preparations
      static thread_local const FaultStack stack;
      PrepareStackCapture();
   }
}

void HandleFaultsOfAllThreads() {
   allWantFaults = faultHandler.load() != nullptr;
}

void PassFaultOn(const Fault& fault) {
   const auto& signal = *static_cast<const Signal*>(fault.signal);
   if (HasPreviousHandler(signal.number)) {
      CallPreviousHandler(signal);
   }
}

void BreakIntoDebugger() {
   struct sigaction usual {};
   sigaction(SIGTRAP, &usual, nullptr);
   raise(SIGTRAP);
}

}  // namespace Tarvex::Platform
