#pragma once

#include "tarvex/core/functor.h"

namespace Tarvex {

// Calls a host's code whose failure must not stop the caller. What it throws is logged as an error:
// "WHAT failed: ...".
void CallGuarded(const char* what, const Functor<void>& function);

}  // namespace Tarvex
