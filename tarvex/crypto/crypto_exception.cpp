/*
 * Turns the crypto library's error codes into text. TakeErrorText also removes the error from the
 * queue, so calling it again gives the next one.
 */
#include "tarvex/crypto/crypto_exception.h"

#include "tarvex/lib/ssl/crypto_library.h"

namespace Tarvex::Crypto {

std::string GetErrorText(uint32_t code) {
   char text[256] = "";
   ERR_error_string_n(code, text, sizeof text);
   return text;
}

std::string TakeErrorText() {
   return GetErrorText(static_cast<uint32_t>(ERR_get_error()));
}

}  // namespace Tarvex::Crypto
