#include "tarvex/pool/work_binder.h"

#include <memory>
#include <tuple>

#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

namespace {

struct ItemFreer {
   void operator()(WorkItem* item) const { FreeWorkItem(item); }
};

// The item is made when the operation starts, so that its completion on the I/O thread only fills
// it. Dropped without a call, as by a service that ends, it frees the item.
template <typename... Arguments>
auto Bind(uint32_t target, WorkQueue* queue, const std::function<void(Arguments...)>& handler) {
   Ref<WorkQueue> destination(queue);
   if (target == ThreadPoolWorkBinder::kCompletionQueue) {
      queue->GetCompletionQueue(destination);
   }
   WorkItem* item = nullptr;
   destination->CreateItem(item);
   return std::function<void(Arguments...)>(
         [item = std::shared_ptr<std::unique_ptr<WorkItem, ItemFreer>>(
                new std::unique_ptr<WorkItem, ItemFreer>(item)),
          handler](Arguments... arguments) {
            WorkItem* filled = item->release();
            filled->callback = [handler, values = std::tuple<std::decay_t<Arguments>...>(
                                               arguments...)] { std::apply(handler, values); };
            PostToItsQueue(filled);
         });
}

}  // namespace

boost::asio::io_context& ThreadPoolFairWorkBinder::GetIoService() {
   return System::GetIoService();
}

ThreadPoolWorkBinder::ErrorHandler ThreadPoolFairWorkBinder::BindErrorHandler(
      uint32_t target, WorkQueue* queue, const ErrorHandler& handler) {
   return Bind(target, queue, handler);
}

ThreadPoolWorkBinder::TransferHandler ThreadPoolFairWorkBinder::BindTransferHandler(
      uint32_t target, WorkQueue* queue, const TransferHandler& handler) {
   return Bind(target, queue, handler);
}

ThreadPoolWorkBinder::ResolveHandler ThreadPoolFairWorkBinder::BindResolveHandler(
      uint32_t target, WorkQueue* queue, const ResolveHandler& handler) {
   return Bind(target, queue, handler);
}

ThreadPoolWorkBinder* GetWorkBinder() {
   return ThreadPoolFair::GetCurrent()->GetWorkBinder();
}

boost::asio::io_context& GetIoService() {
   return ThreadPoolFair::GetCurrent()->GetIoContext();
}

}  // namespace Tarvex::System
