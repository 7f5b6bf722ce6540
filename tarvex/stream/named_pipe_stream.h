#pragma once

#include "tarvex/stream/generic_client_socket.h"
#include "tarvex/stream/generic_server_socket.h"

namespace Tarvex::System {

// The client's end of a named pipe. A connect that has failed may be tried again.
class NamedPipeClientStreamAsio : public GenericClientSocket, public virtual NamedPipeClientStream {
public:
   explicit NamedPipeClientStreamAsio(const std::string& name)
         : _pipeName(name), _shownName(name) {}
   NamedPipeClientStreamAsio(const std::string& name, WorkQueue* queue)
         : GenericClientSocket(queue), _pipeName(name), _shownName(name) {}

   // See stream_control.h.
   void SetShownName(const std::string& name) { _shownName = name; }

   void Connect() override;
   void AsyncConnect(const Functor<void, NamedPipeClientStream*, Exception*>& callback) override;

protected:
   void PrepareConnection() override;
   bool MayTryAgain() const override { return true; }

private:
   Ref<SocketAddressResolver> MakeResolver(WorkQueue* queue) const;

   const std::string _pipeName;
   std::string _shownName;
};

// Listens from the first accept on, and lives from then until Close, whoever holds it.
class NamedPipeServerAsio : public GenericServerSocket, public virtual NamedPipeServer {
public:
   using AcceptCallback = System::AcceptCallback;

   NamedPipeServerAsio(const std::string& name, int32_t accessFlags)
         : _pipeName(name), _accessFlags(accessFlags) {}

   void Accept(Ref<Stream>& out) override;
   // SystemException when it cannot listen; the next accept tries again.
   void AsyncAccept(const AcceptCallback& callback) override;
   void AsyncAccept(const Functor<void, ServerSocket*, Exception*>& accepted,
                    const Functor<void, Stream*, Exception*>& ready) override;
   void Close() override;
   std::string ToString() const override;

protected:
   void CreateStream(StreamIoObject* object, WorkQueue* queue, Ref<Stream>& out) override;

private:
   void Listen();

   const std::string _pipeName;
   const int32_t _accessFlags;
   bool _isClosed TARVEX_GUARDED_BY(this) = false;
   Ref<NamedPipeServerAsio> _self TARVEX_GUARDED_BY(this);  // while it listens
};

}  // namespace Tarvex::System
