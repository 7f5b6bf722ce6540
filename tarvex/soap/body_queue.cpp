/*
 * Makes the queue for large bodies on first use, and functions that post work to a queue under the
 * id that GetOpId gave when they were made.
 */
#include "tarvex/soap/body_queue.h"

#include "tarvex/core/op_id_scope.h"
#include "tarvex/core/process_pool.h"

namespace Tarvex::Soap {

System::WorkQueue* GetBodyQueue() {
   // Never released: requests may run until the process ends.
   static System::WorkQueue* const queue = [] {
      Ref<System::WorkQueue> created;
      System::GetProcessPool()->CreateSerialWorkQueue({"tarvexSoapBodyQueue", 8, "", 1}, created);
      // Keeps the queue alive when created goes out of scope.
      created->IncRef();
      return created.Get();
   }();
   return queue;
}

std::function<void()> MakeWaiting(System::WorkQueue* queue, const std::function<void()>& work) {
   return [queue, work, opId = Service::GetOpId()] {
      const Service::OpIdScope scope(opId);
      queue->Post(work);
   };
}

}  // namespace Tarvex::Soap
