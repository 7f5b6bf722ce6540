#include "tarvex/pool/work_scope.h"

#include "tarvex/core/constants.h"
#include "tarvex/core/logger.h"
#include "tarvex/lib/ssl/error_queue.h"
#include "tarvex/pool/pool_thread.h"
#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

WorkScope::WorkScope(const WorkItem& item) : _savedOpId(Service::GetLogContext(kOpId)) {
   Ssl::ClearErrorQueue();
   poolThread.currentWorkQueue = item.queue.Get();
   if (item.opId != _savedOpId) {
      Service::SetLogContext(kOpId, item.opId);
   }
}

WorkScope::~WorkScope() {
   // The item may have set an id of its own.
   if (Service::GetLogContext(kOpId) != _savedOpId) {
      Service::SetLogContext(kOpId, _savedOpId);
   }
   poolThread.currentWorkQueue = nullptr;
}

}  // namespace Tarvex::System
