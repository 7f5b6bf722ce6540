/*
 * Takes clients from a listening socket by starting each accept from the callback of the one
 * before, for as long as OnAccepted returns true. A failure, whether thrown by AsyncAccept or
 * handed to its callback, goes through Fail, which ends the loop or schedules AcceptNext again.
 * Callbacks and retries hold references to the loop, so it lives as long as one is outstanding.
 */
#include "tarvex/stream/accept_loop.h"

#include <memory>

#include "tarvex/core/op_id_scope.h"
#include "tarvex/core/process_pool.h"

namespace Tarvex::System {

void AcceptLoop::AcceptNext(ServerSocket* socket, int64_t retryDelay) {
   const Service::OpIdScope nobodys;  // clients have nothing to do with who starts the service
   const auto hasFailed = std::make_shared<bool>(false);
   try {
      socket->AsyncAccept(
            [self = Ref<AcceptLoop>(this), kept = Ref<ServerSocket>(socket), retryDelay, hasFailed](
                  ServerSocket*, Exception* error) {
               if (error) {
                  *hasFailed = true;
                  self->Fail(kept.Get(), retryDelay, *error);
                  return;
               }
               if (self->OnAccepted()) {
                  self->AcceptNext(kept.Get(), retryDelay);
               }
            },
            [self = Ref<AcceptLoop>(this), hasFailed](Stream* stream, Exception* error) {
               // After a failed accept this callback stays silent, since OnReady may only follow
               // an OnAccepted.
               if (!*hasFailed) {
                  self->OnReady(stream, error);
               }
            });
   } catch (const Exception& error) {
      Fail(socket, retryDelay, error);
   }
}

void AcceptLoop::Fail(ServerSocket* socket, int64_t retryDelay, const Exception& error) {
   const bool isFinal = dynamic_cast<const CanceledException*>(&error) ||
                        dynamic_cast<const InvalidStateException*>(&error) ||
                        dynamic_cast<const InProgressException*>(&error);
   // A final failure is told without asking _failureLine, which might hold it back.
   if (isFinal || _failureLine.IsDue()) {
      OnAcceptFailed(error, isFinal);
   }
   if (isFinal) {
      return;
   }
   // The loop does not keep this handle, so it never calls a retry off.
   Ref<ScheduledItem> item;
   GetProcessPool()->ScheduleIoAfter(
         [self = Ref<AcceptLoop>(this), kept = Ref<ServerSocket>(socket),
          retryDelay](ScheduledItem*) { self->AcceptNext(kept.Get(), retryDelay); },
         retryDelay, item);
}

}  // namespace Tarvex::System
