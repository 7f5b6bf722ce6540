#include "tarvex/platform/account.h"

#include <crypt.h>
#include <shadow.h>
#include <string.h>
#include <strings.h>

#include <cerrno>
#include <cstdio>
#include <ctime>
#include <vector>

#include "tarvex/platform/error.h"
#include "tarvex/platform/host.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/platform/pam.h"

namespace Tarvex::Platform {

namespace {

constexpr char kShadowFile[] = "/etc/shadow";
constexpr size_t kLongestEntry = 64 * 1024;

constinit Mutex authenticatorMutex;
Authenticator& ReplacedAuthenticator() TARVEX_REQUIRES(authenticatorMutex) {
   static Authenticator& authenticator = *new Authenticator;
   return authenticator;
}

bool IsThisMachine(const std::string& domain) {
   return domain.empty() || domain == "." || strcasecmp(domain.c_str(), GetHostName().c_str()) == 0;
}

// Memory for password hashes, wiped in the end.
struct SecretBuffer {
   explicit SecretBuffer(size_t size) : bytes(size) {}
   ~SecretBuffer() { explicit_bzero(bytes.data(), bytes.size()); }
   std::vector<char> bytes;
};

struct ShadowEntry {
   ~ShadowEntry() { explicit_bzero(hash.data(), hash.size()); }
   bool IsUsable() const { return !hash.empty() && hash[0] != '!' && hash[0] != '*'; }

   bool isListed = false;
   std::string hash;
   long changed = -1;
   long longestAge = -1;
   long expires = -1;
};

// Reads the account's entry. Where that has no usable hash, `other` gets another account's.
int32_t ReadEntry(const std::string& path, const std::string& account, ShadowEntry& entry,
                  ShadowEntry& other) {
   SecretBuffer fileBuffer(BUFSIZ);
   SecretBuffer buffer(kLongestEntry);
   const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "re"), fclose);
   if (!file) {
      return errno == EACCES ? kErrorPrivilegeNotHeld : ErrorFromErrno(Errno::Last());
   }
   setvbuf(file.get(), fileBuffer.bytes.data(), _IOFBF, fileBuffer.bytes.size());
   spwd record;
   spwd* found;
   while (!(entry.isListed && (entry.IsUsable() || other.IsUsable())) &&
          fgetspent_r(file.get(), &record, buffer.bytes.data(), buffer.bytes.size(), &found) == 0) {
      if (account != record.sp_namp) {
         if (!other.IsUsable()) {
            other.hash = record.sp_pwdp;
         }
      } else if (!entry.isListed) {
         entry.isListed = true;
         entry.hash = record.sp_pwdp;
         entry.changed = record.sp_lstchg;
         entry.longestAge = record.sp_max;
         entry.expires = record.sp_expire;
      }
   }
   return kErrorNone;
}

bool Matches(const char* password, const std::string& hash) {
   const auto work = std::make_unique<crypt_data>();
   const char* made = crypt_r(password, hash.c_str(), work.get());
   // A failure gives a text that begins with "*".
   bool equal = made && made[0] != '*' && strlen(made) == hash.size();
   if (equal) {
      unsigned difference = 0;
      for (size_t i = 0; i < hash.size(); ++i) {
         difference |= static_cast<unsigned char>(made[i] ^ hash[i]);
      }
      equal = difference == 0;
   }
   explicit_bzero(work.get(), sizeof *work);
   return equal;
}

// As CheckShadowFile does; `isListed` says whether the file has the account.
int32_t CheckShadow(const std::string& path, const LogonRequest& request, bool& isListed) {
   ShadowEntry entry;
   ShadowEntry other;
   const int32_t error = ReadEntry(path, request.account, entry, other);
   isListed = entry.isListed;
   if (error != kErrorNone) {
      return error;
   }
   const char* password = request.password ? request.password : "";
   if (!entry.IsUsable()) {
      Matches(password, other.hash);
      return kErrorLogonFailure;
   }
   if (!Matches(password, entry.hash)) {
      return kErrorLogonFailure;
   }
   const long today = time(nullptr) / (24 * 60 * 60);
   if (entry.expires >= 0 && today >= entry.expires) {
      return kErrorAccountExpired;
   }
   const bool tooOld =
         entry.changed >= 0 && entry.longestAge >= 0 && today - entry.changed > entry.longestAge;
   return entry.changed == 0 || tooOld ? kErrorPasswordMustChange : kErrorNone;
}

// Directory services name the accounts of other domains so.
std::string GetSystemName(const LogonRequest& request) {
   return IsThisMachine(request.domain) ? request.account : request.domain + '\\' + request.account;
}

bool IsLocalUser(const std::string& name) {
   bool found = false;
   return !ListLocalUsers([&](const Account& user) { return !(found = user.name == name); }) ||
          found;
}

// Accounts of this machine are in its shadow file; the system's modules know all others.
int32_t CheckSystemAccount(const LogonRequest& request) {
   if (IsThisMachine(request.domain)) {
      bool isListed = false;
      const int32_t error = CheckShadow(kShadowFile, request, isListed);
      // Other users than root can't read the file.
      if (isListed || (error != kErrorLogonFailure && IsLocalUser(request.account))) {
         return error;
      }
   }
   Account account;
   Account same;
   if (!FindUser(GetSystemName(request), account) || !FindUser(account.name, same)) {
      return GetLastError() == kErrorNoneMapped ? int32_t{kErrorLogonFailure} : GetLastError();
   }
   // Where a domain ignores case, its "ALICE" must not log on with the local alice's password.
   return same.id == account.id ? CheckWithPam(account.name, request.password)
                                : int32_t{kErrorLogonFailure};
}

}  // namespace

void SetAuthenticator(Authenticator authenticator) {
   const MutexLock lock(authenticatorMutex);
   ReplacedAuthenticator().swap(authenticator);
}

int32_t CheckShadowFile(const std::string& path, const LogonRequest& request) {
   bool isListed;
   return IsThisMachine(request.domain) ? CheckShadow(path, request, isListed)
                                        : int32_t{kErrorLogonFailure};
}

std::unique_ptr<Identity> LogOn(const LogonRequest& request) {
   Authenticator authenticator;
   {
      const MutexLock lock(authenticatorMutex);
      authenticator = ReplacedAuthenticator();
   }
   const int32_t error = authenticator ? authenticator(request) : CheckSystemAccount(request);
   if (error != kErrorNone) {
      Fail(error);
      return nullptr;
   }
   auto identity = std::make_unique<Identity>();
   return FindAccount(GetSystemName(request), *identity) ? std::move(identity) : nullptr;
}

}  // namespace Tarvex::Platform
