#include "tarvex/lib/user/account_information.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "tarvex/lib/digest/random.h"
#include "tarvex/lib/digest/sha256.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/memory/secret.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/unicode/codeset.h"
#include "tarvex/lib/user/protected_data.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/settings.h"

using namespace Tarvex::Platform;

namespace {

constexpr char kSettingsKey[] =
      "SOFTWARE\\Wow6432Node\\Ostrel, Inc.\\Ostrel Harborline\\AccountInfo";
constexpr char kDescription[] = "Ostrel Internal Program Data Ver 0.1";
constexpr uint32_t kMagic = 0x12345678;
constexpr size_t kLongestPlainName = 64;

// What a record begins with, little-endian; the two texts follow, each with its NUL.
struct AccountInfoRecord {
   uint32_t random;
   uint32_t magic;
   uint32_t number;
   uint32_t zero;
   uint64_t userLength;
   uint64_t passwordLength;
};
static_assert(sizeof(AccountInfoRecord) == 32);

// Entries are often named by long paths, which are no names for a setting.
std::string SettingName(const std::string& entry) {
   if (entry.size() <= kLongestPlainName) {
      return entry;
   }
   uint8_t digest[kSha256Size];
   SHA256Digest(entry.data(), entry.size(), digest);
   std::string name = "sha256:";
   for (unsigned char byte : digest) {
      name += {kLowerHexDigits[byte >> 4], kLowerHexDigits[byte & 15]};
   }
   return name;
}

// Passwords up to 35 bytes give records of one size.
std::string NewRecord(const AccountInfoRecord& header, const char* user, const char* password) {
   std::string record(header.userLength + std::max<size_t>(header.passwordLength, 35) + 41, '\0');
   memcpy(record.data(), &header, sizeof header);
   memcpy(record.data() + sizeof header, user, header.userLength);
   memcpy(record.data() + sizeof header + header.userLength + 1, password, header.passwordLength);
   return record;
}

// The text at `offset`, when it has this length and ends within the record.
const char* FindText(const std::string& record, size_t offset, uint64_t length) {
   const size_t end = offset < record.size() ? record.find('\0', offset) : record.npos;
   return end != record.npos && end - offset == length ? record.data() + offset : nullptr;
}

}  // namespace

int Auth_StoreAccountInformationForVM(const char* entry, uint32_t number, const char* user,
                                      const char* password) {
   const Tarvex::WaitScope wait;  // for others who save settings
   if (!CodeSet_IsStringValidUTF8(entry)) {
      Warning("A_SAIF: Failed to convert filename\n");
      return 0;
   }
   AccountInfoRecord header{0, kMagic, number, 0, strlen(user), strlen(password)};
   if (!RandomBytesWin32(sizeof header.random, &header.random)) {
      Warning("R_Crypto() failed\n");
      return 0;
   }
   std::string record = NewRecord(header, user, password);
   const SecretWiper wiper(record);
   std::string stored;
   if (!ProtectData(record, kDescription, stored)) {
      Warning("failed to encrypt: 0x%08x\n", GetLastError());
      return 0;
   }
   if (!WriteSetting(kSettingsKey, SettingName(entry), stored, true)) {
      Warning("failed to write to registry\n");
      return 0;
   }
   return 1;
}

int Auth_RetrieveAccountInformationForVM(const char* entry, uint32_t* number, char** user,
                                         char** password) {
   *number = 0;
   *user = nullptr;
   *password = nullptr;
   if (!CodeSet_IsStringValidUTF8(entry)) {
      Warning("A_RAIF: Failed to convert filename\n");
      return -1;
   }
   std::string stored;
   if (!ReadSetting(kSettingsKey, SettingName(entry), stored)) {
      if (GetLastError() == kErrorFileNotFound) {
         return 0;
      }
      Warning("RDFR: failed to query value: %d\n", GetLastError());
      return -1;
   }
   std::string record;
   const SecretWiper wiper(record);
   std::string description;
   if (!UnprotectData(stored, record, description)) {
      Warning("failed to decrypt: 0x%08x\n", GetLastError());
      return -1;
   }
   if (description != kDescription) {
      Warning("Description doesn't match: '%s', '%s'\n", description.c_str(), kDescription);
      return -1;
   }
   AccountInfoRecord header{};
   memcpy(&header, record.data(), std::min(sizeof header, record.size()));
   if (header.magic != kMagic) {
      Warning("header is not correct: 0x%08x\n", header.magic);
      return -1;
   }
   const char* const storedUser = FindText(record, sizeof header, header.userLength);
   if (!storedUser) {
      Warning("name length inconsistency\n");
      return -1;
   }
   const char* const storedPassword =
         FindText(record, sizeof header + header.userLength + 1, header.passwordLength);
   if (!storedPassword) {
      Warning("password length inconsistency\n");
      return -1;
   }
   *number = header.number;
   *user = Util_StrdupOrPanic(storedUser);
   *password = Util_StrdupOrPanic(storedPassword);
   return 1;
}

int Auth_DeleteAccountInformationForVM(const char* entry) {
   const Tarvex::WaitScope wait;  // for others who save settings
   if (!CodeSet_IsStringValidUTF8(entry)) {
      Warning("A_DAIF: Failed to convert filename\n");
      return 0;
   }
   if (!HasSettingsKey(kSettingsKey)) {
      return 0;
   }
   if (!DeleteSetting(kSettingsKey, SettingName(entry))) {
      Warning("DDFR: Failed to delete value: %d\n", GetLastError());
      return 0;
   }
   return 1;
}
