#pragma once

#include <atomic>
#include <vector>

#include "tarvex/platform/error.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/ssl/tls_engine.h"

namespace Tarvex::Ssl {

// The I/O object that puts TLS over another one. Whoever finds the transport ready does the next
// step of the connection, under its mutex; steps that compute with keys cost a thousand times more
// than others and are left to workers, so that they hold up no other connection.
class SslStreamObject : public ObjectImpl, public virtual System::StreamIoObject {
public:
   // `workers` is where keys are computed. NotSupportedException for a third layer of TLS.
   SslStreamObject(System::StreamIoObject* transport, SSL_CTX* context, System::WorkQueue* workers);

   // Comes before reads and writes. The completion may come on any thread, within the call too. An
   // urgent one, for which a thread waits, has its keys computed before all other work.
   void AsyncHandshake(bool asServer, bool isUrgent, WaitCompletion completion);
   // Asks the client for a new handshake, which the reads and writes that follow carry, once
   // `prepare` has set the connection up for it. Throws when that does, or when the request cannot
   // be made; InProgressException amid a handshake, and until EndRequest.
   void RequestHandshake(const std::function<void(SSL*)>& prepare);
   // What that handshake has found has been taken.
   void EndRequest();
   // Completes when that handshake has ended, or the connection has. The completion must hold no
   // reference to this object or to its stream: it may be kept until they close.
   void AsyncWaitHandshaken(WaitCompletion completion);
   // Calls the function at once, with no other use of the connection meanwhile.
   void UseSslHandle(const std::function<void(SSL*)>& function);
   // What FetchBindingInfo hands out. Either may be null.
   void SetBindingInfo(System::BindingInfo* local, System::BindingInfo* peer);
   // Closes after a time-out: the peer is not told that it has got everything.
   void Abort() { CloseTransport(Platform::kErrorSocketTimedOut); }

   bool IsOpen() override { return _transport->IsOpen(); }
   void Close() override;
   void Write(boost::asio::const_buffer buffer, error_code& error) override;
   size_t ReadSome(boost::asio::mutable_buffer buffer, error_code& error) override;
   void AsyncWrite(boost::asio::const_buffer buffer, TransferCompletion completion) override;
   void AsyncReadSome(boost::asio::mutable_buffer buffer, TransferCompletion completion) override;
   void AsyncWaitReadable(WaitCompletion completion) override;
   void AsyncWaitWritable(WaitCompletion completion) override;
   size_t TryWriteSome(boost::asio::const_buffer buffer, error_code& error) override;
   size_t TryWriteAhead(boost::asio::const_buffer buffer, error_code& error) override;
   size_t TryReadSome(boost::asio::mutable_buffer buffer, error_code& error) override;
   bool HasInput() override;
   void EndSending(error_code& error) override;
   int32_t GetNativeHandle() override { return _transport->GetNativeHandle(); }
   void UseNativeHandle(const std::function<void(int32_t)>& function) override {
      _transport->UseNativeHandle(function);
   }
   void FetchBindingInfo(const std::type_info*& kind, Ref<System::BindingInfo>& local,
                         Ref<System::BindingInfo>& peer) override;
   // Other kinds are those of the transport.
   bool GetBindingInfo(const std::type_info& kind, Ref<System::BindingInfo>& local,
                       Ref<System::BindingInfo>& peer) override;
   std::string ToString() const override;

private:
   void CloseTransport(int32_t reason);

   // What runs when the transport has input, or room for all that was written.
   struct Waiting {
      std::vector<WaitCompletion> completions;
      bool isAwaited = false;  // the transport's own wait is in progress
   };

   // Who takes a step, and on which thread:
   //
   //   TryReadSome, HasInput       -> Try -> Do                 the caller's, once
   //   ReadSome, Write             -> RunHere -> Do             the caller's, which waits
   //   AsyncReadSome, AsyncWrite   -> Run -> Do                 the caller's, which does not wait
   //   once the transport is ready -> Run -> Do                 the I/O thread that sees it
   //     and the step is costly    -> RunOnWorker -> Run -> Do  a worker

   // One step of the connection. When it needs something of the transport, `makeWaiter` gives what
   // is to run once that is there; it may be empty.
   template <typename Step, typename MakeWaiter>
   TlsProgress Do(Step& step, const MakeWaiter& makeWaiter);
   template <typename Step>
   TlsProgress Try(Step step);
   // These repeat the step until it needs nothing more.
   template <typename Step, typename Completion>
   void Run(Step step, Completion completion);
   template <typename Step, typename Completion>
   void RunOnWorker(Step step, Completion completion);
   template <typename Step>
   TlsProgress RunHere(Step step);

   void AwaitInput() TARVEX_REQUIRES(_mutex);
   void AwaitRoom() TARVEX_REQUIRES(_mutex);
   void InputArrived(const error_code& error);
   void RoomArrived(const error_code& error);

   const Ref<System::StreamIoObject> _transport;
   const int _layer;  // 2 over another of this class
   const Ref<System::WorkQueue> _workers;
   System::WorkQueue* const _urgentWorkers;
   std::atomic<bool> _isUrgent{false};
   boost::asio::io_context& _service;
   std::atomic<bool> _isNextStepCostly{true};

   Platform::Mutex _mutex;
   TlsEngine _engine TARVEX_GUARDED_BY(_mutex);
   Waiting _input TARVEX_GUARDED_BY(_mutex);
   Waiting _room TARVEX_GUARDED_BY(_mutex);
   WaitCompletion _handshaken TARVEX_GUARDED_BY(_mutex);
   bool _isRequested TARVEX_GUARDED_BY(_mutex) = false;
   Ref<System::BindingInfo> _localBindingInfo TARVEX_GUARDED_BY(_mutex);
   Ref<System::BindingInfo> _peerBindingInfo TARVEX_GUARDED_BY(_mutex);
};

}  // namespace Tarvex::Ssl
