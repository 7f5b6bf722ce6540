/*
 * Waits for descriptors with ppoll, and makes event descriptors that can wake such a wait.
 * WaitForDescriptors copies the list into pollfd entries and writes the answers back into it.
 */
#include "tarvex/platform/wait.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "tarvex/platform/deadline.h"
#include "tarvex/platform/error.h"

namespace Tarvex::Platform {

int32_t WaitForDescriptors(Watched* watched, int32_t count, std::chrono::microseconds timeout) {
   using namespace std::chrono;
   std::vector<pollfd> entries(count);
   for (int32_t i = 0; i < count; ++i) {
      if (watched[i].descriptor < 0) {  // the system would take no notice of it
         Fail(kErrorInvalidHandle);
         return -1;
      }
      entries[i].fd = watched[i].descriptor;
      entries[i].events = watched[i].forWriting ? POLLOUT : POLLIN;
   }
   // Fixed once, so that signals interrupting the wait do not prolong it.
   const Deadline deadline(timeout);
   int found;
   do {
      const microseconds left = deadline.GetLeft();
      // 2,500,000 microseconds become 2 seconds and 500,000,000 nanoseconds.
      const timespec limit{duration_cast<seconds>(left).count(),
                           nanoseconds(left % seconds(1)).count()};
      found = ppoll(entries.data(), entries.size(), left < left.zero() ? nullptr : &limit, nullptr);
   } while (found < 0 && errno == EINTR);
   if (found < 0) {
      FailFromErrno();
      return -1;
   }
   for (int32_t i = 0; i < count; ++i) {
      // ppoll counts a closed descriptor as found, so it has to be sorted out here.
      if (entries[i].revents & POLLNVAL) {
         Fail(kErrorInvalidHandle);
         return -1;
      }
      // Errors and hang-ups are reported without being asked for, and count as ready.
      watched[i].ready = entries[i].revents != 0;
   }
   return found;
}

int32_t CreateEventDescriptor() {
   const int descriptor = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
   if (descriptor < 0) {
      FailFromErrno();
   }
   return descriptor;
}

// Both may find the event as they would leave it, which is no failure.

bool SignalEventDescriptor(int32_t descriptor) {
   const uint64_t one = 1;
   // EAGAIN means that the counter is full, so the descriptor can be read already.
   return write(descriptor, &one, sizeof one) == sizeof one || errno == EAGAIN || FailFromErrno();
}

bool ClearEventDescriptor(int32_t descriptor) {
   // One read takes the whole count, however many signals made it up; EAGAIN means that it was
   // zero.
   uint64_t count;
   return read(descriptor, &count, sizeof count) == sizeof count || errno == EAGAIN ||
          FailFromErrno();
}

}  // namespace Tarvex::Platform
