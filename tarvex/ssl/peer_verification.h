#pragma once

#include <memory>
#include <string>

#include "tarvex/core/binding_info.h"
#include "tarvex/core/exception.h"
#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/ssl/verify_internal.h"

// How a TLS stream has its peer verified: attach before the handshake; after it take the binding
// info when it succeeded, or the exception when it failed. One thread at a time for a connection.
namespace Tarvex::Ssl {

// Expects a peer for the next handshake. InvalidArgumentException when a text is too long.
// `systemStore` says whether only the connection's own authorities can make the peer trusted.
void AttachVerifyParam(SSL* connection, const std::string& hostName, const std::string& thumbprint,
                       SSLVerifyMode mode, SystemStore systemStore = SystemStore::kAsk);

// Empty when the verification did not refuse the peer, so that the handshake failed for another
// reason.
void TakeVerifyException(SSL* connection, std::shared_ptr<Exception>& out);

// Empty when the peer was not verified or sent no certificate. From now on a server that asks for a
// new handshake must show the same certificate: nothing else would tell who it is.
void TakePeerBindingInfo(SSL* connection, Ref<System::SSLBindingInfo>& out);

}  // namespace Tarvex::Ssl
