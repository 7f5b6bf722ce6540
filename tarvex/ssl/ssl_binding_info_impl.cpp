/*
 * Records the verdict on a peer and prints the peer's subject with it.
 */
#include "tarvex/ssl/ssl_binding_info_impl.h"

#include "tarvex/core/print_formatter.h"

namespace Tarvex::Ssl {

// The text is copied into a std::string, so it must not be null.
void SSLBindingInfoImpl::SetOutcome(bool trusted, bool trustedAndHostMatched,
                                    const char* problemText) {
   _trusted = trusted;
   _trustedAndHostMatched = trustedAndHostMatched;
   _problemText = problemText;
}

std::string SSLBindingInfoImpl::ToString() const {
   return ASPrint("<SSL '%1', trusted: %2>", _subject, _trusted);
}

}  // namespace Tarvex::Ssl
