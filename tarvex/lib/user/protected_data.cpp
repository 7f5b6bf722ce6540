#include "tarvex/lib/user/protected_data.h"

#include "tarvex/lib/digest/aes_gcm.h"
#include "tarvex/lib/digest/random.h"
#include "tarvex/lib/memory/secret.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/identity.h"
#include "tarvex/platform/settings.h"

using namespace Tarvex::Platform;

// Stored are the description, a NUL, the nonce, the tag and the encrypted data.

namespace {

constexpr char kSettingsKey[] = "SOFTWARE\\Wow6432Node\\Ostrel, Inc.\\Ostrel Harborline";
constexpr char kEntropySetting[] = "ProtectionEntropy";
constexpr char kDefaultEntropy[] = "Ostrel Harborline Data1";
constexpr size_t kHeadSize = kAesGcmNonceSize + kAesGcmTagSize;

uint8_t* Bytes(std::string& text) {
   return reinterpret_cast<uint8_t*>(text.data());
}

const uint8_t* Bytes(const std::string& text) {
   return reinterpret_cast<const uint8_t*>(text.data());
}

// Each user has a key of their own: other users' keys can't be read.
std::string KeySetting() {
   return "ProtectionKey." + std::to_string(GetThreadIdentity().user);
}

bool MakeKey(std::string& key) {
   // Replaced by the stored key when there is one.
   key.assign(kAesGcmKeySize, '\0');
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

}  // namespace

bool ProtectData(const std::string& data, const std::string& description, std::string& out) {
   const Tarvex::WaitScope wait;  // for others who save settings
   std::string key;
   const SecretWiper wiper(key);
   std::string entropy;
   if (!MakeKey(key) || !GetEntropy(entropy)) {
      return false;
   }
   std::string head = description + '\0';
   const size_t nonce = head.size();
   std::string result = head + std::string(kHeadSize + data.size(), '\0');
   uint8_t* const start = Bytes(result) + nonce;
   if (!RandomBytesWin32(kAesGcmNonceSize, start) ||
       !AesGcm_Encrypt(key, start, head + entropy, data, start + kHeadSize,
                       start + kAesGcmNonceSize)) {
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
   if (nonce == 0 || stored.size() - nonce < kHeadSize) {
      return Fail(kErrorInvalidData);
   }
   const uint8_t* const start = Bytes(stored) + nonce;
   const std::string_view encrypted = std::string_view(stored).substr(nonce + kHeadSize);
   data.assign(encrypted.size(), '\0');
   if (!AesGcm_Decrypt(key, start, stored.substr(0, nonce) + entropy, encrypted,
                       start + kAesGcmNonceSize, Bytes(data))) {
      data.clear();
      return Fail(kErrorInvalidData);
   }
   description = stored.substr(0, nonce - 1);
   return true;
}
