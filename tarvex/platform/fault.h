#pragma once

#include <cstdint>

// Faults of the processor, such as access to memory that is not there, and aborts, on the threads
// that ask for them.
namespace Tarvex::Platform {

// The service model's numbers for them.
enum FaultCode : uint32_t {
   kFaultAbort = 0x40000015,  // also by the C library, which has found a broken heap, say
   kFaultBreakpoint = 0x80000003,
   kFaultAccessViolation = 0xC0000005,
   kFaultPageError = 0xC0000006,
   kFaultIllegalInstruction = 0xC000001D,
   kFaultFloatingPoint = 0xC0000090,
   kFaultDivideByZero = 0xC0000094,
   kFaultIntegerOverflow = 0xC0000095,
   kFaultStackOverflow = 0xC00000FD,
};

enum FaultAccess : uint32_t { kFaultRead = 0, kFaultWrite = 1, kFaultExecute = 8 };

struct Fault {
   uint32_t code;
   bool canGoOn;     // behind a breakpoint, or with a handler that the host had installed before
   bool hasAddress;  // the two below are known
   FaultAccess access;
   uint64_t address;
   bool hasRegisters;
   uint64_t rip, rsp, rbp, rax, rbx, rcx, rdx, rdi, rsi, r8, r9, r10, r11, r12, r13, r14, r15;
   const void* signal;  // for PassFaultOn
};

// Runs on the thread that has the fault, on a stack of its own, in the midst of anything: memory
// may be half allocated and any lock held. When it returns, a thread goes on behind a breakpoint,
// and any other fault takes the course that it would have taken without it.
using FaultHandler = void (*)(const Fault& fault);

// Sets the process's handler. Does nothing in a build with sanitizers, which report faults
// themselves.
void SetFaultHandler(FaultHandler handler);

// From now on the calling thread's faults go to that handler. Those of other threads go where they
// went before it was set.
void HandleFaultsOfThisThread();

// The same for all threads, except for faults that the host has a handler for. For a process that
// is ending, which a fault of the system's own course would cut short.
void HandleFaultsOfAllThreads();

// Runs a function that may fault, for the handler of a fault that needs to look at broken memory.
// False when a fault has cut it short: what it held then is not given back.
bool RunDespiteFaults(void (*function)(void*), void* data);

// The stack of the fault that the calling thread handles, from where the fault has happened; for
// other threads, the caller's. Addresses as UnwindStack has them. Where the program had jumped to
// what is no code, the stack begins with the caller, and where a return address was overwritten,
// with the functions whose traces lie around it. Needs no memory.
int32_t UnwindFault(void** frames, int32_t limit);

// Gives the fault to the handler that the host had installed before, if any.
void PassFaultOn(const Fault& fault);

// Stops in an attached debugger; ends the process when there is none.
void BreakIntoDebugger();

}  // namespace Tarvex::Platform
