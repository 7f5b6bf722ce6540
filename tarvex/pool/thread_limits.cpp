/*
 * Rejects a change of thread limits that lowers a maximum or puts a minimum above its maximum.
 */
#include "tarvex/pool/thread_limits.h"

#include "tarvex/core/print_formatter.h"

namespace Tarvex::System {

void CheckThreadLimits(const ThreadLimits& current, const ThreadLimits& requested) {
   const auto check = [](const char* name, int32_t currentMax, int32_t min, int32_t max) {
      // Compared with the current maximum first, so a request that breaks both rules reports the
      // reduction. Minimums may fall.
      if (max < currentMax) {
         throw InvalidArgumentException(
               ASPrint("Reducing %1Max from %2 to %3 is not supported.", name, currentMax, max));
      }
      if (min > max) {
         throw InvalidArgumentException(
               ASPrint("%1Min %2 is greater than %1Max %3", name, min, max));
      }
   };
   check("Task", current.TaskMax, requested.TaskMin, requested.TaskMax);
   check("Io", current.IoMax, requested.IoMin, requested.IoMax);
}

}  // namespace Tarvex::System
