#pragma once

#include <boost/asio/basic_socket_acceptor.hpp>
#include <chrono>

#include "tarvex/stream/io_object_impl.h"
#include "tarvex/stream/socket_object.h"

namespace Tarvex::System {

// What acceptors of every protocol have in common. They fill socket objects of one class, which
// takes a connection over with Assign.
template <typename SocketObject>
class AcceptorObjectImpl : public ObjectImpl, public virtual SocketAcceptorObject {
public:
   using Endpoint = typename SocketObject::Endpoint;

   void Close() override;
   void AsyncAccept(StreamSocketObject* peer, WaitCompletion completion) override;
   int32_t SetNativeOption(int32_t level, int32_t name, const char* value, int32_t length) override;
   std::string ToString() const override;

protected:
   using error_code = boost::system::error_code;
   using NativeAcceptor =
         boost::asio::basic_socket_acceptor<typename Endpoint::protocol_type, IoExecutor>;

   AcceptorObjectImpl(boost::asio::io_context& service, ErrorTranslation translate)
         : _acceptor(service), _translate(translate) {}
   ~AcceptorObjectImpl() override = default;

   // What there is to do before the descriptor is closed.
   virtual void PrepareClose() TARVEX_REQUIRES(_lock) {}
   // Whoever is not is dropped without a word.
   virtual bool IsWelcome(int32_t) { return true; }

   mutable Platform::SharedLock _lock;
   NativeAcceptor _acceptor TARVEX_GUARDED_BY(_lock);

private:
   void Wait(Ref<SocketObject> peer, WaitCompletion completion);
   void Accept(Ref<SocketObject> peer, WaitCompletion completion);
   void CompleteLater(const error_code& error, WaitCompletion completion);

   const ErrorTranslation _translate;
};

}  // namespace Tarvex::System
