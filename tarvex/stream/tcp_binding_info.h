#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <string>

#include "tarvex/core/binding_info.h"

namespace Tarvex::System {

// One end of a TCP connection.
class TCPBindingInfoAsio : public ObjectImpl, public virtual TCPBindingInfo {
public:
   explicit TCPBindingInfoAsio(const boost::asio::ip::tcp::endpoint& endpoint)
         : _endpoint(endpoint) {}

   std::string GetAddress() override { return _endpoint.address().to_string(); }
   int32_t GetPort() override { return _endpoint.port(); }
   std::string ToString() const override;

   const boost::asio::ip::tcp::endpoint& GetEndpoint() const { return _endpoint; }

private:
   const boost::asio::ip::tcp::endpoint _endpoint;
};

// Null for null; TypeMismatchException for an object of another kind.
TCPBindingInfoAsio* CastToTCPBindingInfoAsio(BindingInfo* info);
TCPBindingInfo* CastToTCPBindingInfo(BindingInfo* info);

// An address as numbers, IPv6 or IPv4, never a name; empty for any. A negative port becomes 0.
boost::asio::ip::tcp::endpoint ParseBindAddress(const std::string& address, int32_t port);

}  // namespace Tarvex::System
