/*
 * Puts together the texts of TLS failures, from a reason, from the findings of a verification or
 * from an error code, and keeps the parts for the getters.
 */
#include "tarvex/ssl/ssl_exceptions.h"

#include "tarvex/core/print_formatter.h"
#include "tarvex/core/string_util.h"
#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/ssl/tls_engine.h"

namespace Tarvex::Ssl {

// The base class gets the whole message, while `_text` keeps the bare reason, without the prefix
// and the meaning of the code.
SSLException::SSLException(int32_t code, const char* text)
      : Exception(StringUtil::StrCat("SSL Exception: ", text,
                                     StringUtil::GetDetailedMessageFromAsioErrorCode(code))),
        _text(text) {}

// The formatted block becomes the reason of the base class, with code 0. So GetText returns all
// the parameters, GetProblemText only what stands last in them. `problemText` must not be null.
SSLVerifyException::SSLVerifyException(const std::string& peerThumbprint,
                                       const std::string& expectedThumbprint,
                                       const std::string& expectedPeerName,
                                       Crypto::Certificate* peerCertificate, bool selfSigned,
                                       uint64_t problemMask, const char* problemText)
      : SSLException(ASPrint("Verification parameters:\nPeerThumbprint: %1\nExpectedThumbprint: "
                             "%2\nExpectedPeerName: %3\n%4",
                             peerThumbprint, expectedThumbprint, expectedPeerName, problemText)
                           .c_str()),
        _peerThumbprint(peerThumbprint),
        _expectedThumbprint(expectedThumbprint),
        _expectedPeerName(expectedPeerName),
        _peerCertificate(peerCertificate),
        _selfSigned(selfSigned),
        _problemMask(problemMask),
        _problemText(problemText) {}

}  // namespace Tarvex::Ssl

Tarvex::Exception* Tarvex::System::MakeSslException(int32_t code) {
   // The crypto library has no text of its own for this one.
   const bool isShortRead = code == Ssl::GetShortReadError().value();
   // The text may come from a temporary string, as the constructor copies it before the statement
   // ends.
   return new Ssl::SSLException(code,
                                isShortRead ? "short read" : Crypto::GetErrorText(code).c_str());
}
