#pragma once

#include <memory>
#include <optional>

#include "tarvex/platform/identity.h"
#include "tarvex/platform/named_pipe.h"
#include "tarvex/stream/acceptor_object_impl.h"
#include "tarvex/stream/address_resolver.h"
#include "tarvex/stream/security_descriptor.h"

namespace Tarvex::System {

// One end of a named pipe. What was written reaches the other side also after a close.
class NamedPipeObjectAsio : public StreamIoObjectImpl<LocalNativeSocket>,
                            public virtual StreamSocketObject {
public:
   using Endpoint = boost::asio::local::stream_protocol::endpoint;

   // How long a client waits for a server that has too many callers.
   static constexpr std::chrono::seconds kConnectLimit{30};

   // For a client. The server sees it as the user whom the calling thread impersonates, if any.
   // Messages have the shown name.
   NamedPipeObjectAsio(boost::asio::io_context& service, const std::string& name,
                       const std::string& shownName);

   // The pipe is opened by connecting, and has the system's buffers.
   void Open() override {}
   void SetReceiveBufferSize(int32_t) override {}
   void SetSendBufferSize(int32_t) override {}
   void AsyncConnect(WaitCompletion completion) override;
   void Close() override;
   void FetchBindingInfo(const std::type_info*& kind, Ref<BindingInfo>& local,
                         Ref<BindingInfo>& peer) override;

   // Takes the descriptor of an accepted connection over, which makes this the server's end.
   void Assign(int32_t descriptor, const Endpoint& remote, error_code& error);

private:
   void TryConnect(std::chrono::steady_clock::time_point end);

   const std::string _name;
   const std::string _shownName;
   std::unique_ptr<const Platform::Identity> _caller;
   std::shared_ptr<const Platform::Identity> _client TARVEX_GUARDED_BY(_lock);
   // Of the connect in progress.
   WaitCompletion _connected TARVEX_GUARDED_BY(_lock);
   std::optional<IoTimer> _nextTry TARVEX_GUARDED_BY(_lock);
};

// Serves the clients whom the descriptor, if there is one, allows to.
class NamedPipeAcceptorObjectAsio : public AcceptorObjectImpl<NamedPipeObjectAsio> {
public:
   NamedPipeAcceptorObjectAsio(boost::asio::io_context& service, const std::string& name,
                               std::optional<SecurityDescriptor> access, bool forEveryone);

   void Open() override {}
   void BindAndListen() override;
   void SetReceiveBufferSize(int32_t) override {}
   void SetSendBufferSize(int32_t) override {}
   void GetBindingInfo(Ref<BindingInfo>& out) override;

private:
   void PrepareClose() override TARVEX_REQUIRES(_lock);
   bool IsWelcome(int32_t descriptor) override;

   const std::string _name;
   const std::optional<SecurityDescriptor> _access;
   const bool _forEveryone;
   std::optional<Platform::PipeFile> _file TARVEX_GUARDED_BY(_lock);
};

// A pipe has one address, and nothing to look up.
class NamedPipeResolver : public ObjectImpl, public virtual SocketAddressResolver {
public:
   // For a client, whose completions run on the queue.
   NamedPipeResolver(const std::string& name, const std::string& shownName,
                     WorkQueue* completionQueue);
   // For a server.
   NamedPipeResolver(const std::string& name, int32_t accessFlags, WorkQueue* queue);

   void Resolve() override {}
   void AsyncResolve(StreamIoObject::WaitCompletion completion) override;
   bool NextSocket(BindingInfo* local, Ref<StreamSocketObject>& out) override;
   bool NextAcceptor(Ref<SocketAcceptorObject>& out, SocketFactory& factory,
                     int32_t& rank) override;
   void Cancel() override {}
   std::string ToString() const override;

private:
   boost::asio::io_context& _service;
   const std::string _shownName;
   const Ref<WorkQueue> _queue;
   Ref<StreamSocketObject> _socket;
   Ref<SocketAcceptorObject> _acceptor;
};

}  // namespace Tarvex::System
