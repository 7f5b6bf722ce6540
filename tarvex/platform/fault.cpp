#include "tarvex/platform/fault.h"

#include <dlfcn.h>
#include <setjmp.h>
#include <signal.h>
#include <sys/mman.h>
#include <ucontext.h>
#include <unwind.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <mutex>
#include <utility>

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

// Reached without a call that could allocate.
#define TARVEX_SIGNAL_SAFE __attribute__((tls_model("initial-exec")))
thread_local constinit const Signal* handledSignal TARVEX_SIGNAL_SAFE = nullptr;
thread_local constinit jmp_buf* wayOut TARVEX_SIGNAL_SAFE = nullptr;  // of RunDespiteFaults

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
   if (wayOut) {
      _longjmp(*wayOut, 1);
   }
   const int error = errno;
   const Signal signal{number, info, context};
   const Signal* const outerSignal = std::exchange(handledSignal, &signal);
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
   handledSignal = outerSignal;
   errno = error;
}

// --- Where a fault has happened ---

bool IsCode(uintptr_t address) {
   dl_find_object found;
   return _dl_find_object(reinterpret_cast<void*>(address), &found) == 0;
}

// Whether a call stands in front of the address.
bool IsReturnAddress(uintptr_t address) {
   if (!IsCode(address) || !IsCode(address - 7)) {
      return false;
   }
#if defined(__x86_64__)
   const auto* const code = reinterpret_cast<const uint8_t*>(address);
   const auto isIndirectCall = [code](int length) {
      return code[-length] == 0xFF && (code[1 - length] >> 3 & 7) == 2;
   };
   return code[-5] == 0xE8 || isIndirectCall(2) || isIndirectCall(3) || isIndirectCall(4) ||
          isIndirectCall(6) || isIndirectCall(7);
#else
   return true;
#endif
}

struct FaultStackSearch {
   const Signal* signal;
   void** frames;
   int32_t limit;
   int32_t count;

   void Add(uintptr_t returnAddress) {
      if (count < limit) {
         frames[count++] = reinterpret_cast<void*>(returnAddress);
      }
   }
};

// Leaves out the frames that handle the signal.
_Unwind_Reason_Code TakeFaultFrame(_Unwind_Context* context, void* data) {
   auto& search = *static_cast<FaultStackSearch*>(data);
   int isInterrupted = 0;
   const uintptr_t address = _Unwind_GetIPInfo(context, &isInterrupted);
   if (address == 0) {
      return _URC_END_OF_STACK;
   }
   if (isInterrupted && search.signal) {
      search.signal = nullptr;
      search.count = 0;
   }
   search.Add(address + (isInterrupted ? 1 : 0));
   return _URC_NO_REASON;
}

void FollowStack(void* data) {
   _Unwind_Backtrace(TakeFaultFrame, data);
}

#if defined(__x86_64__)
// A function has returned to an address that something had overwritten. What it had called has left
// return addresses into it below, and its callers' stand above.
void SearchAroundStackPointer(void* data) {
   constexpr int kBelow = 64, kAbove = 512;
   auto& search = *static_cast<FaultStackSearch*>(data);
   const auto& registers = static_cast<const ucontext_t*>(search.signal->context)->uc_mcontext;
   const auto* const top = reinterpret_cast<const uintptr_t*>(registers.gregs[REG_RSP]);
   for (int i = 2; i < kBelow && search.count == 0; ++i) {
      if (IsReturnAddress(top[-i])) {
         search.Add(top[-i]);
      }
   }
   for (int i = 0; i < kAbove; ++i) {
      if (IsReturnAddress(top[i])) {
         search.Add(top[i]);
      }
   }
}

void CheckTopOfStack(void* data) {
   const uintptr_t*& top = *static_cast<const uintptr_t**>(data);
   top = IsReturnAddress(*top) ? top : nullptr;
}

// Makes a context that has jumped to what is no code that of the caller, while it exists.
class CallTakenBack {
public:
   explicit CallTakenBack(const Signal* signal) {
      if (!signal) {
         return;
      }
      auto& registers = static_cast<ucontext_t*>(signal->context)->uc_mcontext.gregs;
      if (IsCode(registers[REG_RIP])) {
         return;
      }
      const auto* top = reinterpret_cast<const uintptr_t*>(registers[REG_RSP]);
      if (!RunDespiteFaults(CheckTopOfStack, &top) || !top) {
         _isLost = true;
         return;
      }
      _registers = registers;
      _address = registers[REG_RIP];
      registers[REG_RIP] = static_cast<greg_t>(*top - 1);  // in the call
      registers[REG_RSP] += sizeof *top;
   }
   CallTakenBack(const CallTakenBack&) = delete;
   CallTakenBack& operator=(const CallTakenBack&) = delete;
   ~CallTakenBack() {
      if (_registers) {
         _registers[REG_RIP] = _address;
         _registers[REG_RSP] -= sizeof(uintptr_t);
      }
   }

   // Whether nothing tells where the jump came from.
   bool IsLost() const { return _isLost; }

private:
   greg_t* _registers = nullptr;
   greg_t _address = 0;
   bool _isLost = false;
};
#endif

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
         // Refused to a thread that stands on it: a fault was handled by calling exit.
         if (sigaltstack(&none, nullptr) == 0) {
            munmap(_memory, kSize);
         }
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

// A jump may change what the compiler keeps in registers, so this function has no variables that
// change.
bool RunDespiteFaults(void (*function)(void*), void* data) {
   jmp_buf* const outerWay = wayOut;
   const Signal* const outerSignal = handledSignal;
   jmp_buf here;
   const bool isWhole = _setjmp(here) == 0;
   if (isWhole) {
      wayOut = &here;
      function(data);
   }
   wayOut = outerWay;
   handledSignal = outerSignal;
   return isWhole;
}

int32_t UnwindFault(void** frames, int32_t limit) {
   FaultStackSearch search{handledSignal, frames, limit, 0};
#if defined(__x86_64__)
   const CallTakenBack caller(handledSignal);
   if (caller.IsLost()) {
      RunDespiteFaults(SearchAroundStackPointer, &search);
      return search.count;
   }
#endif
   // What a broken stack leads to may not be readable.
   RunDespiteFaults(FollowStack, &search);
   return search.count;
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
