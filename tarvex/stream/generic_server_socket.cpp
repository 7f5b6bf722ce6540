/*
 * Listens on the addresses of a resolved name and pairs what they accept with one request at a
 * time. A request either takes a kept result or arms the acceptors; a completed accept goes from
 * its acceptor through AcceptCompleted to Deliver, which hands it to the pending request or keeps
 * it. The request, the kept results and the closed flag share the server's lock, and callbacks run
 * after it is released. Bind comes first, since a request arms just the acceptors that exist then.
 */
#include "tarvex/stream/generic_server_socket.h"

#include <boost/asio/error.hpp>

#include "tarvex/platform/error.h"
#include "tarvex/pool/completion_waiter.h"
#include "tarvex/pool/step_queue.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/pool/work_binder.h"
#include "tarvex/stream/error_codes.h"
#include "tarvex/stream/generic_stream.h"
#include "tarvex/stream/io_log.h"

namespace Tarvex::System {

using boost::system::error_code;
using Service::LogDefault;
using Service::Logger;
using Service::LogTo;

GenericServerSocket::Acceptor::Acceptor(SocketAcceptorObject* object,
                                        SocketAddressResolver::SocketFactory factory,
                                        int32_t familyRank, WorkQueue* stepQueue)
      : _object(object),
        _socketFactory(std::move(factory)),
        _familyRank(familyRank),
        _stepQueue(stepQueue) {}

// BeginAccept calls this under the server's lock, so the lock order is server, then acceptor.
// Completed therefore lets go of its own lock before it calls the server.
void GenericServerSocket::Acceptor::Start(GenericServerSocket* owner) {
   const Synchronized lock(this);
   // A pending socket marks an accept in progress, which then serves the new request as well. With
   // addresses A and B, a client on A answers the first request while B stays armed, so the second
   // request starts A alone.
   if (_pendingSocket) {
      return;
   }
   _socketFactory(_pendingSocket);
   owner->GetLink(_owner);
   LogTo(ioLog, Logger::kVerbose, "AsyncAccept;  %1", _object);
   _object->AsyncAccept(
         _pendingSocket.Get(),
         BindToQueue<const error_code&>(
               _stepQueue.Get(),
               [self = Ref<Acceptor>(this)](const error_code& error) { self->Completed(error); }));
}

void GenericServerSocket::Acceptor::Completed(const error_code& error) {
   Ref<StreamSocketObject> socket;
   Ref<WeakLink> link;
   {
      const Synchronized lock(this);
      // Emptied before the server hears of the result, so that a callback that accepts again finds
      // this acceptor free to start.
      socket.Swap(_pendingSocket);
      link.Swap(_owner);
   }
   if (error) {
      // Whoever accepts tries again all the time.
      const bool isClosed = error == MakeServiceError(Platform::kErrorOperationAborted);
      LogDefault(
            isClosed ? Logger::kVerbose : _failureLine.GetLevel(Logger::kWarning, Logger::kVerbose),
            "Failed to accept connection; %1, e: %2(%3)", _object, error.value(), error.message());
   }
   Ref<Object> owner;
   if (link->Resolve(owner)) {
      dynamic_cast<GenericServerSocket*>(owner.Get())->AcceptCompleted(error, socket.Get());
   }
}

GenericServerSocket::GenericServerSocket()
      : _streamQueue(ThreadPoolFair::GetCurrent()->GetCurrentWorkQueue()) {}

GenericServerSocket::~GenericServerSocket() {
   // No request can be pending here, since its callback holds a reference to the server. Kept
   // streams and the acceptors are left to close.
   GenericServerSocket::Close();
}

std::vector<Ref<GenericServerSocket::Acceptor>> GenericServerSocket::GetAcceptors() const {
   const Synchronized lock(this);
   return _acceptors;
}

// Works on a local list and swaps it in at the end, so a Bind that throws leaves the server
// unbound. The lock is held throughout, name lookup included: accepts and Close wait for that
// long.
void GenericServerSocket::Bind(SocketAddressResolver* resolver) {
   const Synchronized lock(this);
   if (!_acceptors.empty()) {
      throw AlreadyInitializedException();
   }
   LogTo(ioLog, Logger::kVerbose, "Resolve; %1", static_cast<const Object*>(resolver));
   WorkQueue* const stepQueue = GetStepQueue(ThreadPoolFair::GetOf(_streamQueue.Get()));
   std::vector<Ref<Acceptor>> acceptors;
   std::unique_ptr<Exception> skipped;
   try {
      resolver->Resolve();
      Ref<SocketAcceptorObject> object;
      SocketAddressResolver::SocketFactory factory;
      int32_t rank = 0;
      while (resolver->NextAcceptor(object, factory, rank)) {
         // Each address may fail by itself. On a host without IPv6, a name with an IPv4 and an
         // IPv6 address still gives one acceptor, and the failure in `skipped` is dropped.
         try {
            object->Open();
            LogTo(ioLog, Logger::kVerbose, "Opened; %1", object);
            LogTo(ioLog, Logger::kVerbose, "BindAndListen; %1", object);
            object->BindAndListen();
            acceptors.emplace_back(new Acceptor(object.Get(), factory, rank, stepQueue));
         } catch (const boost::system::system_error& error) {
            switch (error.code().value()) {
               case Platform::kErrorAddressInUse:
                  throw ResourceInUseException(object->ToString());
               // A host without one of the families may still have names for both.
               case Platform::kErrorAddressFamily:
               case Platform::kErrorAddressNotAvailable:
               case Platform::kErrorNetworkUnreachable:
                  MakeExceptionFromSystemError(error, skipped);
                  break;
               default:
                  throw;
            }
         }
      }
   } catch (const boost::system::system_error& error) {
      ThrowFromSystemError(error);
   }
   if (acceptors.empty()) {
      if (skipped) {
         skipped->Throw();
      }
      throw InvalidArgumentException(
            ASPrint("No endpoints found; %1", static_cast<const Object*>(resolver)));
   }
   _acceptors.swap(acceptors);
}

WorkQueue* GenericServerSocket::GetIoQueue() const {
   return ThreadPoolFair::GetOf(_streamQueue.Get())->GetIoQueue();
}

void GenericServerSocket::AsyncAccept(const AcceptCallback& callback) {
   const Ref<GenericServerSocket> self(this);
   const AcceptCallback holding = [self, callback](GenericServerSocket*, Exception* error,
                                                   Stream* stream) {
      callback(self.Get(), error, stream);
   };
   // The refusal, too, comes by a work item, so the callback doesn't run inside this call.
   if (auto refusal = BeginAccept({holding, nullptr})) {
      Answer({holding, nullptr}, GetIoQueue(), std::move(refusal), nullptr);
   }
}

std::unique_ptr<Exception> GenericServerSocket::BeginAccept(Request request) {
   Result ready;
   {
      const Synchronized lock(this);
      if (_request.callback) {
         return std::make_unique<InProgressException>();
      }
      if (_closed) {
         return std::make_unique<InvalidStateException>();
      }
      std::swap(_request, request);
      // A kept result, be it a stream or a failure, answers the request without arming anything.
      // If A and then B got a client after request one, request two takes B's, and only request
      // three arms them again.
      if (_readyResults.empty()) {
         for (const auto& acceptor : _acceptors) {
            acceptor->Start(this);
         }
         return nullptr;
      }
      ready = std::move(_readyResults.front());
      _readyResults.pop_front();
   }
   // Deliver takes the lock itself and looks anew. In between, another result may have taken the
   // request, or Close may have come: this result is then kept again or its stream closed.
   Deliver(std::move(ready), GetIoQueue());
   return nullptr;
}

void GenericServerSocket::AcceptCompleted(const error_code& error, StreamSocketObject* socket) {
   Result result{error, nullptr};
   if (!error) {
      CreateStream(socket, _streamQueue.Get(), result.stream);
   }
   Ref<WorkQueue> completionQueue;
   _streamQueue->GetCompletionQueue(completionQueue);
   Deliver(std::move(result), completionQueue.Get());
}

void GenericServerSocket::Deliver(Result result, WorkQueue* queue) {
   Request request;
   {
      const Synchronized lock(this);
      if (!_request.callback && !_closed) {
         _readyResults.push_back(std::move(result));
         return;
      }
      // Deliver, Close and Withdraw each take the request out under the lock, so just one of them
      // gets it and the callback can't run twice.
      std::swap(_request, request);
   }
   if (request.callback) {
      std::unique_ptr<Exception> exception;
      MakeExceptionFromErrorCode(result.error, exception);
      Answer(std::move(request), queue, std::move(exception), result.stream.Get());
   } else if (result.stream) {
      result.stream->Close();
   }
}

void GenericServerSocket::Answer(Request request, WorkQueue* queue,
                                 std::unique_ptr<Exception> error, Stream* stream) {
   if (request.waiter) {
      request.callback(this, error.get(), stream);
      return;
   }
   // The bare `this` is good as long as the callback, which holds the server. The item owns the
   // error and the stream, as it may run after the caller's references are gone.
   PreparedItem item(queue);
   item.Fill([this, callback = std::move(request.callback), error = std::move(error),
              kept = Ref<Stream>(stream)] { callback(this, error.get(), kept.Get()); });
   item.Post();
}

void GenericServerSocket::CreateStream(StreamIoObject* object, WorkQueue* queue, Ref<Stream>& out) {
   const Ref<GenericStream> stream(new GenericStream(object, queue));
   // With the end of the stream ignored, a read there reports 0 bytes and no exception.
   const error_code end = boost::asio::error::eof;
   stream->SetIgnoredErrorCodes(&end, 1);
   out = stream;
}

void GenericServerSocket::Close() {
   Request request;
   std::deque<Result> results;
   std::vector<Ref<Acceptor>> acceptors;
   {
      const Synchronized lock(this);
      // Set together with the swaps, so that a result that comes later finds neither a request nor
      // a place to be kept.
      _closed = true;
      std::swap(_request, request);
      results.swap(_readyResults);
      acceptors = _acceptors;
   }
   if (request.callback) {
      Answer(std::move(request), GetIoQueue(), std::make_unique<CanceledException>(), nullptr);
   }
   for (const Result& result : results) {
      if (result.stream) {
         result.stream->Close();
      }
   }
   for (const auto& acceptor : acceptors) {
      LogTo(ioLog, Logger::kVerbose, "Close; %1",
            static_cast<const Object*>(acceptor->GetObject()));
      acceptor->GetObject()->Close();
   }
}

void GenericServerSocket::Accept(Ref<Stream>& out) {
   const Ref<CompletionWaiter> waiter(new CompletionWaiter);
   const auto accepted = std::make_shared<Ref<Stream>>();
   const auto refusal = BeginAccept({[waiter, accepted, self = Ref<GenericServerSocket>(this)](
                                           GenericServerSocket*, Exception* error, Stream* stream) {
                                        *accepted = stream;
                                        waiter->Complete(error);
                                     },
                                     waiter.Get()});
   if (refusal) {
      refusal->Throw();
   }
   try {
      waiter->WaitForCompletion(-1);
   } catch (const TimeoutException&) {
      // If the request is still there, nobody will answer it and the time-out stands. If it is
      // gone, another thread has taken it to answer; waiting for that keeps an accepted stream
      // from being lost.
      if (Withdraw(waiter.Get())) {
         throw;  // the next client is for whoever accepts next
      }
      waiter->WaitForCompletion(-1);
   }
   out = *accepted;
}

bool GenericServerSocket::Withdraw(const CompletionWaiter* waiter) {
   // Declared before the lock, so that the callback and the references in it are destroyed after
   // the unlock.
   Request request;
   const Synchronized lock(this);
   if (_request.waiter != waiter) {
      return false;
   }
   std::swap(_request, request);
   return true;
}

std::string GenericServerSocket::ToString() const {
   std::string text = "<server ";
   for (const auto& acceptor : GetAcceptors()) {
      text += acceptor->ToString() + ", ";
   }
   return text + ">";
}

}  // namespace Tarvex::System
