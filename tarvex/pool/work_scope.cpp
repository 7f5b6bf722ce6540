#include "tarvex/pool/work_scope.h"

#include <atomic>

#include "tarvex/core/constants.h"
#include "tarvex/core/logger.h"
#include "tarvex/pool/pool_thread.h"
#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

namespace {

std::atomic<void (*)()> beforeItem{nullptr};

}  // namespace

void SetBeforeWorkItem(void (*function)()) {
   beforeItem = function;
}

WorkScope::WorkScope(const WorkItem& item) : _savedOpId(Service::GetLogContext(kOpId)) {
   if (const auto function = beforeItem.load(std::memory_order_relaxed)) {
      function();
   }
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
