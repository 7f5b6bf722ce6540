/*
 * Puts pipe clients and servers on top of the generic sockets by giving them a NamedPipeResolver.
 * The client makes one for each connect, the server in Listen, which every accept runs first.
 * Streams of both sides take two errors for the end of the data. A listening server refers to
 * itself, so it stays alive until Close is called.
 */
#include "tarvex/stream/named_pipe_stream.h"

#include <boost/asio/error.hpp>

#include "tarvex/core/check_callback.h"
#include "tarvex/platform/error.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/stream/error_codes.h"
#include "tarvex/stream/named_pipe_socket.h"

namespace Tarvex::System {

namespace {

// A pipe also ends when the other side has closed it without reading everything.
void SetEndOfPipe(GenericStream* stream) {
   const boost::system::error_code ends[] = {boost::asio::error::eof,
                                             MakeServiceError(Platform::kErrorBrokenPipe)};
   // A read that meets one of these returns 0 bytes and does not throw.
   stream->SetIgnoredErrorCodes(ends, 2);
}

}  // namespace

// A resolver gives its socket out only once, so each connect needs a new one. Its socket also
// records whom the calling thread impersonates at this moment.
Ref<SocketAddressResolver> NamedPipeClientStreamAsio::MakeResolver(WorkQueue* queue) const {
   return new NamedPipeResolver(_pipeName, _shownName, queue);
}

void NamedPipeClientStreamAsio::Connect() {
   GenericClientSocket::Connect(MakeResolver(GetStepQueue()).Get());
}

void NamedPipeClientStreamAsio::AsyncConnect(
      const Functor<void, NamedPipeClientStream*, Exception*>& callback) {
   GenericClientSocket::AsyncConnect(
         MakeResolver(_completionQueue.Get()).Get(),
         [this, callback](GenericClientSocket*, Exception* error) {
            if (callback) {
               callback(this, error);
            }
         },
         nullptr);
}

void NamedPipeClientStreamAsio::PrepareConnection() {
   SetEndOfPipe(this);
}

// _self is set last: when Bind throws it stays null, and the next accept tries again. After Close
// nothing is bound, and the accept that follows reports the invalid state.
void NamedPipeServerAsio::Listen() {
   const Synchronized lock(this);
   if (_isClosed || _self) {
      return;
   }
   const Ref<SocketAddressResolver> resolver(new NamedPipeResolver(
         _pipeName, _accessFlags, ThreadPoolFair::GetCurrent()->GetIoQueue()));
   Bind(resolver.Get());
   _self = this;
}

void NamedPipeServerAsio::Accept(Ref<Stream>& out) {
   Listen();
   GenericServerSocket::Accept(out);
}

void NamedPipeServerAsio::AsyncAccept(const AcceptCallback& callback) {
   CheckCallback(callback);
   Listen();
   GenericServerSocket::AsyncAccept(
         [this, callback](GenericServerSocket*, Exception* error, Stream* stream) {
            callback(this, error, stream);
         });
}

void NamedPipeServerAsio::AsyncAccept(const Functor<void, ServerSocket*, Exception*>& accepted,
                                      const Functor<void, Stream*, Exception*>& ready) {
   CheckCallback(accepted);
   CheckCallback(ready);
   // The three parameters select the other overload. Both callbacks get the same error, `accepted`
   // first.
   AsyncAccept([accepted, ready](ServerSocket* server, Exception* error, Stream* stream) {
      accepted(server, error);
      ready(stream, error);
   });
}

void NamedPipeServerAsio::Close() {
   // Takes the self-reference over and drops it only on return. It may be the last one, and
   // dropping it earlier could destroy the object while it is locked or still closing.
   Ref<NamedPipeServerAsio> self;
   {
      const Synchronized lock(this);
      _isClosed = true;
      self.Swap(_self);
   }
   GenericServerSocket::Close();
}

void NamedPipeServerAsio::CreateStream(StreamIoObject* object, WorkQueue* queue, Ref<Stream>& out) {
   const Ref<GenericStream> stream(new GenericStream(object, queue));
   SetEndOfPipe(stream.Get());
   out = stream;
}

std::string NamedPipeServerAsio::ToString() const {
   return ASPrint("<server p:0x%1, '%2'>", PrintFormatter(reinterpret_cast<uintptr_t>(this), "%lx"),
                  _pipeName);
}

}  // namespace Tarvex::System
