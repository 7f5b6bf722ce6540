#pragma once

#include <string>

#include "tarvex/core/stream.h"

namespace Tarvex::Ssl {

// A TLS connection over another stream. Run one handshake before reading or writing; while it runs,
// reads are refused. The peer that it found is the stream's SSLBindingInfo. A connection that is
// cut ends like one that is complete: what is sent has to tell its own length.
class TARVEX_API SSLStream : public virtual System::Stream {
public:
   // The exception is null on success and belongs to the caller: clone it to keep it.
   using HandshakeCallback = Functor<void, Exception*>;

   // As a client: goes on only with a peer that a trusted authority calls `peerName`, or whose
   // certificate has the thumbprint: "0A:1B:..." by SHA-1, SHA-224, SHA-256, SHA-384 or SHA-512.
   // One of the two may be empty. SSLVerifyException when the peer is refused. When it is silent,
   // TimeoutException, and SSLHandshakeTimeoutException for the asynchronous forms.
   virtual void ClientHandshake(const std::string& peerName, const std::string& thumbprint) = 0;
   // Succeeds also when the client shows no certificate, or a bad one: ask IsTrusted of its
   // SSLBindingInfo, which is missing when there is none.
   virtual void ServerHandshake() = 0;
   virtual void AsyncClientHandshake(const std::string& peerName, const std::string& thumbprint,
                                     const HandshakeCallback& callback) = 0;
   virtual void AsyncServerHandshake(const HandshakeCallback& callback) = 0;
   // Asks the client of a running connection for a certificate, which an authority of the PEM file
   // should have signed, or one that the context trusts when the name is empty. With
   // EnableCRLCheck, the file holds the revocation lists of its authorities, too. `ready` runs when
   // the request has been sent, `done` exactly once when the client has answered or refused, or the
   // connection has ended. Reads and writes go on meanwhile; the answer comes with the reads, and
   // their time-out limits it. When the request can't be sent or the file not be read, both get the
   // exception.
   virtual void AsyncRenegotiate(const std::string& clientCaFile, const HandshakeCallback& ready,
                                 const HandshakeCallback& done) = 0;
};

}  // namespace Tarvex::Ssl
