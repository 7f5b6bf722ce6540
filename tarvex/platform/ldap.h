#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "tarvex/platform/deadline.h"

struct ldap;
struct ldapmsg;

// A small client of directory services (LDAP). The machine's own service is the one that the
// administrator named in ldap.conf or the environment, as for every other program.
namespace Tarvex::Platform {

// What every name of the machine's own service ends with, "dc=corp,dc=example"; empty without one.
std::string GetLdapBase();

struct LdapServer {
   std::string uri;                 // empty: the machine's own
   std::string user;                // empty: nobody
   const char* password = nullptr;  // leaves the machine only over TLS with a checked certificate
   std::chrono::milliseconds patience{30'000};  // the longest time without an answer
   Deadline deadline{};                         // in place of that, when everything has to be over
};

struct LdapSearch {
   std::string base;
   std::string filter;
   std::vector<const char*> attributes;
};

// Functions that fail set the last error: kErrorServerDown when nobody answers, kErrorLogonFailure
// for a wrong password, kErrorTimeout when the server gave up at the deadline, kErrorLocalError
// and kErrorGeneralFailure for the rest. `failure` says in words what was wrong.
class LdapConnection {
public:
   // The values of each attribute that was asked for, in that order.
   using Entry = std::vector<std::vector<std::string>>;

   // Null on failure.
   static std::unique_ptr<LdapConnection> Open(const LdapServer& server, std::string& failure);
   ~LdapConnection();
   LdapConnection(const LdapConnection&) = delete;

   // Calls `take` for each entry found below the base until it returns false.
   bool Search(const LdapSearch& search, const std::function<bool(const Entry&)>& take,
               std::string& failure);

private:
   struct Callbacks;

   LdapConnection(ldap* handle, const LdapServer& server);
   // How long to wait for the next answer.
   std::chrono::microseconds GetPatience() const;
   // Calls a function of the library, with that limit.
   template <typename Function>
   bool Ask(Function function, std::string& failure);
   // False with error and text, unless the code means success.
   bool Succeeds(int code, std::string& failure) const;
   bool LogOn(const LdapServer& server, std::string& failure);
   // The position is where the page begins, and then where the next one does: empty for none.
   bool AskForPage(const LdapSearch& search, const std::string& position, int& id,
                   std::string& failure);
   bool FinishPage(ldapmsg* message, std::string& position, std::string& failure);

   const std::unique_ptr<Callbacks> _callbacks;  // outlives the handle
   ldap* const _handle;
   const std::chrono::milliseconds _patience;
   const Deadline _deadline;
};

}  // namespace Tarvex::Platform
