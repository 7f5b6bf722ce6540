/*
 * Offers a TLS connection as a transport that itself runs on another transport. Work on the engine
 * comes as a step, a function that goes as far as it can under _mutex and reports whether it needs
 * input or room. Do runs one step and registers a waiter for that need: Run goes on from the
 * waiter, RunHere blocks the thread until it is called, and Try doesn't wait. InputArrived and
 * RoomArrived call the waiters when the transport is ready, and these run their steps again.
 * Completions are called once _mutex is released, since they may start the next operation.
 */
#include "tarvex/ssl/ssl_stream_object.h"

#include <boost/asio/post.hpp>
#include <future>

#include "tarvex/core/print_formatter.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/pool/step_queue.h"
#include "tarvex/stream/error_codes.h"

namespace Tarvex::Ssl {

using boost::asio::const_buffer;
using boost::asio::mutable_buffer;
using boost::system::error_code;
using System::BindingInfo;
using System::StreamIoObject;

SslStreamObject::SslStreamObject(StreamIoObject* transport, SSL_CTX* context,
                                 System::WorkQueue* workers)
      : _transport(transport),
        _layer(dynamic_cast<SslStreamObject*>(transport) ? 2 : 1),
        _workers(workers),
        _urgentWorkers(System::GetStepQueue(System::ThreadPoolFair::GetOf(workers))),
        _service(System::ThreadPoolFair::GetOf(workers)->GetIoContext()),
        _engine(transport, context) {
   const auto* const below = dynamic_cast<SslStreamObject*>(transport);
   // The layer is 1 over a plain transport and 2 over another SslStreamObject. Over one whose
   // layer is 2 already, a third is refused.
   if (below && below->_layer == 2) {
      throw NotSupportedException();
   }
}

// Runs one step and settles what follows from it for others. `makeWaiter` is called under the
// lock, and just when the step needs something, so it may move the caller's step and completion
// into the waiter. An empty waiter means that the caller doesn't wait.
template <typename Step, typename MakeWaiter>
TlsProgress SslStreamObject::Do(Step& step, const MakeWaiter& makeWaiter) {
   TlsProgress progress;
   std::vector<WaitCompletion> overtaken;
   WaitCompletion handshaken;
   error_code end;
   {
      const Platform::MutexLock lock(_mutex);
      progress = step(_engine);
      // Others may wait for input that this step has taken into the engine.
      if (_engine.TookInput()) {
         // The transport won't announce these bytes again, so a waiter left here could sleep
         // although the engine holds what it needs.
         overtaken.swap(_input.completions);
      }
      _isNextStepCostly = _engine.IsNextStepCostly();
      const bool isHandshaking = _engine.IsHandshaking();
      // Whichever step finishes a renegotiation, a read for example, ends the wait for it. The
      // wait ends without an error when the handshake is over, and with the engine's end when the
      // connection broke off amid it.
      if (_handshaken && (!isHandshaking || _engine.GetEnd())) {
         handshaken = std::move(_handshaken);
         end = isHandshaking ? _engine.GetEnd() : error_code();
      }
      if (progress.need != TlsProgress::kNothing) {
         if (WaitCompletion waiter = makeWaiter()) {
            const bool needsRoom = progress.need == TlsProgress::kRoom;
            (needsRoom ? _room : _input).completions.push_back(std::move(waiter));
            if (needsRoom) {
               AwaitRoom();
            } else if (progress.need == TlsProgress::kInput || !_transport->IsOpen()) {
               // The remaining case is input that a read is going to take. On a closed transport
               // no such read may come, so the transport is asked all the same.
               AwaitInput();
            }  // or else a read will take input
         }
      }
      // Also after a step that needs nothing more: its caller won't come back, so the bytes still
      // in the engine have to go out by way of RoomArrived.
      if (_engine.HasUnsent()) {
         AwaitRoom();
      }
   }
   // Not from here: their steps may do the same to others.
   for (WaitCompletion& completion : overtaken) {
      boost::asio::post(
            _service, [completion = std::move(completion)]() mutable { completion(error_code()); });
   }
   if (handshaken) {
      handshaken(end);
   }
   return progress;
}

// The empty waiter makes Do register nothing, and `need` tells the caller that the step would have
// had to wait.
template <typename Step>
TlsProgress SslStreamObject::Try(Step step) {
   return Do(step, [] { return WaitCompletion(); });
}

// Repeats the step until it needs nothing, then calls the completion, within this call if the
// first round is enough. Step and completion move into the waiter if there is a need, so either
// the waiter goes on with them or the last line here ends the matter. The waiter's reference keeps
// the object alive in between.
template <typename Step, typename Completion>
void SslStreamObject::Run(Step step, Completion completion) {
   const TlsProgress progress = Do(step, [&]() -> WaitCompletion {
      return [self = Ref<SslStreamObject>(this), step = std::move(step),
              completion = std::move(completion)](const error_code& error) mutable {
         if (error) {
            completion({.error = error});
         } else if (self->_isNextStepCostly) {
            // A waiter may run on the thread on which the transport reports. A costly step there
            // would hold up the other connections that this thread serves.
            self->RunOnWorker(std::move(step), std::move(completion));
         } else {
            self->Run(std::move(step), std::move(completion));
         }
      };
   });
   if (progress.need == TlsProgress::kNothing) {
      completion(progress);
   }
}

template <typename Step, typename Completion>
void SslStreamObject::RunOnWorker(Step step, Completion completion) {
   // Chosen anew for each costly step. _isUrgent holds from the start of a handshake until its
   // completion is called.
   System::PreparedItem item(_isUrgent ? _urgentWorkers : _workers.Get());
   item.Fill([self = Ref<SslStreamObject>(this), step = std::move(step),
              completion = std::move(completion)]() mutable {
      self->Run(std::move(step), std::move(completion));
   });
   item.Post();
}

// The blocking counterpart of Run: all steps, the costly ones too, run on the caller's thread. The
// transport's completion has to come from another thread, or the wait would not end.
template <typename Step>
TlsProgress SslStreamObject::RunHere(Step step) {
   for (;;) {
      std::future<error_code> wait;
      const TlsProgress progress = Do(step, [&]() -> WaitCompletion {
         std::promise<error_code> ended;
         wait = ended.get_future();
         return [ended = std::move(ended)](const error_code& error) mutable {
            ended.set_value(error);
         };
      });
      // Without a need no waiter was made, and `wait` has no promise behind it, so this return has
      // to come before it is asked.
      if (progress.need == TlsProgress::kNothing) {
         return progress;
      }
      const WaitScope scope;
      if (const error_code error = wait.get()) {
         return {.error = error};
      }
   }
}

// Needs _mutex. However many wait, the transport is asked once: with three waiters there is one
// call, and InputArrived wakes all three.
void SslStreamObject::AwaitInput() {
   if (!std::exchange(_input.isAwaited, true)) {
      // The transport must not call this back within the call, because InputArrived takes the lock
      // that is held here. AsyncWaitReadable below keeps the same rule for a connection on top of
      // this one.
      _transport->AsyncWaitReadable([self = Ref<SslStreamObject>(this)](const error_code& error) {
         self->InputArrived(error);
      });
   }
}

void SslStreamObject::AwaitRoom() {
   if (!std::exchange(_room.isAwaited, true)) {
      _transport->AsyncWaitWritable([self = Ref<SslStreamObject>(this)](const error_code& error) {
         self->RoomArrived(error);
      });
   }
}

void SslStreamObject::InputArrived(const error_code& error) {
   std::vector<WaitCompletion> completions;
   {
      const Platform::MutexLock lock(_mutex);
      _input.isAwaited = false;
      // Taken out as a whole before they are called: a waiter whose step still lacks input
      // registers again, and belongs to the next wait instead of this loop.
      completions.swap(_input.completions);
   }
   for (WaitCompletion& completion : completions) {
      completion(error);
   }
}

void SslStreamObject::RoomArrived(const error_code& error) {
   std::vector<WaitCompletion> completions;
   {
      const Platform::MutexLock lock(_mutex);
      _room.isAwaited = false;
      // What the engine still holds goes out first. While some of it remains, the waiters stay
      // where they are and the transport is asked again. After an error nothing is flushed, and
      // all of them get the error.
      if (!error && !_engine.Flush()) {
         AwaitRoom();
         return;
      }
      completions.swap(_room.completions);
   }
   for (WaitCompletion& completion : completions) {
      completion(error);
   }
}

void SslStreamObject::RequestHandshake(const std::function<void(SSL*)>& prepare) {
   const TlsProgress progress = Try([&](TlsEngine& engine) TARVEX_REQUIRES(_mutex) {
      // _isRequested lasts until EndRequest, longer than the handshake itself, so a new request
      // can't slip in between the end of one handshake and its report. The exception leaves before
      // `prepare` has changed anything.
      if (engine.IsHandshaking() || _isRequested) {
         throw InProgressException();
      }
      prepare(engine.Get());
      const TlsProgress requested = engine.RequestHandshake();
      // A request that failed leaves no mark, since its caller won't report it and nobody would
      // call EndRequest.
      _isRequested = !requested.error;
      return requested;
   });
   System::ThrowIfError(progress.error);
}

void SslStreamObject::EndRequest() {
   const Platform::MutexLock lock(_mutex);
   _isRequested = false;
}

// Completes at once without an error when no handshake is running, and with one when the
// connection has ended. There is room for a single waiter, which is enough because
// RequestHandshake admits one request at a time.
void SslStreamObject::AsyncWaitHandshaken(WaitCompletion completion) {
   error_code end;
   {
      const Platform::MutexLock lock(_mutex);
      if (_engine.IsHandshaking()) {
         end = _engine.GetEnd();
         // CloseTransport closes first and takes the lock afterwards. So either the closed
         // transport is seen here, or CloseTransport finds the completion stored below; it can't
         // be left behind.
         if (!end && _transport->IsOpen()) {
            _handshaken = std::move(completion);
            return;
         }
         if (!end) {
            end = System::MakeServiceError(Platform::kErrorOperationAborted);
         }
      }
   }
   completion(end);
}

// The function runs with _mutex held, so it must not call methods of this object that take the
// lock.
void SslStreamObject::UseSslHandle(const std::function<void(SSL*)>& function) {
   const Platform::MutexLock lock(_mutex);
   function(_engine.Get());
}

void SslStreamObject::Close() {
   // A peer that gets the notification amid a handshake, or after half an answer that ran out of
   // time, would take it for the proper end.
   if (!_isNextStepCostly) {
      const Platform::MutexLock lock(_mutex);
      _engine.EndWriting();
   }
   CloseTransport(Platform::kErrorOperationAborted);
}

void SslStreamObject::CloseTransport(int32_t reason) {
   _transport->Close();
   WaitCompletion handshaken;
   std::vector<WaitCompletion> waitingForReader;
   {
      const Platform::MutexLock lock(_mutex);
      handshaken = std::move(_handshaken);
      // If a wait is under way, the transport still owes its completion, and InputArrived will
      // wake these waiters. Otherwise they were counting on a read that won't come now, and have
      // to be told here.
      if (!_input.isAwaited) {
         waitingForReader.swap(_input.completions);
      }
   }
   for (WaitCompletion& completion : waitingForReader) {
      completion(System::MakeServiceError(reason));
   }
   if (handshaken) {
      handshaken(System::MakeServiceError(reason));
   }
}

namespace {

// Goes on where the last step ended.
auto WriteAll(const_buffer buffer) {
   // Reports the sum of all steps and not the last one. If 10 bytes go in steps of 4 and 6, `rest`
   // shrinks from 10 to 6 to 0, `written` grows from 0 to 4 to 10, and the completion gets 10.
   return [rest = buffer, written = size_t{0}](TlsEngine& engine) mutable {
      TlsProgress progress = engine.Write(rest);
      rest += progress.moved;
      written += progress.moved;
      progress.moved = written;
      return progress;
   };
}

auto ReadSomeInto(mutable_buffer buffer) {
   return [buffer](TlsEngine& engine) { return engine.Read(buffer); };
}

// For reads that may wait, which most have to: the first step does not ask a transport that has
// just been emptied.
template <typename Step>
auto AfterInput(Step step) {
   // The flag travels with the step into the waiter, so the second round runs the real step. The
   // would_block doesn't reach a completion, since Run passes on just a progress that needs
   // nothing.
   return [step, isFirst = true](TlsEngine& engine) mutable {
      return std::exchange(isFirst, false) && !engine.HoldsInput()
                   ? TlsProgress{.error = boost::asio::error::would_block,
                                 .need = TlsProgress::kInput}
                   : step(engine);
   };
}

auto Deliver(StreamIoObject::TransferCompletion completion) {
   return [completion = std::move(completion)](const TlsProgress& progress) mutable {
      completion(progress.error, progress.moved);
   };
}

}  // namespace

void SslStreamObject::AsyncHandshake(bool asServer, bool isUrgent, WaitCompletion completion) {
   _isUrgent = isUrgent;
   UseSslHandle([&](SSL*) TARVEX_REQUIRES(_mutex) { _engine.Start(asServer); });
   const auto step = [](TlsEngine& engine) { return engine.Handshake(); };
   // Urgency ends before the completion is called, as that may start the next operation. The plain
   // `this` is enough, because the waiters and work items of Run hold a reference.
   auto deliver = [this, completion = std::move(completion)](const TlsProgress& progress) mutable {
      _isUrgent = false;
      completion(progress.error);
   };
   if (asServer) {
      Run(AfterInput(step), std::move(deliver));  // it has nothing to do before it is greeted
   } else {
      Run(step, std::move(deliver));
   }
}

void SslStreamObject::Write(const_buffer buffer, error_code& error) {
   // Blocks until the step needs nothing more. Only the error is passed on, so after a failure the
   // caller can't tell how much of the buffer went out.
   error = RunHere(WriteAll(buffer)).error;
}

size_t SslStreamObject::ReadSome(mutable_buffer buffer, error_code& error) {
   const TlsProgress progress = RunHere(ReadSomeInto(buffer));
   error = progress.error;
   return progress.moved;
}

void SslStreamObject::AsyncWrite(const_buffer buffer, TransferCompletion completion) {
   Run(WriteAll(buffer), Deliver(std::move(completion)));
}

void SslStreamObject::AsyncReadSome(mutable_buffer buffer, TransferCompletion completion) {
   Run(AfterInput(ReadSomeInto(buffer)), Deliver(std::move(completion)));
}

void SslStreamObject::AsyncWaitReadable(WaitCompletion completion) {
   // The engine may have input already. Then this ends within the call, and the completion must
   // not be called from here.
   thread_local constinit bool isWithin = false;
   // Put back at the end and not just cleared, since these calls nest: with TLS over TLS, the
   // outer wait calls this method of the inner object on the same thread. Clearing the flag there
   // would make the rest of the outer call look as if it had ended.
   const bool wasWithin = std::exchange(isWithin, true);
   Run(AfterInput([](TlsEngine& engine) { return engine.Peek(); }),
       [&service = _service,
        completion = std::move(completion)](const TlsProgress& progress) mutable {
          // When input arrives later, a waiter gets here after the call has returned, and the
          // completion can be called directly.
          if (!isWithin) {
             completion(progress.error);
             return;
          }
          boost::asio::post(service,
                            [error = progress.error, completion = std::move(completion)]() mutable {
                               completion(error);
                            });
       });
   isWithin = wasWithin;
}

// Doesn't ask the engine. The completion comes from RoomArrived, so unless the transport fails,
// what the engine held has gone out by then.
void SslStreamObject::AsyncWaitWritable(WaitCompletion completion) {
   const Platform::MutexLock lock(_mutex);
   _room.completions.push_back(std::move(completion));
   AwaitRoom();
}

size_t SslStreamObject::TryWriteSome(const_buffer buffer, error_code& error) {
   const TlsProgress progress = Try([buffer](TlsEngine& engine) { return engine.Write(buffer); });
   error = progress.error;
   return progress.moved;
}

size_t SslStreamObject::TryWriteAhead(const_buffer buffer, error_code& error) {
   const TlsProgress progress =
         Try([buffer](TlsEngine& engine) { return engine.Write(buffer, true); });
   error = progress.error;
   return progress.moved;
}

size_t SslStreamObject::TryReadSome(mutable_buffer buffer, error_code& error) {
   const TlsProgress progress = Try(ReadSomeInto(buffer));
   error = progress.error;
   return progress.moved;
}

// Judges by the need and not by the error: true means that a read would not have to wait. Peek may
// take input into the engine, and Do then wakes those who were waiting for it.
bool SslStreamObject::HasInput() {
   return Try([](TlsEngine& engine) { return engine.Peek(); }).need == TlsProgress::kNothing;
}

void SslStreamObject::EndSending(error_code& error) {
   // Goes through Try so that Do sees what is left unsent and waits for room. Close can do without
   // that, as it closes the transport right away.
   error = Try([](TlsEngine& engine) { return TlsProgress{.error = engine.EndWriting()}; }).error;
}

void SslStreamObject::SetBindingInfo(BindingInfo* local, BindingInfo* peer) {
   const Platform::MutexLock lock(_mutex);
   _localBindingInfo = local;
   _peerBindingInfo = peer;
}

void SslStreamObject::FetchBindingInfo(const std::type_info*& kind, Ref<BindingInfo>& local,
                                       Ref<BindingInfo>& peer) {
   kind = &typeid(System::SSLBindingInfo);
   // One lock for both, so that the pair comes from the same handshake.
   const Platform::MutexLock lock(_mutex);
   local = _localBindingInfo;
   peer = _peerBindingInfo;
}

bool SslStreamObject::GetBindingInfo(const std::type_info& kind, Ref<BindingInfo>& local,
                                     Ref<BindingInfo>& peer) {
   // Other kinds are asked of the transport below. With TLS over TLS, the outer connection answers
   // for SSLBindingInfo, and the peer of the inner one can't be reached this way.
   return kind == typeid(System::SSLBindingInfo) ? StreamIoObject::GetBindingInfo(kind, local, peer)
                                                 : _transport->GetBindingInfo(kind, local, peer);
}

std::string SslStreamObject::ToString() const {
   return ASPrint("<SSL(%1)>", _transport);
}

}  // namespace Tarvex::Ssl
