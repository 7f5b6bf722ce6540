#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/exception.h"

namespace Tarvex::Crypto {

// A failure of certificates, keys or what is signed with them: reads "Crypto Exception: " and the
// reason.
class TARVEX_API CryptoException : public Exception {
public:
   explicit CryptoException(const char* reason)
         : Exception(std::string("Crypto Exception: ") + reason) {}
   explicit CryptoException(const std::string& reason) : CryptoException(reason.c_str()) {}
   CryptoException(const CryptoException&) = default;
   TARVEX_EXCEPTION_COPIES(CryptoException)
};

// The crypto library's text for one of its error codes.
TARVEX_API std::string GetErrorText(uint32_t code);

// The text of the first error in the calling thread's queue.
TARVEX_API std::string TakeErrorText();

}  // namespace Tarvex::Crypto
