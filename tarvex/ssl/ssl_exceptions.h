#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/exception.h"
#include "tarvex/crypto/certificate.h"

namespace Tarvex::Ssl {

// A failure of TLS: reads "SSL Exception: " and the reason.
class TARVEX_API SSLException : public Exception {
public:
   explicit SSLException(const char* text) : SSLException(0, text) {}
   // Adds what the code of a connection usually means.
   SSLException(int32_t code, const char* text);
   SSLException(const SSLException&) = default;
   TARVEX_EXCEPTION_COPIES(SSLException)

   // The reason alone.
   const std::string& GetText() const { return _text; }

private:
   std::string _text;
};

// The peer did not answer the handshake in time.
class TARVEX_API SSLHandshakeTimeoutException : public SSLException {
public:
   explicit SSLHandshakeTimeoutException(const char* text) : SSLException(text) {}
   SSLHandshakeTimeoutException(const SSLHandshakeTimeoutException&) = default;
   TARVEX_EXCEPTION_COPIES(SSLHandshakeTimeoutException)
};

// The peer is not who it should be: what was expected, what it showed, and what is wrong with it.
class TARVEX_API SSLVerifyException : public SSLException {
public:
   SSLVerifyException(const std::string& peerThumbprint, const std::string& expectedThumbprint,
                      const std::string& expectedPeerName, Crypto::Certificate* peerCertificate,
                      bool selfSigned, uint64_t problemMask, const char* problemText);
   SSLVerifyException(const SSLVerifyException&) = default;
   TARVEX_EXCEPTION_COPIES(SSLVerifyException)

   const std::string& GetPeerThumbprint() const { return _peerThumbprint; }
   const std::string& GetExpectedThumbprint() const { return _expectedThumbprint; }
   const std::string& GetExpectedPeerName() const { return _expectedPeerName; }
   // Null when the peer sent none. No reference is added.
   Crypto::Certificate* GetPeerCertificate() const { return _peerCertificate.Get(); }
   bool IsSelfSigned() const { return _selfSigned; }
   // Bits of SSLProblem (lib/ssl/verify.h).
   uint64_t GetProblemMask() const { return _problemMask; }
   const std::string& GetProblemText() const { return _problemText; }

private:
   std::string _peerThumbprint;
   std::string _expectedThumbprint;
   std::string _expectedPeerName;
   Ref<Crypto::Certificate> _peerCertificate;
   bool _selfSigned;
   uint64_t _problemMask;
   std::string _problemText;
};

}  // namespace Tarvex::Ssl
