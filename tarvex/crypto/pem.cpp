#include "tarvex/crypto/pem.h"

#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/lib/file/secret_file.h"
#include "tarvex/platform/error.h"

namespace Tarvex::Crypto {

namespace {

// Without a callback the crypto library takes this as the pass phrase; given nothing at all, it
// would ask at the terminal.
void* AsArgument(const std::string& passPhrase) {
   return const_cast<char*>(passPhrase.c_str());
}

}  // namespace

SecretBytes ReadPemFile(const std::string& path, const std::string& what) {
   SecretBytes bytes;
   if (!File_ReadSecret(path, bytes)) {
      throw CryptoException(Platform::ErrorText(Platform::GetLastError()) + what);
   }
   return bytes;
}

BioHandle OpenPem(const void* text, int32_t length, const std::string& what) {
   // A negative length would stand for a terminated text.
   BioHandle pem(length < 0 ? nullptr : BIO_new_mem_buf(length == 0 ? "" : text, length));
   if (!pem) {
      throw CryptoException(TakeErrorText() + what);
   }
   return pem;
}

X509Handle ReadCertificate(BIO* pem, const std::string& passPhrase) {
   X509Handle certificate(PEM_read_bio_X509(pem, nullptr, nullptr, AsArgument(passPhrase)));
   if (!certificate) {
      const unsigned long error = ERR_peek_last_error();
      if (ERR_GET_LIB(error) != ERR_LIB_PEM || ERR_GET_REASON(error) != PEM_R_NO_START_LINE) {
         throw CryptoException(TakeErrorText());
      }
   }
   return certificate;
}

PKeyHandle ReadPrivateKey(BIO* pem, const std::string& passPhrase) {
   PKeyHandle key(PEM_read_bio_PrivateKey(pem, nullptr, nullptr, AsArgument(passPhrase)));
   if (!key) {
      throw CryptoException(TakeErrorText());
   }
   return key;
}

}  // namespace Tarvex::Crypto
