/*
 * Implements the binder that callers reach through the current pool. The three Bind methods differ
 * only in the handler's signature and share one template, which picks the queue and lets
 * BindToQueue make the work item at once, on the binding thread.
 */
#include "tarvex/pool/work_binder.h"

#include <memory>

#include "tarvex/pool/thread_pool_fair.h"

namespace Tarvex::System {

namespace {

// The published handlers are copied like functions, so what serves one operation is shared.
template <typename... Arguments>
auto Bind(uint32_t target, WorkQueue* queue, const std::function<void(Arguments...)>& handler) {
   Ref<WorkQueue> destination(queue);
   if (target == ThreadPoolWorkBinder::kCompletionQueue) {
      queue->GetCompletionQueue(destination);
   }
   // std::function must be copyable, but the bound function owns its item and is not. Copies
   // therefore share one through the pointer, and a call through one copy uses it up for all.
   return std::function<void(Arguments...)>(
         [bound = std::make_shared<UniqueFunction<void(Arguments...)>>(BindToQueue<Arguments...>(
                destination.Get(), handler))](Arguments... arguments) { (*bound)(arguments...); });
}

}  // namespace

boost::asio::io_context& ThreadPoolFairWorkBinder::GetIoService() {
   // Without the qualifier the name would find this method itself and recurse without end.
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
