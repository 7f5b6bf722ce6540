/*
 * Seals and opens data with AES-256 in GCM mode, in one call each. Both ways go through Start,
 * which sets key and nonce and feeds in the bytes that are authenticated but not encrypted; then
 * the data follows, and last the tag is made or compared. A nonce must not be used twice with the
 * same key.
 */
#include "tarvex/lib/digest/aes_gcm.h"

#include <climits>
#include <cstring>
#include <memory>

#include "tarvex/lib/ssl/crypto_library.h"

namespace {

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

const uint8_t* Bytes(std::string_view text) {
   return reinterpret_cast<const uint8_t*>(text.data());
}

// Sets the cipher up and feeds it what is sealed only.
bool Start(EVP_CIPHER_CTX* cipher, std::string_view key, const uint8_t* nonce,
           std::string_view sealed, std::string_view data, bool encrypt) {
   int length;
   // The key's size is checked first because the library reads the full key whatever the view's
   // length. The limits keep the casts to int from overflowing. A null output marks the bytes as
   // authenticated only.
   return cipher && key.size() == kAesGcmKeySize && data.size() <= INT_MAX &&
          sealed.size() <= INT_MAX &&
          EVP_CipherInit_ex(cipher, EVP_aes_256_gcm(), nullptr, Bytes(key), nonce, encrypt) == 1 &&
          EVP_CipherUpdate(cipher, nullptr, &length, Bytes(sealed),
                           static_cast<int>(sealed.size())) == 1;
}

}  // namespace

bool AesGcm_Encrypt(std::string_view key, const uint8_t* nonce, std::string_view sealed,
                    std::string_view data, uint8_t* out, uint8_t* tag) {
   const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
   int length;
   return Start(cipher.get(), key, nonce, sealed, data, true) &&
          EVP_CipherUpdate(cipher.get(), out, &length, Bytes(data),
                           static_cast<int>(data.size())) == 1 &&
          EVP_CipherFinal_ex(cipher.get(), out + length, &length) == 1 &&
          EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_GET_TAG, kAesGcmTagSize, tag) == 1;
}

bool AesGcm_Decrypt(std::string_view key, const uint8_t* nonce, std::string_view sealed,
                    std::string_view data, const uint8_t* tag, uint8_t* out) {
   const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
   uint8_t expected[kAesGcmTagSize];  // the library takes it as one that may be written to
   memcpy(expected, tag, sizeof expected);
   int length;
   // The plain text reaches `out` before the final step has compared the tag, so it counts only
   // when this returns true.
   if (Start(cipher.get(), key, nonce, sealed, data, false) &&
       EVP_CipherUpdate(cipher.get(), out, &length, Bytes(data), static_cast<int>(data.size())) ==
             1 &&
       EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_SET_TAG, kAesGcmTagSize, expected) == 1 &&
       EVP_CipherFinal_ex(cipher.get(), out + length, &length) == 1) {
      return true;
   }
   // Wipes the unproven plain text; `out` must have room for all of `data` even on failure.
   OPENSSL_cleanse(out, data.size());
   return false;
}
