/*
 * Sends one HTTP request over a pooled or new connection and delivers the response or the failure,
 * to a callback, to a waiting caller or to both. Control runs from Start through the writing of
 * the pieces to the reading of the head, either in a loop on the caller's thread or from
 * completion to completion. The connection held under the mutex is the token of the request: a
 * step goes on only while its stream is still that one. Success, failure, cancelling and timeout
 * all set the finished state under the same mutex, so the first one wins, and Finish comes after
 * it.
 */
#include "tarvex/http/client/pending_request.h"

#include <cstring>

#include "tarvex/core/logger.h"
#include "tarvex/core/process_pool.h"
#include "tarvex/http/client/client_request_impl.h"
#include "tarvex/http/client/client_response_impl.h"
#include "tarvex/http/client/client_settings_impl.h"
#include "tarvex/http/client/pooled_connection.h"
#include "tarvex/http/message/exceptions.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/pool/wait_limit.h"

namespace Tarvex::Http {

using Service::Logger;
using Service::LogTo;
using System::Stream;

using Helper = UserAgentImpl::AsyncSendRequestHelper;

namespace {

const Service::StaticLogger requestLog("HttpUserAgent");

void LogSecondary(const Exception* error) {
   LogTo(requestLog, Logger::kTrivia, "Ignoring secondary error: %1", error);
}

}  // namespace

void Helper::Start(bool mayWait) {
   auto* const pool = dynamic_cast<HttpConnectionPoolImpl*>(_pool.Get());
   const Ref<Stream> idle = pool ? pool->TryGetConnection(_spec.Get()) : nullptr;
   // Only an idle connection is used on the caller's thread. Without one, or with another kind of
   // pool, the steps run as completions and mayWait has no effect.
   if (!idle) {
      GetConnection();
      return;
   }
   {
      const Platform::MutexLock lock(_mutex);
      _isConnecting = false;
      _stream = idle;
   }
   _isSynchronous = mayWait;
   WriteNext(idle.Get(), true);
}

void Helper::GetConnection() {
   Ref<PendingRequestItem> item;
   _pool->AsyncGetConnection(
         _spec.Get(),
         [self = Ref<Helper>(this)](Stream* stream, Exception* error) {
            self->OnConnection(stream, error);
         },
         item);
   {
      const Platform::MutexLock lock(_mutex);
      // The callback may have run before the call above returned. The item has then served its
      // purpose, and storing it would leave a stale one behind.
      if (!_isConnecting) {
         return;
      }
      if (_state != State::kFinished) {
         _pendingConnection = item;
         return;
      }
   }
   // The request ended while the item was not stored yet, so SetError found nothing to cancel. It
   // has to be done here.
   item->Cancel(nullptr);
}

void Helper::OnConnection(Stream* stream, Exception* error) {
   Ref<PendingRequestItem> served;
   bool isWanted = false;
   {
      const Platform::MutexLock lock(_mutex);
      _isConnecting = false;
      // Swapped out under the lock, but released only when the function returns, with the lock
      // gone.
      served.Swap(_pendingConnection);
      isWanted = _state != State::kFinished;
      if (isWanted && !error) {
         _stream = stream;
      }
   }
   if (error) {
      // The exception belongs to the caller of this callback, so the request keeps a copy.
      if (SetError(std::unique_ptr<Exception>(error->Clone()))) {
         Finish();
      }
   } else if (isWanted) {
      WriteNext(stream, true);
   } else {
      _pool->CloseIdleConnections(_spec.Get());
   }
}

bool Helper::IsCurrent(Stream* stream) {
   const Platform::MutexLock lock(_mutex);
   return _stream == stream;
}

// Sends the request piece by piece. With a request that yields 300 bytes and then a negative
// count, the first pass writes the 300 and leaves the state alone; the second sets kWritten, gets
// the negative count and goes on to the answer. In the asynchronous case each pass is a call of
// its own, made by OnWriteDone.
void Helper::WriteNext(Stream* stream, bool isFirst) {
   try {
      char* const buffer = _head.GetBuffer();
      for (;; isFirst = false) {
         int32_t count = 0;
         {
            // Once the request has ended, its sender may send it again elsewhere.
            const Platform::MutexLock lock(_mutex);
            if (_stream != stream) {
               return;
            }
            // The state moves only when the first piece has been written. If that very write
            // fails, the state is still kStarted and RetryOrFail may try again.
            _state = isFirst ? _state : State::kWritten;
            count = _request->Read(buffer, ResponseHeadReader::kMaxLength);
            if (isFirst) {
               const auto* const own = dynamic_cast<ClientRequestImpl*>(_request.Get());
               // Asked after the first piece has been read. For other kinds of request it stays
               // false, and the connection is offered to the pool.
               _endsConnection = own && own->EndsConnection();
            }
         }
         if (count < 0) {
            break;
         }
         if (isFirst) {
            // The blank belongs to the comparison: "HEAD /a" matches, "HEADS /a" does not.
            constexpr std::string_view kHead = "HEAD ";
            _isHeadRequest = std::string_view(buffer, count).starts_with(kHead);
         }
         if (!_isSynchronous) {
            stream->AsyncWrite(buffer, count,
                               [self = Ref<Helper>(this)](Stream* written, Exception* error) {
                                  self->OnWriteDone(written, error);
                               });
            // The buffer belongs to the write until its completion, so nothing may touch it here.
            return;
         }
         stream->Write(buffer, count);
      }
      if (!isFirst) {
         // From here on the same buffer takes in the answer; all pieces have left it.
         ReadNext(stream);
      } else if (SetError(std::make_unique<InvalidArgumentException>())) {
         // A request without even a first piece can't be sent.
         Finish();
      }
   } catch (const Exception& exception) {
      // Failures of the synchronous reading end up here too. A retry gets its connection through a
      // callback, so the steps after it must not block.
      _isSynchronous = false;
      OnWriteFailed(stream, exception);
   }
}

void Helper::OnWriteDone(Stream* stream, Exception* error) {
   if (error) {
      OnWriteFailed(stream, *error);
   } else {
      WriteNext(stream, false);
   }
}

// A server that does not want the body says so, and may close while it is still being written.
void Helper::OnWriteFailed(Stream* stream, const Exception& error) {
   try {
      if (ReadEarlyAnswer(stream)) {
         Succeed(stream);
         return;
      }
   } catch (const Exception&) {
      // It was none.
   }
   // The error of the write is reported, not what went wrong while looking for an answer.
   RetryOrFail(stream, error);
}

bool Helper::ReadEarlyAnswer(Stream* stream) {
   {
      const Platform::MutexLock lock(_mutex);
      // Before the first piece is written there is nothing to answer, and the request can still be
      // retried.
      if (_stream != stream || _state != State::kWritten) {
         return false;
      }
   }
   auto* const connection = dynamic_cast<HttpConnectionPoolImpl::Cnx*>(stream);
   // The count starts at 1 just to enter the loop. Nothing more to read ends it without an
   // exception, as ReceiveHead sees positive counts only.
   for (int32_t count = 1; connection && count > 0;) {
      count = connection->TryRead(_head.GetSpace(), _head.GetSpaceLeft());
      if (count > 0 && ReceiveHead(stream, count)) {
         return true;
      }
   }
   return false;
}

void Helper::ReadNext(Stream* stream) {
   if (_isSynchronous) {
      // Ends with a complete head or by an exception, which ReceiveHead also throws when the
      // server closes the connection.
      while (!ReceiveHead(stream, stream->Read(_head.GetSpace(), _head.GetSpaceLeft()))) {
      }
      Succeed(stream);
      return;
   }
   stream->AsyncRead(_head.GetSpace(), _head.GetSpaceLeft(),
                     [self = Ref<Helper>(this)](Stream* source, Exception* error, int32_t count) {
                        self->OnReadDone(source, error, count);
                     });
}

void Helper::OnReadDone(Stream* stream, Exception* error, int32_t count) {
   if (error) {
      RetryOrFail(stream, *error);
      return;
   }
   // Checked before the head reader is touched: the request may have ended while the read was
   // under way. The error path above leaves this check to RetryOrFail.
   if (!IsCurrent(stream)) {
      return;
   }
   try {
      if (ReceiveHead(stream, count)) {
         Succeed(stream);
      } else {
         ReadNext(stream);
      }
   } catch (const Exception& exception) {
      RetryOrFail(stream, exception);
   }
}

bool Helper::ReceiveHead(Stream* stream, int32_t count) {
   // A count of zero is the end of the stream, which is an error as long as the head is
   // incomplete.
   if (count <= 0) {
      throw MalformedHeaderException(
            ASPrint("Server closed connection after %1 response bytes read; %2",
                    _head.GetTotalReceived(), stream));
   }
   // Done once, with the first bytes: waiting for the server to begin and waiting for the rest
   // have different limits.
   if (!_hasReadTimeout) {
      _hasReadTimeout = true;
      stream->SetReadTimeout(GetClientReadTimeout(), Logger::kError,
                             "Reading additional bytes from the stream timed out");
   }
   switch (_head.Received(count)) {
      case ResponseHeadReader::Result::kZeroByte:
         throw MalformedHeaderException("Invalid value '");
      case ResponseHeadReader::Result::kTooLong:
         throw MalformedHeaderException(ASPrint("Response header too big; %1, buf.size: %2", stream,
                                                ResponseHeadReader::kMaxLength));
      case ResponseHeadReader::Result::kIncomplete:
         return false;
      case ResponseHeadReader::Result::kComplete:
         break;
   }
   return true;
}

void Helper::Succeed(Stream* stream) {
   // Without a pool the response has nowhere to return the connection to.
   const Ref<HttpConnectionPool> pool = _endsConnection ? nullptr : _pool;
   Ref<ClientResponse> response;
   MakeClientResponse({stream, pool, _spec}, _head, _isHeadRequest, _cookieStore.Get(), response);
   Ref<Stream> released;
   {
      const Platform::MutexLock lock(_mutex);
      // The response was made without the lock, so a cancel or a timeout may have come first.
      if (_stream != stream) {
         return;  // the response is dropped, its connection is closed already
      }
      // Taking the stream out makes every later completion find none. The reference itself goes
      // when the function returns, outside the lock.
      released.Swap(_stream);
      _response = response;
      _state = State::kFinished;
      _finished.NotifyAll();
   }
   Finish();
}

void Helper::RetryOrFail(Stream* stream, const Exception& error) {
   // Copied first, since closing the connection may outlive the caller's error.
   std::unique_ptr<Exception> failure(error.Clone());
   Ref<Stream> failed;
   {
      const Platform::MutexLock lock(_mutex);
      if (_stream != stream) {
         LogSecondary(&error);
         return;
      }
      // One retry at most. If the first write fails in kStarted, the state becomes kRetrying; if
      // the new connection fails as well, the state is no longer kStarted and the error is final.
      if (_state == State::kStarted) {
         _state = State::kRetrying;
         _isConnecting = true;
         failed.Swap(_stream);
         // The first piece has been read already, so the new attempt has to begin at the start.
         _request->Reset();
      }
   }
   if (failed) {
      LogTo(requestLog, Logger::kInfo, "Failed to send request. Retrying. Error: %1",
            failure.get());
      try {
         failed->Close();
         // A pooled connection gives its place back when its last reference goes, so this one is
         // dropped before another connection is asked for.
         failed.Reset();
         // They are as old as the one that failed.
         _pool->CloseIdleConnections(_spec.Get());
         GetConnection();
         return;
      } catch (const Exception& exception) {
         // What prevented the retry replaces the failure that led to it.
         failure.reset(exception.Clone());
      }
   }
   if (SetError(std::move(failure))) {
      Finish();
   }
}

bool Helper::SetError(std::unique_ptr<Exception> error) {
   Ref<PendingRequestItem> pendingConnection;
   Ref<Stream> stream;
   {
      const Platform::MutexLock lock(_mutex);
      if (_state == State::kFinished) {
         LogSecondary(error.get());
         return false;
      }
      LogTo(requestLog, Logger::kTrivia, "Setting error in state %1 : %2",
            static_cast<int32_t>(_state), error.get());
      _state = State::kFinished;
      _error = std::move(error);
      // Both are taken out under the lock and ended after it, so that what they call does not meet
      // a held mutex.
      pendingConnection.Swap(_pendingConnection);
      stream.Swap(_stream);
      _finished.NotifyAll();
   }
   if (pendingConnection) {
      pendingConnection->Cancel(nullptr);
   }
   if (stream) {
      stream->Close();
   }
   return true;
}

void Helper::Finish() {
   // Needs no lock: only the one who ended the request gets here.
   ResponseCallback callback = std::exchange(_callback, nullptr);
   if (!callback) {
      return;
   }
   System::GetProcessPool()->PostCompletion(
         nullptr, 0,
         [self = Ref<Helper>(this), callback = std::move(callback)](Exception*, int32_t) {
            Exception* error = nullptr;
            Ref<ClientResponse> response;
            {
               const Platform::MutexLock lock(self->_mutex);
               // The bare pointer stays valid after the lock, as the error does not change once
               // the request has ended and self keeps its owner.
               error = self->_error.get();
               response = self->_response;
            }
            callback(error, response.Get(), self.Get());
         });
}

bool Helper::Cancel(Exception* reason) {
   if (!SetError(std::unique_ptr<Exception>(reason ? reason->Clone() : new CanceledException))) {
      return false;
   }
   Finish();
   return true;
}

Ref<ClientResponse> Helper::Wait(const Platform::Deadline& deadline) {
   const WaitScope wait;
   System::WaitLimit limit(deadline);
   for (bool isLate = false;;) {
      // SetError locks the mutex itself, so a late waiter first leaves the block below and comes
      // round again. If the answer arrived in between, SetError returns false and the answer is
      // returned in spite of the deadline.
      if (isLate && SetError(std::make_unique<TimeoutException>())) {
         Finish();
      }
      const Platform::MutexLock lock(_mutex);
      while (_state != State::kFinished && !isLate) {
         _finished.WaitUntil(_mutex, limit.GetNext());
         isLate = limit.IsOver();
      }
      if (_state == State::kFinished) {
         if (_error) {
            _error->Throw();
         }
         return _response;
      }
   }
}

}  // namespace Tarvex::Http
