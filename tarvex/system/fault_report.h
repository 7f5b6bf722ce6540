#pragma once

#include <cstddef>

#include "tarvex/platform/fault.h"

namespace Tarvex::System {

// How a fault that ends the process does so.
enum class FaultTermination {
   kPanicExit,
   kUnhandledExceptionFilter,  // gives it to the host's own handler first
   kDebugBreak,
};

// Of the whole process; the last pool that is configured decides.
struct FaultSettings {
   // Faults without a name in the report are panics even if the host has a handler for them.
   bool panicOnUnknown = false;
   FaultTermination termination = FaultTermination::kPanicExit;
};

void SetFaultSettings(const FaultSettings& settings);
FaultSettings GetFaultSettings();

// Makes a fault of a pool thread a panic with a readable text, or logs it when the process can go
// on.
void ReportFault(const Platform::Fault& fault);

}  // namespace Tarvex::System
