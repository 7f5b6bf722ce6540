#include "tarvex/stream/generic_server_socket.h"

#include <boost/asio/error.hpp>

#include "tarvex/platform/error.h"
#include "tarvex/pool/completion_waiter.h"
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
                                        int32_t familyRank, WorkQueue* queue)
      : _object(object),
        _socketFactory(std::move(factory)),
        _familyRank(familyRank),
        _completionQueue([&] {
           Ref<WorkQueue> completionQueue;
           queue->GetCompletionQueue(completionQueue);
           return completionQueue;
        }()) {}

void GenericServerSocket::Acceptor::Start(GenericServerSocket* owner) {
   const Synchronized lock(this);
   if (_pendingSocket) {
      return;
   }
   _socketFactory(_pendingSocket);
   owner->GetLink(_owner);
   LogTo(ioLog, Logger::kVerbose, "AsyncAccept;  %1", _object);
   _object->AsyncAccept(
         _pendingSocket.Get(),
         BindToQueue<const error_code&>(
               _completionQueue.Get(),
               [self = Ref<Acceptor>(this)](const error_code& error) { self->Completed(error); }));
}

void GenericServerSocket::Acceptor::Completed(const error_code& error) {
   Ref<StreamSocketObject> socket;
   Ref<WeakLink> link;
   bool isNews;
   {
      const Synchronized lock(this);
      socket.Swap(_pendingSocket);
      link.Swap(_owner);
      isNews = std::exchange(_lastError, error) != error;
   }
   if (error) {
      // Whoever accepts tries again all the time.
      const bool isClosed = error == MakeServiceError(Platform::kErrorOperationAborted);
      LogDefault(isNews && !isClosed ? Logger::kWarning : Logger::kVerbose,
                 "Failed to accept connection; %1, e: %2(%3)", _object, error.value(),
                 error.message());
   }
   Ref<Object> owner;
   if (link->Resolve(owner)) {
      dynamic_cast<GenericServerSocket*>(owner.Get())->AcceptCompleted(error, socket.Get());
   }
}

GenericServerSocket::GenericServerSocket()
      : _streamQueue(ThreadPoolFair::GetCurrent()->GetCurrentWorkQueue()) {}

GenericServerSocket::~GenericServerSocket() {
   GenericServerSocket::Close();
}

std::vector<Ref<GenericServerSocket::Acceptor>> GenericServerSocket::GetAcceptors() const {
   const Synchronized lock(this);
   return _acceptors;
}

void GenericServerSocket::Bind(SocketAddressResolver* resolver) {
   const Synchronized lock(this);
   if (!_acceptors.empty()) {
      throw AlreadyInitializedException();
   }
   LogTo(ioLog, Logger::kVerbose, "Resolve; %1", static_cast<const Object*>(resolver));
   std::vector<Ref<Acceptor>> acceptors;
   std::unique_ptr<Exception> skipped;
   try {
      resolver->Resolve();
      Ref<SocketAcceptorObject> object;
      SocketAddressResolver::SocketFactory factory;
      int32_t rank = 0;
      while (resolver->NextAcceptor(object, factory, rank)) {
         try {
            object->Open();
            LogTo(ioLog, Logger::kVerbose, "Opened; %1", object);
            LogTo(ioLog, Logger::kVerbose, "BindAndListen; %1", object);
            object->BindAndListen();
            acceptors.emplace_back(new Acceptor(object.Get(), factory, rank, _streamQueue.Get()));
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

void GenericServerSocket::PostToCaller(UniqueFunction<void()> callback) {
   PreparedItem item(ThreadPoolFair::GetOf(_streamQueue.Get())->GetIoQueue());
   item.Fill(std::move(callback));
   item.Post();
}

void GenericServerSocket::AsyncAccept(const AcceptCallback& callback) {
   const Ref<GenericServerSocket> self(this);
   std::unique_ptr<Exception> refusal;
   Result ready;
   bool isReady = false;
   {
      AcceptCallback copy = [self, callback](GenericServerSocket*, Exception* error,
                                             Stream* stream) {
         callback(self.Get(), error, stream);
      };
      const Synchronized lock(this);
      if (_acceptCallback) {
         refusal = std::make_unique<InProgressException>();
      } else if (_closed) {
         refusal = std::make_unique<InvalidStateException>();
      } else {
         _acceptCallback.swap(copy);
         if (_readyResults.empty()) {
            for (const auto& acceptor : _acceptors) {
               acceptor->Start(this);
            }
         } else {
            isReady = true;
            ready = std::move(_readyResults.front());
            _readyResults.pop_front();
         }
      }
   }
   if (refusal) {
      PostToCaller([self, callback, refusal = std::move(refusal)] {
         callback(self.Get(), refusal.get(), nullptr);
      });
   } else if (isReady) {
      PostToCaller([self, ready = std::move(ready)]() mutable { self->Deliver(std::move(ready)); });
   }
}

void GenericServerSocket::AcceptCompleted(const error_code& error, StreamSocketObject* socket) {
   Result result{error, nullptr};
   if (!error) {
      CreateStream(socket, _streamQueue.Get(), result.stream);
   }
   Deliver(std::move(result));
}

void GenericServerSocket::Deliver(Result result) {
   AcceptCallback callback;
   {
      const Synchronized lock(this);
      if (!_acceptCallback) {
         if (!_closed) {
            _readyResults.push_back(std::move(result));
            return;
         }
      } else {
         callback.swap(_acceptCallback);
      }
   }
   if (!callback) {
      if (result.stream) {
         result.stream->Close();
      }
      return;
   }
   std::unique_ptr<Exception> exception;
   MakeExceptionFromErrorCode(result.error, exception);
   callback(this, exception.get(), result.stream.Get());
}

void GenericServerSocket::CreateStream(StreamIoObject* object, WorkQueue* queue, Ref<Stream>& out) {
   const Ref<GenericStream> stream(new GenericStream(object, queue));
   const error_code end = boost::asio::error::eof;
   stream->SetIgnoredErrorCodes(&end, 1);
   out = stream;
}

void GenericServerSocket::Close() {
   AcceptCallback callback;
   std::deque<Result> results;
   std::vector<Ref<Acceptor>> acceptors;
   {
      const Synchronized lock(this);
      _closed = true;
      callback.swap(_acceptCallback);
      results.swap(_readyResults);
      acceptors = _acceptors;
   }
   if (callback) {
      // It holds the server.
      PostToCaller([this, callback = std::move(callback)] {
         CanceledException cancelled;
         callback(this, &cancelled, nullptr);
      });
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
   AsyncAccept([waiter, accepted](GenericServerSocket*, Exception* error, Stream* stream) {
      *accepted = stream;
      waiter->Complete(error);
   });
   waiter->WaitForCompletion(-1);
   out = *accepted;
}

std::string GenericServerSocket::ToString() const {
   std::string text = "<server ";
   for (const auto& acceptor : GetAcceptors()) {
      text += acceptor->ToString() + ", ";
   }
   return text + ">";
}

}  // namespace Tarvex::System
