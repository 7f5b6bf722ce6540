#include "tarvex/system/fault_report.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "tarvex/core/logger.h"
#include "tarvex/system/exit.h"

namespace Tarvex::System {

namespace {

constinit std::atomic<FaultSettings> settings{FaultSettings{}};

struct FaultName {
   uint32_t code;
   const char* name;
   bool endsProcess;
};

FaultName FindName(uint32_t code) {
   static constexpr FaultName kNames[] = {
         {Platform::kFaultAccessViolation, "Access Violation", true},
         {Platform::kFaultPageError, "Page error", true},
         {Platform::kFaultDivideByZero, "Divide by zero", true},
         {Platform::kFaultIntegerOverflow, "Integer operation overflow", true},
         {Platform::kFaultStackOverflow, "Stack overflow", true},
         {Platform::kFaultAbort, "Abort", true},
         {Platform::kFaultBreakpoint, "Breakpoint reached", false},
   };
   for (const FaultName& known : kNames) {
      if (known.code == code) {
         return known;
      }
   }
   return {code, "Unknown exception", GetFaultSettings().panicOnUnknown};
}

const char* AccessName(Platform::FaultAccess access) {
   switch (access) {
      case Platform::kFaultRead:
         return "Read";
      case Platform::kFaultWrite:
         return "Write";
      default:
         return "Data execution";
   }
}

// Text in a fixed place: the fault may have come in the midst of an allocation.
class Report {
public:
   __attribute__((format(printf, 2, 3))) void Add(const char* format, ...) {
      va_list arguments;
      va_start(arguments, format);
      const int length = vsnprintf(_text + _length, sizeof _text - _length, format, arguments);
      va_end(arguments);
      _length = std::min(_length + std::max(length, 0), sizeof _text - 1);
   }
   const char* Text() const { return _text; }

private:
   char _text[1024] = "";
   size_t _length = 0;
};

void Describe(Report& report, const Platform::Fault& fault, const char* name) {
   report.Add("Win32 exception: %s (%#08x)\n", name, fault.code);
   if (fault.hasAddress) {
      report.Add("   %s (%u) at address %016lx\n", AccessName(fault.access), fault.access,
                 fault.address);
   }
   if (fault.hasRegisters) {
      report.Add("   rip: %016lx rsp: %016lx rbp: %016lx\n", fault.rip, fault.rsp, fault.rbp);
      report.Add("   rax: %016lx rbx: %016lx rcx: %016lx\n", fault.rax, fault.rbx, fault.rcx);
      report.Add("   rdx: %016lx rdi: %016lx rsi: %016lx\n", fault.rdx, fault.rdi, fault.rsi);
      report.Add("   r8:  %016lx r9:  %016lx r10: %016lx\n", fault.r8, fault.r9, fault.r10);
      report.Add("   r11: %016lx r12: %016lx r13: %016lx\n", fault.r11, fault.r12, fault.r13);
      report.Add("   r14: %016lx r15: %016lx\n", fault.r14, fault.r15);
   }
}

}  // namespace

void SetFaultSettings(const FaultSettings& changed) {
   settings = changed;
}

FaultSettings GetFaultSettings() {
   return settings;
}

void ReportFault(const Platform::Fault& fault) {
   const FaultName name = FindName(fault.code);
   Report report;
   Describe(report, fault, name.name);
   if (!name.endsProcess && fault.canGoOn) {
      Service::LogDefault(Service::Logger::kError, "%1", report.Text());
      return;
   }
   switch (GetFaultSettings().termination) {
      case FaultTermination::kUnhandledExceptionFilter:
         Platform::PassFaultOn(fault);
         break;
      case FaultTermination::kDebugBreak:
         Platform::BreakIntoDebugger();
         return;
      default:
         break;
   }
   PanicExit(report.Text());
}

}  // namespace Tarvex::System
