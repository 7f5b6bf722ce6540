// Stand-ins for functions whose folders are still being written; each gives way to the real one.
#include <cstdlib>

#include "tarvex/lib/log/panic.h"
#include "tarvex/system/exit.h"

#define WEAK __attribute__((weak))

WEAK void Tarvex::PanicExit(const char* message) {
   Panic("%s\n", message);
}

namespace Tarvex::System {

WEAK void TerminateAfterExitHook() {
   _Exit(255);
}

}  // namespace Tarvex::System
