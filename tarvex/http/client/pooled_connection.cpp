/*
 * Wraps a stream as a connection that goes back and forth between a user and the pool. While it is
 * idle, a read of no bytes watches for its end; a completion of that read closes the connection
 * and takes it out of the pool, unless a new user came first. Both sides settle this by one atomic
 * change away from kIdle. A user's read that comes while the watching read is pending waits for
 * it, since the stream carries one read at a time.
 */
#include "tarvex/http/client/pooled_connection.h"

#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/system/clock.h"

namespace Tarvex::Http {

using Service::Logger;
using System::ReadCallback;
using System::Stream;
using System::WriteCallback;

namespace {

Ref<WeakLink> GetLinkOf(WeakLinkable* object) {
   Ref<WeakLink> link;
   object->GetLink(link);
   return link;
}

}  // namespace

HttpConnectionPoolImpl::Cnx::Cnx(HttpConnectionPoolImpl* pool, ConnectionSpec* spec)
      : _spec(spec),
        _creationTime(System::GetMonotonicTime()),
        _poolLink(GetLinkOf(pool)),
        _pool(pool) {}

void HttpConnectionPoolImpl::Cnx::FinalDecRef() {
   if (_stream) {
      // Asked before closing, as the port has to be marked while the stream is still open.
      if (IsIdle()) {
         FreePortOnClose();
      }
      _stream->Close();
   }
   // Without a pool set, as when it is kept idle, there is no place to give back here.
   if (_pool) {
      _pool->DecConnectionCount(_spec.Get());
   }
}

void HttpConnectionPoolImpl::Cnx::Close() {
   if (_stream) {
      _stream->Close();
   }
}

void HttpConnectionPoolImpl::Cnx::AsyncWrite(const char* data, int32_t length,
                                             const WriteCallback& callback) {
   // The callback gets this object and not the wrapped stream, because a request recognizes its
   // connection by that pointer.
   _stream->AsyncWrite(data, length, [self = Ref<Cnx>(this), callback](Stream*, Exception* error) {
      callback(self.Get(), error);
   });
}

int32_t HttpConnectionPoolImpl::Cnx::Read(char* buffer, int32_t length) {
   if (_idleReadPending) {
      const WaitScope wait;
      const Platform::MutexLock lock(_mutex);
      // The flag becomes false under the mutex, so the wake-up can't slip in between this check
      // and the wait.
      while (_idleReadPending) {
         _idleReadEnded.Wait(_mutex);
      }
   }
   return _stream->Read(buffer, length);
}

void HttpConnectionPoolImpl::Cnx::AsyncRead(char* buffer, int32_t length,
                                            const ReadCallback& callback) {
   if (_idleReadPending) {
      const Platform::MutexLock lock(_mutex);
      // A second read finds the stream busy and is refused there.
      if (_idleReadPending && !_waitingRead.callback) {
         // EndIdleRead picks this up. The operation id is kept along, as the completion runs in
         // another context.
         _waitingRead = {buffer, length, callback, Service::GetOpId()};
         return;
      }
   }
   StartRead(buffer, length, callback);
}

void HttpConnectionPoolImpl::Cnx::StartRead(char* buffer, int32_t length,
                                            const ReadCallback& callback) {
   _stream->AsyncRead(buffer, length,
                      [self = Ref<Cnx>(this), callback](Stream*, Exception* error, int32_t count) {
                         callback(self.Get(), error, count);
                      });
}

bool HttpConnectionPoolImpl::Cnx::BeginIdle(int64_t idleTimeout) {
   _stream->SetReadTimeout(idleTimeout, Logger::kTrivia,
                           "An idle stream in the pool is being closed.");
   _state = State::kIdle;
   if (!System::IsOwnStream(_stream.Get())) {
      Watch();  // nothing else can tell that it has ended
   }
   // Watch may have found the end at once, which leaves the state at kClosed.
   return IsIdle();
}

void HttpConnectionPoolImpl::Cnx::Watch() {
   {
      const Platform::MutexLock lock(_mutex);
      // One may be pending still, if the last user has read nothing.
      if (_state != State::kIdle || _idleReadPending) {
         return;
      }
      // Set before the read begins, so that a completion that comes at once finds it and can clear
      // it.
      _idleReadPending = true;
   }
   try {
      // Holds a weak link only. A strong one would keep an abandoned connection for as long as the
      // server stays silent.
      _stream->AsyncRead(nullptr, 0, [link = GetLinkOf(this)](Stream*, Exception* error, int32_t) {
         Ref<Object> self;
         if (link->Resolve(self)) {
            dynamic_cast<Cnx&>(*self).OnIdleRead(error);
         }
      });
   } catch (Exception& exception) {
      // Handled like a failed read: it also clears the flag, on which a reader would otherwise
      // wait forever.
      OnIdleRead(&exception);
   }
}

bool HttpConnectionPoolImpl::Cnx::TryAcquire() {
   // Input on an idle connection is its end or something nobody asked for; neither may be taken
   // for the next answer.
   if (System::HasInput(_stream.Get())) {
      return false;
   }
   {
      // From here on Watch leaves the stream alone, or has told that it does not.
      const Platform::MutexLock lock(_mutex);
      State expected = State::kIdle;
      // From kIdle the exchange succeeds. If it fails, expected holds the state found, and only
      // kClosed makes the connection useless.
      if (!_state.compare_exchange_strong(expected, State::kInUse) && expected == State::kClosed) {
         return false;
      }
   }
   // The idle timeout of BeginIdle must not apply to the next request.
   _stream->SetReadTimeout(-1, Logger::kTrivia, "");
   return true;
}

void HttpConnectionPoolImpl::Cnx::EndIdleRead(WaitingRead& waiting) {
   const Platform::MutexLock lock(_mutex);
   _idleReadPending = false;
   // Leaves an empty entry behind, so the next read can wait there.
   std::swap(waiting, _waitingRead);
   _idleReadEnded.NotifyAll();
}

void HttpConnectionPoolImpl::Cnx::FinishRead(const WaitingRead& read) {
   if (!System::HasInput(_stream.Get())) {
      StartRead(read.buffer, read.length, read.callback);
      return;
   }
   // It does not have to wait, and this is a completion already.
   std::unique_ptr<Exception> failure;
   int32_t count = 0;
   try {
      // A failure goes to the callback like that of any asynchronous read, with a count of 0.
      count = _stream->Read(read.buffer, read.length);
   } catch (const Exception& exception) {
      failure.reset(exception.Clone());
   }
   read.callback(this, failure.get(), count);
}

void HttpConnectionPoolImpl::Cnx::OnIdleRead(Exception* error) {
   // The wait may have ended for what the last user has read since.
   const bool isFalseAlarm =
         !error && System::IsOwnStream(_stream.Get()) && !System::HasInput(_stream.Get());
   State expected = State::kIdle;
   // Competes with TryAcquire for kIdle. If this wins, the connection is closed; if the user wins,
   // it is left to him. A false alarm leaves the state as it is.
   const bool wasIdle = !isFalseAlarm && _state.compare_exchange_strong(expected, State::kClosed);
   WaitingRead waiting;
   EndIdleRead(waiting);
   const Service::OpIdScope opId(waiting.opId);
   if (wasIdle) {
      _stream->Close();
      Ref<Object> pool;
      // The pool may be gone by now, as an idle connection does not keep it.
      if (_poolLink->Resolve(pool)) {
         dynamic_cast<HttpConnectionPoolImpl&>(*pool).RemoveConnection(this);
      }
   } else if (waiting.callback && error) {
      waiting.callback(this, error, 0);
   } else if (waiting.callback) {
      FinishRead(waiting);
   } else if (isFalseAlarm) {
      // Begins a new wait, but only if the connection is still idle.
      Watch();
   }
}

}  // namespace Tarvex::Http
