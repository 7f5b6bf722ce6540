#pragma once

#include <deque>
#include <vector>

#include "tarvex/core/rare_line.h"
#include "tarvex/core/stream.h"
#include "tarvex/core/weak_link.h"
#include "tarvex/stream/address_resolver.h"

namespace Tarvex::System {

class CompletionWaiter;

// Listens on every address of a name and hands out one connection for each accept request. A
// request arms all addresses; what arrives beyond it waits for the next one. A server that its
// owner releases stops to listen, unless a request is pending: that one holds it until Close.
class GenericServerSocket : public WeakLinkableImpl<LockableObjectImpl> {
public:
   // The stream is null when there is an exception.
   using AcceptCallback = Functor<void, GenericServerSocket*, Exception*, Stream*>;

   // Its streams belong to the calling thread's current work queue.
   GenericServerSocket();

   void Bind(SocketAddressResolver* resolver);
   // The callback runs as a work item, exactly once.
   void AsyncAccept(const AcceptCallback& callback);
   // Waits for it.
   void Accept(Ref<Stream>& out);
   void Close();
   std::string ToString() const override;

protected:
   class Acceptor;

   ~GenericServerSocket() override;

   virtual void CreateStream(StreamIoObject* object, WorkQueue* queue, Ref<Stream>& out);
   // In the order of their addresses.
   std::vector<Ref<Acceptor>> GetAcceptors() const;

private:
   struct Result {
      boost::system::error_code error;
      Ref<Stream> stream;
   };
   struct Request {
      AcceptCallback callback;  // holds the server; empty when there is no request
      // Of Accept, where a thread waits that may hold what all workers want: so it is answered at
      // once, on whatever thread. Others are answered by a work item.
      const CompletionWaiter* waiter = nullptr;
   };

   // Returns why it is refused.
   std::unique_ptr<Exception> BeginAccept(Request request);
   // False when the request has been answered.
   bool Withdraw(const CompletionWaiter* waiter);
   void AcceptCompleted(const boost::system::error_code& error, StreamSocketObject* socket);
   // Gives the result to the pending request, or keeps it for the next.
   void Deliver(Result result, WorkQueue* queue);
   void Answer(Request request, WorkQueue* queue, std::unique_ptr<Exception> error, Stream* stream);
   WorkQueue* GetIoQueue() const;

   const Ref<WorkQueue> _streamQueue;
   std::vector<Ref<Acceptor>> _acceptors TARVEX_GUARDED_BY(this);
   Request _request TARVEX_GUARDED_BY(this);
   std::deque<Result> _readyResults TARVEX_GUARDED_BY(this);
   bool _closed TARVEX_GUARDED_BY(this) = false;
};

// One address of the server. Holds its server only weakly.
class GenericServerSocket::Acceptor : public LockableObjectImpl {
public:
   // Accepts on the step queue, since a thread may wait for it.
   Acceptor(SocketAcceptorObject* object, SocketAddressResolver::SocketFactory factory,
            int32_t familyRank, WorkQueue* stepQueue);

   SocketAcceptorObject* GetObject() const { return _object.Get(); }
   int32_t GetFamilyRank() const { return _familyRank; }
   // Does nothing while an accept is in progress.
   void Start(GenericServerSocket* owner);
   std::string ToString() const override { return _object->ToString(); }

private:
   void Completed(const boost::system::error_code& error);

   const Ref<SocketAcceptorObject> _object;
   const SocketAddressResolver::SocketFactory _socketFactory;
   const int32_t _familyRank;
   const Ref<WorkQueue> _stepQueue;
   // Of the accept in progress; null when there is none.
   Ref<WeakLink> _owner TARVEX_GUARDED_BY(this);
   Ref<StreamSocketObject> _pendingSocket TARVEX_GUARDED_BY(this);
   Service::RareLine _failureLine;
};

}  // namespace Tarvex::System
