#pragma once

#include <atomic>

#include "tarvex/core/op_id_scope.h"
#include "tarvex/http/client/connection_pool_impl.h"
#include "tarvex/stream/stream_control.h"

namespace Tarvex::Http {

// A connection of the pool: for its user the stream that it wraps. When it has been idle for a
// moment, a read of no bytes waits for the server to close it, or to send what nobody has asked
// for. That read goes on when the next user comes, and must not keep the connection when he leaves
// without reading.
class HttpConnectionPoolImpl::Cnx : public WeakLinkableImpl<ObjectImpl>,
                                    public virtual System::Stream {
public:
   // Takes over a place of the spec's server.
   Cnx(HttpConnectionPoolImpl* pool, ConnectionSpec* spec);

   void Write(const char* data, int32_t length) override { _stream->Write(data, length); }
   void AsyncWrite(const char* data, int32_t length,
                   const System::WriteCallback& callback) override;
   int32_t Read(char* buffer, int32_t length) override;
   void AsyncRead(char* buffer, int32_t length, const System::ReadCallback& callback) override;
   void SetWriteTimeout(int64_t timeout, int32_t logLevel, const char* text) override {
      _stream->SetWriteTimeout(timeout, logLevel, text);
   }
   void SetReadTimeout(int64_t timeout, int32_t logLevel, const char* text) override {
      _stream->SetReadTimeout(timeout, logLevel, text);
   }
   void Close() override;
   bool GetNativeObject(const std::type_info& kind, Ref<System::BindingInfo>& local,
                        Ref<System::BindingInfo>& peer) override {
      return _stream->GetNativeObject(kind, local, peer);
   }
   std::string ToString() const override { return _stream ? _stream->ToString() : "(null)"; }

   // As System::FreePortOnClose.
   void FreePortOnClose() { System::FreePortOnClose(_stream.Get()); }

   // What has arrived, without waiting; as System::TryRead.
   int32_t TryRead(char* buffer, int32_t length) {
      return System::TryRead(_stream.Get(), buffer, length);
   }

   ConnectionSpec* GetSpec() const { return _spec.Get(); }
   int64_t GetCreationTime() const { return _creationTime; }

   // Once, before others see it.
   void SetStream(System::Stream* stream) { _stream = stream; }

   // Whose place it gives back when it goes. None while the pool keeps it: an idle connection must
   // not keep the pool.
   HttpConnectionPoolImpl* GetPool() const { return _pool.Get(); }
   void SetPool(HttpConnectionPoolImpl* pool) { _pool = pool; }

   // False when it can't be kept.
   bool BeginIdle(int64_t idleTimeout);
   // Waits for the end of the connection if it is still idle.
   void Watch();
   bool IsIdle() const { return _state == State::kIdle; }
   // Makes it ready for the next request. False when it is of no more use, even if no thread has
   // noticed that yet.
   bool TryAcquire();

protected:
   void FinalDecRef() override;

private:
   enum class State { kInUse, kIdle, kClosed };

   // A read that waits for the end of the idle one.
   struct WaitingRead {
      char* buffer = nullptr;
      int32_t length = 0;
      System::ReadCallback callback;
      Service::OpId opId;
   };

   void StartRead(char* buffer, int32_t length, const System::ReadCallback& callback);
   void FinishRead(const WaitingRead& read);
   void OnIdleRead(Exception* error);
   void EndIdleRead(WaitingRead& waiting);

   const Ref<ConnectionSpec> _spec;
   const int64_t _creationTime;
   const Ref<WeakLink> _poolLink;
   Ref<System::Stream> _stream;
   Ref<HttpConnectionPoolImpl> _pool;  // changes under the pool's lock, or with one owner left
   std::atomic<State> _state{State::kInUse};
   std::atomic<bool> _idleReadPending{false};  // becomes false under _mutex
   Platform::Mutex _mutex;
   Platform::ConditionVariable _idleReadEnded;
   WaitingRead _waitingRead TARVEX_GUARDED_BY(_mutex);
};

}  // namespace Tarvex::Http
