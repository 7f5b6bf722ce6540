#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <cstdint>
#include <functional>
#include <tuple>

#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

// Turns completions of the I/O service, which come on I/O threads, into work items: wraps a handler
// so that, when the service calls it, the handler is posted to a queue. A wrapped handler serves
// one operation. It carries the operation id of the thread that bound it.
class ThreadPoolWorkBinder : public virtual Object {
public:
   using ErrorHandler = std::function<void(const boost::system::error_code&)>;
   using TransferHandler = std::function<void(const boost::system::error_code&, uint64_t)>;
   using ResolveHandler = std::function<void(const boost::system::error_code&,
                                             boost::asio::ip::tcp::resolver::results_type)>;

   // What a handler is bound to: the given queue itself, or its completion queue.
   static constexpr uint32_t kQueueItself = 0;
   static constexpr uint32_t kCompletionQueue = 1;

   virtual boost::asio::io_context& GetIoService() = 0;
   virtual ErrorHandler BindErrorHandler(uint32_t target, WorkQueue* queue,
                                         const ErrorHandler& handler) = 0;
   virtual TransferHandler BindTransferHandler(uint32_t target, WorkQueue* queue,
                                               const TransferHandler& handler) = 0;
   virtual ResolveHandler BindResolveHandler(uint32_t target, WorkQueue* queue,
                                             const ResolveHandler& handler) = 0;

   ErrorHandler BindErrorHandler(WorkQueue* queue, const ErrorHandler& handler) {
      return BindErrorHandler(kQueueItself, queue, handler);
   }
   TransferHandler BindTransferHandler(WorkQueue* queue, const TransferHandler& handler) {
      return BindTransferHandler(kQueueItself, queue, handler);
   }
};

class ThreadPoolFairWorkBinder : public ObjectImpl, public virtual ThreadPoolWorkBinder {
public:
   using ThreadPoolWorkBinder::BindErrorHandler;
   using ThreadPoolWorkBinder::BindTransferHandler;

   boost::asio::io_context& GetIoService() override;
   ErrorHandler BindErrorHandler(uint32_t target, WorkQueue* queue,
                                 const ErrorHandler& handler) override;
   TransferHandler BindTransferHandler(uint32_t target, WorkQueue* queue,
                                       const TransferHandler& handler) override;
   ResolveHandler BindResolveHandler(uint32_t target, WorkQueue* queue,
                                     const ResolveHandler& handler) override;
};

// Of the calling thread's pool, or the application's for a thread that has none.
// WrongThreadException when there is no pool.
ThreadPoolWorkBinder* GetWorkBinder();
boost::asio::io_context& GetIoService();

// What the binder does, for use within the library: what is bound serves one operation and is never
// copied. The item is made now, so that the completion only fills it; dropped without a call, as by
// a service that ends, it is freed.
template <typename... Arguments, typename Handler>
UniqueFunction<void(Arguments...)> BindToQueue(WorkQueue* queue, Handler handler) {
   return [item = PreparedItem(queue),
           handler = std::move(handler)](Arguments... arguments) mutable {
      item.Fill([handler = std::move(handler),
                 values = std::tuple<std::decay_t<Arguments>...>(std::forward<Arguments>(
                       arguments)...)]() mutable { std::apply(handler, std::move(values)); });
      item.Post();
   };
}

}  // namespace Tarvex::System
