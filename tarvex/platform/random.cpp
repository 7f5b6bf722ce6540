/*
 * Fills a buffer from getrandom, which may deliver fewer bytes than asked or be interrupted by a
 * signal; the loop then goes on where it stopped.
 */
#include "tarvex/platform/random.h"

#include <sys/random.h>

#include <cerrno>

#include "tarvex/platform/error.h"

namespace Tarvex::Platform {

bool FillRandom(void* buffer, size_t size) {
   auto* next = static_cast<char*>(buffer);
   while (size > 0) {
      const ssize_t count = getrandom(next, size, 0);
      if (count < 0) {
         if (errno == EINTR) {
            continue;
         }
         return FailFromErrno();
      }
      next += count;
      size -= count;
   }
   return true;
}

}  // namespace Tarvex::Platform
