/*
 * Puts a TLS connection in the place of an existing stream's transport and runs its handshakes. A
 * handshake occupies the stream's read operation and swaps the caller's read time-out for its own;
 * at its end the operation is freed and the time-out restored before the callback learns the
 * result. The blocking forms start an asynchronous handshake and wait for its callback. A
 * renegotiation leaves the read operation alone: it sets the authorities and sends the request in
 * one locked step, then waits for the answer that the reads bring in. Handshakes of both kinds,
 * once under way, end in ReportHandshake, which publishes the peer and admits the next request.
 */
#include "tarvex/ssl/ssl_stream_asio.h"

#include <boost/asio/error.hpp>
#include <chrono>
#include <map>

#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/crypto/named_file.h"
#include "tarvex/lib/ssl/server_certificate_internal.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/platform/path.h"
#include "tarvex/pool/completion_waiter.h"
#include "tarvex/pool/step_queue.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/ssl/init_ssl.h"
#include "tarvex/ssl/peer_verification.h"
#include "tarvex/ssl/revocation_lists.h"
#include "tarvex/ssl/ssl_binding_info_impl.h"
#include "tarvex/ssl/ssl_exceptions.h"
#include "tarvex/stream/error_codes.h"
#include "tarvex/stream/io_log.h"

namespace Tarvex::Ssl {

using boost::system::error_code;
using Service::Logger;
using Service::LogTo;
using System::GenericStream;
using System::ioLog;

namespace {

using StoreHandle = std::unique_ptr<X509_STORE, CryptoReleaser<X509_STORE_free>>;

// Frees the names together with the list, since UseClientAuthorities fills it with copies that
// nobody else owns.
struct NamesReleaser {
   void operator()(STACK_OF(X509_NAME) * names) const {
      sk_X509_NAME_pop_free(names, X509_NAME_free);
   }
};
using NamesHandle = std::unique_ptr<STACK_OF(X509_NAME), NamesReleaser>;

// Where the pool computes keys. Beside its queue for I/O and not in it, or whoever has work there
// would wait until all who want to connect have had their turn. What the library has to do itself
// goes before that, with all its steps.
Ref<System::WorkQueue> GetHandshakeQueue(System::WorkQueue* streamQueue) {
   if (System::IsStepQueue(streamQueue)) {
      return streamQueue;
   }
   constexpr char kName[] = "tarvexTlsHandshakeQueue";
   System::ThreadPool* const pool = System::ThreadPoolFair::GetOf(streamQueue);
   // Looking up and creating have to be one step. Two handshakes that start at once would
   // otherwise both find no queue, and both create one.
   static Platform::Mutex mutex;
   const Platform::MutexLock lock(mutex);
   Ref<System::WorkQueue> queue;
   pool->GetWorkQueue(kName, queue);
   if (!queue) {
      pool->CreateFairWorkQueue({kName, 8, "", 1}, queue);
   }
   return queue;
}

Ref<SslStreamObject> WrapInSsl(SSL_CTX* context, const GenericStream& stream) {
   const Ref<System::StreamIoObject> transport = stream.GetIoObject();
   // The constructor takes the I/O object away from the stream that it wraps, so an attempt to
   // wrap the same stream a second time ends here.
   if (!transport) {
      throw InvalidStateException();
   }
   const Ref<System::WorkQueue> workers = GetHandshakeQueue(stream.GetWorkQueue());
   return MakeRef<SslStreamObject>(transport.Get(), context, workers.Get());
}

// The reason that the verification left with the connection wins over the error code and over a
// time-out, because the code alone can't say why the peer was refused. Takes the object's lock
// through UseSslHandle, so it must not be called from a function that runs under that lock.
std::unique_ptr<Exception> MakeHandshakeException(const char* name, SslStreamObject& object,
                                                  const error_code& error, bool timedOut) {
   std::shared_ptr<Exception> refusal;
   bool isServer = false;
   object.UseSslHandle([&](SSL* connection) {
      TakeVerifyException(connection, refusal);
      isServer = SSL_is_server(connection);
   });
   std::unique_ptr<Exception> exception;
   if (refusal) {
      // A shared pointer can't give up what it owns, so the caller gets a copy of its own.
      exception.reset(refusal->Clone());
   } else {
      System::MakeExceptionFromErrorCode(error, exception);
      if (timedOut) {
         // Changes the type and keeps the text, so that callers can catch a silent peer apart from
         // other failures.
         exception = std::make_unique<SSLHandshakeTimeoutException>(exception->what());
      }
   }
   // What a client does is no error of the server.
   LogTo(ioLog, isServer ? Logger::kVerbose : Logger::kError, "%1; %2; error: %3", name, &object,
         exception->what());
   return exception;
}

// Publishes the peer of a handshake that succeeded, and tells how it went.
void ReportHandshake(const char* name, SslStreamObject& object, const error_code& error,
                     bool timedOut, const SSLStream::HandshakeCallback& callback) {
   std::unique_ptr<Exception> exception;
   if (!error) {
      Ref<System::SSLBindingInfo> peer;
      object.UseSslHandle([&](SSL* connection) { TakePeerBindingInfo(connection, peer); });
      // Stands outside the function above because SetBindingInfo takes the same lock as
      // UseSslHandle. It replaces both sides, so after a renegotiation the earlier peer is gone,
      // also when the new handshake found none.
      object.SetBindingInfo(MakeRef<SSLBindingInfoImpl>().Get(), peer.Get());
   } else if (callback) {
      // Without a callback nobody would receive the exception, so it is neither made nor logged.
      exception = MakeHandshakeException(name, object, error, timedOut);
   }
   object.EndRequest();  // the callback may make the next one
   if (callback) {
      callback(exception.get());
   }
}

// Has to follow directly on the library call that it judges: the text comes from the library's
// pending errors, and another call in between could change them.
void Check(bool succeeded) {
   if (!succeeded) {
      throw SSLException(Crypto::TakeErrorText().c_str());
   }
}

// A file that is named to clients: kept, since any client may cause the next look at it.
struct ClientAuthorities {
   std::shared_ptr<AuthorityFile> file;
   std::shared_ptr<RevocationLists> lists;
   std::shared_ptr<const AuthorityFile::Contents> contents = {};
};

// Gives the authorities of a file, with one entry for each native path, so that connections which
// name the same file share its contents and revocation lists. Throws when the path can't be
// converted, the file can't be read, or it holds no certificate; AsyncRenegotiate passes these
// exceptions to its callbacks.
ClientAuthorities LoadClientAuthorities(const std::string& path) {
   const Crypto::NamedFile named(path);
   std::string native;
   if (!Platform::ToNativePath(path, native)) {
      throw SystemException();
   }
   static Platform::Mutex mutex;
   // Allocated and not destroyed, so that threads which still run while the process exits find the
   // map intact.
   static auto& loaded = *new std::map<std::string, ClientAuthorities>;
   ClientAuthorities found;
   {
      const Platform::MutexLock lock(mutex);
      ClientAuthorities& entry = loaded[native];
      if (!entry.file) {
         entry = {std::make_shared<AuthorityFile>(native), std::make_shared<RevocationLists>()};
      }
      // The copied pointers keep the file and its lists alive after the lock is released, even
      // when another thread erases the entry.
      found = entry;
   }
   // Done without the lock, which guards just the map: a slow file then doesn't hold up those who
   // ask for another one.
   found.contents = found.file->Get();
   if (!found.contents->failure.empty()) {
      if (found.contents->number == 1) {
         // Never read so far. A host may make the path of what a client says, so it leaves no
         // trace.
         const Platform::MutexLock lock(mutex);
         const auto entry = loaded.find(native);
         // While the file was being read, another thread may have erased the entry and a third one
         // made a new entry for the same path. Comparing the file makes sure that only the entry
         // whose read failed is removed.
         if (entry != loaded.end() && entry->second.file == found.file) {
            loaded.erase(entry);
         }
      }
      throw SSLException(found.contents->failure.c_str());
   }
   if (found.contents->certificates.empty()) {
      throw SSLException("no certificate found");
   }
   found.lists->AddFile(native, found.file);
   return found;
}

// Makes these authorities the only ones whose clients this connection trusts, and names them to the
// client. Where the context asks for revocation lists, those of the file count. Without a file both
// are the context's again.
void UseClientAuthorities(SSL* connection, const ClientAuthorities& authorities) {
   const CryptoErrorScope errors;
   // The contents are null just for an empty file name. Setting null then undoes what an earlier
   // request with a file has left on this connection.
   if (!authorities.contents) {
      SSL_set_client_CA_list(connection, nullptr);
      Check(SSL_set1_verify_cert_store(connection, nullptr) == 1);
      return;
   }
   const StoreHandle store(X509_STORE_new());
   Check(store != nullptr);
   RevocationLists::Attach(store.get(), authorities.lists);
   // A new store knows nothing of the context's settings, such as the flags that ask for
   // revocation lists, so they are copied from the context's store.
   X509_STORE_set1_param(
         store.get(), X509_STORE_get0_param(SSL_CTX_get_cert_store(SSL_get_SSL_CTX(connection))));
   NamesHandle names(sk_X509_NAME_new_null());
   const std::vector<X509Handle>& certificates = authorities.contents->certificates;
   for (auto next = certificates.begin(); next != certificates.end(); ++next) {
      Check(X509_STORE_add_cert(store.get(), next->get()) == 1);
      const auto hasSameName = [next](const X509Handle& earlier) {
         return X509_subject_name_cmp(earlier.get(), next->get()) == 0;
      };
      // Every certificate goes into the store, but each name goes to the client once. For subjects
      // A, B, A the range before the third holds A already, so the list stays A, B. This happens
      // when a file holds both the old and the renewed certificate of one authority.
      if (std::none_of(certificates.begin(), next, hasSameName)) {
         // The list owns its names, while this one belongs to the certificate, hence the copy.
         Check(sk_X509_NAME_push(names.get(), X509_NAME_dup(X509_get_subject_name(next->get()))) >
               0);
      }
   }
   // The connection takes over the list, so the handle has to let go of it or it would be freed
   // twice. The store below is counted instead: the connection adds its own reference, and the
   // handle drops the one held here.
   SSL_set_client_CA_list(connection, names.release());
   Check(SSL_set1_verify_cert_store(connection, store.get()) == 1);
}

}  // namespace

SSLStreamAsio::SSLStreamAsio(SSL_CTX* context, GenericStream& stream, bool requestClientCertificate,
                             SystemStore clientStore)
      : GenericStream(stream.GetWorkQueue(), stream.GetCompletionQueue()),
        _object(WrapInSsl(context, stream)),
        _requestClientCertificate(requestClientCertificate),
        _clientStore(clientStore) {
   std::vector<error_code> ends;
   stream.GetIgnoredErrorCodes(ends);
   ends.push_back(boost::asio::error::eof);
   // The peer went without the closing notification, as many do.
   ends.push_back(GetShortReadError());
   SetIgnoredErrorCodes(ends.data(), static_cast<int32_t>(ends.size()));
   SetIoObject(_object.Get());
   // Comes last, so that the stream still has its I/O object if something above throws. From here
   // on two streams can't both read from the same transport.
   stream.SetIoObject(nullptr);
}

// After a time-out the object is aborted before the base class closes. The object's ordinary Close
// may send the closing notification, which would tell the peer that a connection cut short was
// complete.
void SSLStreamAsio::CloseNoLock() {
   const bool timedOut =
         _readOp.state == OperationState::kTimedOut || _writeOp.state == OperationState::kTimedOut;
   if (timedOut && _object->IsOpen()) {
      _object->Abort();
   }
   GenericStream::CloseNoLock();
}

// Marks the read operation as started for the whole handshake, which is what refuses reads
// meanwhile, until HandshakeCompleted ends it. If a read or another handshake is in progress,
// nothing is started or changed, and the callback gets the refusal through PostRefusal.
void SSLStreamAsio::StartHandshake(bool asServer, const HandshakeCallback& callback,
                                   System::WorkQueue* queue) {
   std::unique_ptr<Exception> refusal;
   {
      const System::Synchronized lock(this);
      if (CheckNotInProgress(_readOp, refusal)) {
         MarkOperationStart(_readOp);
      }
   }
   if (refusal) {
      if (callback) {
         PostRefusal(*refusal, callback);
      }
      return;
   }
   // Counted after the last early return, because HandshakeCompleted is what takes it off again.
   ++_handshakes;
   // The caller's own time-out is for what it reads.
   const Timeout readTimeout = GetReadTimeout();
   {
      const System::Synchronized lock(this);
      _delaysReadTimeout = true;
      _nextReadTimeout = readTimeout;
   }
   // Names the base class on purpose: with _delaysReadTimeout set, the override would just note
   // this value for later.
   GenericStream::SetReadTimeout(GetHandshakeTimeout().count(),
                                 asServer ? Logger::kTrivia : Logger::kError,
                                 "SSL Async Handshake Timeout");
   // The queue decides two things: where the callback runs, and whether the costly steps go to the
   // urgent workers. The bound function holds a reference, so the stream lives until the handshake
   // has been reported.
   _object->AsyncHandshake(
         asServer, System::IsStepQueue(queue),
         System::BindToQueue<const error_code&>(
               queue, [self = Ref<SSLStreamAsio>(this), callback](const error_code& error) {
                  self->HandshakeCompleted(error, callback);
               }));
}

// During a handshake the last value wins: of 10 and then 20, only 20 reaches the base class at the
// end. A null text is noted as an empty one, since a string can't be made from null.
void SSLStreamAsio::SetReadTimeout(int64_t timeout, int32_t logLevel, const char* text) {
   {
      const System::Synchronized lock(this);
      if (_delaysReadTimeout) {
         _nextReadTimeout = {timeout, logLevel, text ? text : ""};
         return;
      }
   }
   GenericStream::SetReadTimeout(timeout, logLevel, text);
}

// Frees the read operation and restores the time-out before it reports, so that the callback can
// start a read at once, and under the caller's own time-out.
void SSLStreamAsio::HandshakeCompleted(const error_code& error, const HandshakeCallback& callback) {
   --_handshakes;
   bool timedOut = false;
   {
      const System::Synchronized lock(this);
      timedOut = EndOperation(_readOp, OperationState::kIdle);
   }
   // Once more when the caller sets another at this moment.
   for (;;) {
      std::optional<Timeout> next;
      {
         const System::Synchronized lock(this);
         // The first round takes the noted value and leaves _delaysReadTimeout set. A value that
         // arrives while the base class is being called is therefore noted too, and the second
         // round takes it. The round that finds none clears the flag under the same lock, so no
         // value falls between the two.
         next.swap(_nextReadTimeout);
         _delaysReadTimeout = next.has_value();
      }
      if (!next) {
         break;
      }
      GenericStream::SetReadTimeout(next->time, next->logLevel, next->text.c_str());
   }
   ReportHandshake("HandshakeCb", *_object, error, timedOut, callback);
}

void SSLStreamAsio::AsyncClientHandshake(const std::string& peerName, const std::string& thumbprint,
                                         const HandshakeCallback& callback) {
   StartClientHandshake(peerName, thumbprint, callback, _completionQueue.Get());
}

void SSLStreamAsio::StartClientHandshake(const std::string& peerName, const std::string& thumbprint,
                                         const HandshakeCallback& callback,
                                         System::WorkQueue* queue) {
   LogTo(ioLog, Logger::kVerbose,
         "SSL client handshake: (%1), expectedServerName (%2), expectedServerThumbprint (%3), "
         "unverifiedAction (fail)",
         _object, peerName, thumbprint);
   // Both have to be set before the first step, because the client's first message already carries
   // the server name.
   _object->UseSslHandle([&](SSL* connection) {
      AttachVerifyParam(connection, peerName, thumbprint, kSSLVerifyServer);
      SSLSetServerName(connection, peerName.c_str());
   });
   StartHandshake(false, callback, queue);
}

void SSLStreamAsio::AsyncServerHandshake(const HandshakeCallback& callback) {
   LogTo(ioLog, Logger::kVerbose, "SSL server handshake: (%1), requestClientCertificate (%2)",
         _object, _requestClientCertificate);
   _object->UseSslHandle([this](SSL* connection) {
      SSLCheckOwnCertificate(connection);
      if (_requestClientCertificate) {
         // No name or thumbprint is expected of a client: whether it is trusted depends on the
         // authorities alone.
         AttachVerifyParam(connection, "", "", kSSLVerifyClient, _clientStore);
      }
   });
   StartHandshake(true, callback, _completionQueue.Get());
}

namespace {

// Runs an asynchronous handshake and waits for its end.
template <typename Start>
void WaitForHandshake(const Start& start) {
   // The callback shares ownership of the waiter, so one that comes after the wait has given up
   // still finds it.
   const Ref<System::CompletionWaiter> waiter = MakeRef<System::CompletionWaiter>();
   start([waiter](Exception* error) { waiter->Complete(error); });
   waiter->WaitForCompletion(GetHandshakeTimeout().count());
}

}  // namespace

void SSLStreamAsio::ClientHandshake(const std::string& peerName, const std::string& thumbprint) {
   // With both empty there would be nothing to measure the server by.
   if (peerName.empty() && thumbprint.empty()) {
      throw InvalidArgumentException("SSL client handshake: missing peerName or thumbprint");
   }
   // The caller may hold a lock for which all that is in its queue waits.
   System::WorkQueue* const steps =
         System::GetStepQueue(System::ThreadPoolFair::GetOf(GetWorkQueue()));
   WaitForHandshake([&](const HandshakeCallback& callback) {
      StartClientHandshake(peerName, thumbprint, callback, steps);
   });
}

void SSLStreamAsio::ServerHandshake() {
   // The callback runs in the completion queue, so that queue needs a free thread while the caller
   // blocks here.
   WaitForHandshake([&](const HandshakeCallback& callback) { AsyncServerHandshake(callback); });
}

void SSLStreamAsio::AsyncRenegotiate(const std::string& clientCaFile,
                                     const HandshakeCallback& ready,
                                     const HandshakeCallback& done) {
   std::shared_ptr<Exception> failure;
   try {
      ClientAuthorities authorities;
      if (!clientCaFile.empty()) {
         authorities = LoadClientAuthorities(clientCaFile);
      }
      // Setting the authorities and sending the request share one locked step, so no read gets in
      // between. A request refused because another is in progress throws before this function
      // runs, and leaves the settings of the running one as they are.
      _object->RequestHandshake([&](SSL* connection) {
         UseClientAuthorities(connection, authorities);
         // The authorities of a file are meant to be the only ones, so the system's are left out
         // then.
         AttachVerifyParam(connection, "", "", kSSLVerifyClient,
                           clientCaFile.empty() ? _clientStore : SystemStore::kIgnore);
      });
   } catch (const Exception& exception) {
      failure.reset(exception.Clone());
   }
   System::PreparedItem item(_completionQueue.Get());
   // Both callbacks are posted and don't run within this call. AwaitAnswer starts after `ready`
   // has returned, so `done` can't overtake it, even when the answer has been read by then: the
   // wait finds the handshake over and completes at once.
   item.Fill([self = Ref<SSLStreamAsio>(this), failure, ready, done] {
      if (ready) {
         ready(failure.get());
      }
      if (!failure) {
         self->AwaitAnswer(done);
      } else if (done) {
         done(failure.get());
      }
   });
   item.Post();
}

void SSLStreamAsio::AwaitAnswer(const HandshakeCallback& done) {
   // The object may store this completion in itself, so a counted reference here would be a cycle
   // that keeps the object alive until the handshake ends. The plain pointer becomes a reference
   // when the completion is called, for the time that the item spends in the queue.
   _object->AsyncWaitHandshaken([object = _object.Get(), done,
                                 item = System::PreparedItem(_completionQueue.Get())](
                                      const error_code& error) mutable {
      item.Fill([object = Ref<SslStreamObject>(object), done, error] {
         // A renegotiation has no stream operation of its own whose state could tell of a
         // time-out, so the error code has to.
         const bool timedOut = error == System::MakeServiceError(Platform::kErrorSocketTimedOut);
         ReportHandshake("RenegotiateHandshakeCb", *object, error, timedOut, done);
      });
      item.Post();
   });
}

}  // namespace Tarvex::Ssl
