#pragma once

#include "tarvex/core/exception.h"

namespace Tarvex {

// For calls that would be for nothing without their callback: InvalidArgumentException for an empty
// one. Called later, on a worker, it would end the process without a trace of who has given it.
// Where something else happens, too, an empty callback means that nobody wants to hear of it.
template <typename Callback>
void CheckCallback(const Callback& callback) {
   if (!callback) {
      throw InvalidArgumentException("The callback is empty");
   }
}

}  // namespace Tarvex
