/*
 * Marks the thread as running one item's queue, with that item's operation id, and unmarks it when
 * the scope ends.
 */
#include "tarvex/pool/work_scope.h"

#include "tarvex/lib/ssl/error_queue.h"
#include "tarvex/pool/pool_thread.h"
#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

WorkScope::WorkScope(const WorkItem& item) : _opId(item.opId) {
   Ssl::ClearErrorQueue();
   poolThread.currentWorkQueue = item.queue.Get();
}

WorkScope::~WorkScope() {
   poolThread.currentWorkQueue = nullptr;
}

}  // namespace Tarvex::System
