#include "tarvex/lib/user/protected_data.h"

#include <openssl/evp.h>

#include <memory>

#include "tarvex/lib/misc/random.h"
#include "tarvex/lib/misc/secret.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/identity.h"
#include "tarvex/platform/settings.h"

using namespace Tarvex::Platform;

// Stored are the description, a NUL, the nonce, the tag and the encrypted data.

namespace {

constexpr char kSettingsKey[] = "SOFTWARE\\Wow6432Node\\Ostrel, Inc.\\Ostrel Harborline";
constexpr char kEntropySetting[] = "ProtectionEntropy";
constexpr char kDefaultEntropy[] = "Ostrel Harborline Data1";
constexpr size_t kKeySize = 32;
constexpr size_t kNonceSize = 12;
constexpr size_t kTagSize = 16;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

unsigned char* Bytes(std::string& text) {
   return reinterpret_cast<unsigned char*>(text.data());
}

const unsigned char* Bytes(const std::string& text) {
   return reinterpret_cast<const unsigned char*>(text.data());
}

// Each user has a key of their own: other users' keys can't be read.
std::string KeySetting() {
   return "ProtectionKey." + std::to_string(GetThreadIdentity().user);
}

bool MakeKey(std::string& key) {
   // Replaced by the stored key when there is one.
   key.assign(kKeySize, '\0');
   return (RandomBytesWin32(key.size(), key.data()) || Fail(kErrorIoDevice)) &&
          WriteSettingOnce(kSettingsKey, KeySetting(), key, true);
}

// What is sealed with the data but not stored with it, besides the description.
bool GetEntropy(std::string& entropy) {
   if (ReadSetting(kSettingsKey, kEntropySetting, entropy)) {
      return true;
   }
   entropy = kDefaultEntropy;
   return GetLastError() == kErrorFileNotFound;
}

// Sets the cipher up and feeds it what is sealed only.
bool Start(EVP_CIPHER_CTX* cipher, const std::string& key, const unsigned char* nonce,
           const std::string& sealed, bool encrypt) {
   int length;
   return cipher && key.size() == kKeySize &&
          EVP_CipherInit_ex(cipher, EVP_aes_256_gcm(), nullptr, Bytes(key), nonce, encrypt) == 1 &&
          EVP_CipherUpdate(cipher, nullptr, &length, Bytes(sealed), sealed.size()) == 1;
}

}  // namespace

bool ProtectData(const std::string& data, const std::string& description, std::string& out) {
   std::string key;
   const SecretWiper wiper(key);
   std::string entropy;
   if (!MakeKey(key) || !GetEntropy(entropy)) {
      return false;
   }
   std::string head = description + '\0';
   const size_t nonce = head.size();
   std::string result = head + std::string(kNonceSize + kTagSize + data.size(), '\0');
   unsigned char* const start = Bytes(result) + nonce;
   unsigned char* const encrypted = start + kNonceSize + kTagSize;
   const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
   int length;
   if (!RandomBytesWin32(kNonceSize, start) ||
       !Start(cipher.get(), key, start, head + entropy, true) ||
       EVP_CipherUpdate(cipher.get(), encrypted, &length, Bytes(data), data.size()) != 1 ||
       EVP_CipherFinal_ex(cipher.get(), encrypted + length, &length) != 1 ||
       EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_GET_TAG, kTagSize, start + kNonceSize) !=
             1) {
      return Fail(kErrorInvalidData);
   }
   out = std::move(result);
   return true;
}

bool UnprotectData(const std::string& stored, std::string& data, std::string& description) {
   std::string key;
   const SecretWiper wiper(key);
   std::string entropy;
   if (!ReadSetting(kSettingsKey, KeySetting(), key) || !GetEntropy(entropy)) {
      return false;
   }
   const size_t nonce = stored.find('\0') + 1;
   if (nonce == 0 || stored.size() - nonce < kNonceSize + kTagSize) {
      return Fail(kErrorInvalidData);
   }
   const unsigned char* const start = Bytes(stored) + nonce;
   const unsigned char* const encrypted = start + kNonceSize + kTagSize;
   const size_t size = stored.size() - nonce - kNonceSize - kTagSize;
   std::string tag = stored.substr(nonce + kNonceSize, kTagSize);
   const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
   int length;
   data.assign(size, '\0');
   if (!Start(cipher.get(), key, start, stored.substr(0, nonce) + entropy, false) ||
       EVP_CipherUpdate(cipher.get(), Bytes(data), &length, encrypted, size) != 1 ||
       EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_SET_TAG, kTagSize, tag.data()) != 1 ||
       EVP_CipherFinal_ex(cipher.get(), Bytes(data) + length, &length) != 1) {
      OPENSSL_cleanse(data.data(), data.size());
      data.clear();
      return Fail(kErrorInvalidData);
   }
   description = stored.substr(0, nonce - 1);
   return true;
}
