#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "tarvex/http/message/constants.h"
#include "tarvex/proxy/endpoint_spec.h"
#include "tarvex/proxy/proxied_head.h"

// What changes in a request's head on its way to the back end.
namespace Tarvex::Http {

// The most that RewriteHead adds to a head whose target grows by at most `targetGrowth` and whose
// certificate has at most `certificateSize` characters: the front reserve of a RequestBuffer.
size_t GetMaxHeadGrowth(size_t targetGrowth, size_t certificateSize);

// The target as the endpoint's back end knows it: with the remote namespace in place of the
// server's where the endpoint asks for that, else unchanged. Pass the endpoint that was found, not
// the web-socket spec made from it.
std::string RewriteTarget(const std::string& target, const EndpointSpec& endpoint);

struct HeadEdits {
   std::string_view target = {};  // from RewriteTarget
   // The client's, as it was when the connection was accepted. Back ends believe it, so a request
   // without one must not go on: close the connection.
   std::string_view peerAddress = {};
   bool isSecure = false;              // the client came over TLS
   std::string_view certificate = {};  // the client's, DER in Base64; empty for none
   // For requests that ask for another protocol than a web socket, or to whose endpoint no tunnel
   // can be made: the back end then answers plainly.
   bool removeUpgrade = false;
};

// The head for the back end. A certificate that the client claims in a field of its own never
// passes, nor does an address in one that some servers take for X-Forwarded-For.
std::string RewriteHead(const ProxiedHead& head, const HeadEdits& edits);

}  // namespace Tarvex::Http
