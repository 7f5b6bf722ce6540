#include "tarvex/pool/wait_mark.h"

#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/error.h"
#include "tarvex/pool/pool_thread.h"
#include "tarvex/pool/work_dispatcher.h"

namespace Tarvex {

using System::FairScheduler;
using System::poolThread;
using System::WaitMark;

// Long tasks keep their places: hosts limit with them how many commands or copies run at once.
bool BeginWait() {
   WaitMark* const mark = poolThread.waitMark;
   if (!mark || !mark->schedule || mark->IsSet() ||
       mark->schedule->level->GetLevel() >= FairScheduler::kLongTasks) {
      return false;
   }
   mark->dispatcher->BeginWait(*mark);
   return true;
}

void EndWait() {
   const int32_t error = Platform::GetLastError();  // why the wait has ended, perhaps
   poolThread.waitMark->dispatcher->EndWait(*poolThread.waitMark);
   Platform::SetLastError(error);
}

}  // namespace Tarvex
