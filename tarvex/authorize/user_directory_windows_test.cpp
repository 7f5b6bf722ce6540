/*
 * Runs the user directory against a slapd with a generated domain, a server that never answers,
 * and the accounts of the machine itself. Each fixture holds one directory object, and the domain
 * tests give it a clock that moves only when a test moves it. The LDAP defaults, the name service
 * order and the authenticator belong to the whole process, not to the object under test. So the
 * order of steps matters: a server or search base has to be in place before Init.
 */
#include "tarvex/authorize/user_directory_windows.h"

#include <dlfcn.h>
#include <nss.h>
#include <pwd.h>

#include "tarvex/authorize/auth_exception.h"
#include "tarvex/platform/host.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/scripted_server.h"
#include "tarvex/testing/shadow_file.h"
#include "tarvex/testing/slapd.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex;
using namespace Tarvex::Authorize;

namespace {

// A running number names the entry, not the account, because the backslash in "back\one" would
// need escaping in a DN. What is passed as more must be whole LDIF lines with their line breaks,
// since the blank line after it ends the entry.
std::string User(const std::string& account, const std::string& more = "") {
   static int count = 0;
   const std::string number = std::to_string(++count);
   return "dn: cn=" + number + ",dc=corp,dc=test\nobjectClass: user\ncn: " + number +
          "\nobjectCategory: person\nsAMAccountName: " + account + "\n" + more + "\n";
}

// Here the account is part of the DN, so it must be unique and free of characters that a DN
// escapes. Searches return the description as the full name of the group.
std::string Group(const std::string& account, const std::string& type) {
   return "dn: cn=" + account + ",dc=corp,dc=test\nobjectClass: group\ncn: " + account +
          "\nobjectCategory: group\nsAMAccountName: " + account + "\ndescription: all of " +
          account + "\ngroupType: " + type + "\n\n";
}

class DomainDirectory : public FolderTest {
protected:
   // The groups differ in type: no search below expects "builtin", and "mailing" is expected only
   // where groups alone are wanted.
   static std::string Entries() {
      std::string entries = User("round(one") + User("star*one") + User("back\\one") +
                            User("alice", "displayName: Alice A. Liddell\n") +
                            Group("staff", "-2147483646") + Group("mailing", "2") +
                            Group("builtin", "-2147483643") +
                            "dn: cn=trust,dc=corp,dc=test\nobjectClass: trustedDomain\n"
                            "cn: trust\nflatName: PARTNER\n\n";
      // 1200 matches are well above the 500 entries at which slapd cuts a search off by default.
      for (int i = 0; i < 1200; ++i) {
         entries += User("many" + std::to_string(i));
      }
      return entries;
   }

   // "account (full name)", and a plus for groups.
   std::set<std::string> Search(const std::string& domain, const std::string& text,
                                bool users = true, bool groups = true, uint32_t maxCount = 0) {
      std::list<Ref<UserResult>> results;
      _directory->SearchUsers(domain, text, {}, {}, false, users, groups, maxCount, 0, &results);
      std::set<std::string> texts;
      for (const auto& result : results) {
         texts.insert((result->isGroup ? "+" : "") + result->principal +
                      (result->fullName.empty() ? "" : " (" + result->fullName + ")"));
      }
      // The set would swallow an account that is returned twice; comparing the sizes reveals it.
      EXPECT_EQ(texts.size(), results.size());
      return texts;
   }

   // Starts at 1 because the directory takes 0 as the time of a refresh that never happened.
   int64_t _now = 1;
   const Ref<UserDirectoryWindows> _directory{new UserDirectoryWindows([this] { return _now; })};
};

using Texts = std::set<std::string>;

}  // namespace

TEST_F(DomainDirectory, FindsUsersAndGroupsByWhatTheTextSays) {
   const Slapd server(_folder, Entries());
   server.BecomeTheMachinesOwn();
   ASSERT_TRUE(_directory->Init(false, false, Slapd::kUser, Slapd::kPassword));
   EXPECT_EQ(_directory->GetLocalDomain(), "CORP");

   // The domain is given in lower case and still found. Without a maximum all 1200 must arrive;
   // the next search stops at 3.
   EXPECT_EQ(Search("corp", "many").size(), 1200u);
   EXPECT_EQ(Search("corp", "many", true, true, 3).size(), 3u);
   EXPECT_EQ(Search("CORP", "ONE"), Texts({"round(one", "star*one", "back\\one"}));
   // Parentheses, stars and backslashes have a meaning in LDAP filters. Unescaped, the star would
   // match every account instead of one, and the parenthesis would spoil the filter.
   EXPECT_EQ(Search("CORP", "("), Texts({"round(one"}));
   EXPECT_EQ(Search("CORP", "*"), Texts({"star*one"}));
   EXPECT_EQ(Search("CORP", "\\"), Texts({"back\\one"}));
   // The text is four characters long, the last a NUL. Cut off there, it would be "one" and find
   // three accounts.
   EXPECT_EQ(Search("CORP", std::string("one\0", 4)), Texts());
   EXPECT_EQ(Search("CORP", "liddell"), Texts({"alice (Alice A. Liddell)"}));
   EXPECT_EQ(Search("CORP", "all of"), Texts({"+staff (all of staff)"}));
   EXPECT_EQ(Search("CORP", "all of", true, false), Texts());
   EXPECT_EQ(Search("CORP", "one", false, false), Texts());
   EXPECT_EQ(Search("CORP", "", false, true),
             Texts({"+mailing (all of mailing)", "+staff (all of staff)"}));
   // Only the matching changes, as an empty user leaves the credentials alone. "li" occurs inside
   // "alice" and starts "Liddell", but begins neither the account nor the full name; "ali" begins
   // both.
   ASSERT_TRUE(_directory->Init(false, true, "", ""));
   EXPECT_EQ(Search("CORP", "li"), Texts());
   EXPECT_EQ(Search("CORP", "ali"), Texts({"alice (Alice A. Liddell)"}));
   EXPECT_THROW(Search("ELSEWHERE", "ali"), AuthException);
}

TEST_F(DomainDirectory, KnowsItsDomainsForAWhileWhenTheServerIsDown) {
   std::list<std::string> domains;
   {
      const Slapd server(_folder, Entries());
      server.BecomeTheMachinesOwn();
      ASSERT_TRUE(_directory->Init(false, false, "", ""));
      _directory->ListDomains(domains);
      EXPECT_EQ(domains, std::list<std::string>({"PARTNER", "CORP"}));
   }
   // 900,000,000 microseconds are exactly 15 minutes. The list read at time 1 is still good at
   // 900,000,001, although the server ended with the block above; one microsecond later it has to
   // be fetched again, which fails.
   _now += 900'000'000;
   domains.clear();
   _directory->ListDomains(domains);
   EXPECT_EQ(domains.size(), 2u);
   // Only the list of domains is remembered; a search needs the server.
   EXPECT_THROW(Search("CORP", "alice"), AuthException);
   ++_now;
   EXPECT_THROW(_directory->ListDomains(domains), AuthException);
}

TEST_F(DomainDirectory, LeavesAMuteServerAtTheTimeLimit) {
   const ScriptedServer mute([](auto& connection, int) { connection.ReadHead(); });
   const std::string uri = "ldap://127.0.0.1:" + std::to_string(mute.GetPort());
   // A null handle sets the defaults of the process, which connections opened later take over.
   ldap_set_option(nullptr, LDAP_OPT_URI, uri.c_str());
   ldap_set_option(nullptr, LDAP_OPT_DEFBASE, Slapd::kBase);
   ASSERT_TRUE(_directory->Init(false, false, "", ""));
   // Far more than the time limit of 1 given to the search, so a slow machine does not fail the
   // test, but a search that ignores its limit does.
   const Platform::Deadline limit(std::chrono::seconds(10));
   EXPECT_THROW(_directory->SearchUsers("CORP", "alice", {}, {}, false, true, true, 0, 1, nullptr),
                AuthException);
   EXPECT_FALSE(limit.IsOver());
   // Later tests in this process would otherwise inherit the mute server.
   ldap_set_option(nullptr, LDAP_OPT_URI, nullptr);
   ldap_set_option(nullptr, LDAP_OPT_DEFBASE, nullptr);
}

namespace {

class LocalDirectory : public testing::Test {
protected:
   LocalDirectory() {
      // A search base left by an earlier test would give this directory a domain; it has to go
      // before Init.
      ldap_set_option(nullptr, LDAP_OPT_DEFBASE, nullptr);
      EXPECT_TRUE(_directory->Init(false, false, "", ""));
   }

   // The canonical name, or why there is none.
   std::string Normalize(const std::string& name, bool isGroup) {
      try {
         Ref<UserInfo> info;
         _directory->GetUserInfo(name, isGroup, info);
         // Both ways to a canonical name must agree, so each case in the table checks the two
         // methods at once.
         EXPECT_EQ(_directory->NormalizeUserName(name, isGroup), info->GetName());
         return info->GetName();
      } catch (const AuthUserNotFoundException&) {
         return "not found";
      } catch (const AuthUserUnresolvedException&) {
         return "unresolved";
      }
   }

   const Ref<UserDirectoryWindows> _directory{new UserDirectoryWindows};
};

}  // namespace

TEST_F(LocalDirectory, NamesAccountsInOneWay) {
   const std::string machine = Platform::GetHostName();
   // The machine's name, a dot or nothing before the separator all mean this machine and are
   // dropped. Case counts, and so does a trailing NUL, which a lookup by C string would lose and
   // then find "daemon". "nogroup" and "nobody" show that a name is sought only among accounts of
   // the kind asked for.
   const struct {
      std::string name;
      bool isGroup;
      const char* canonical;
   } cases[] = {
         {"daemon", false, "daemon"},
         {machine + "\\daemon", false, "daemon"},
         {machine + "/daemon", false, "daemon"},
         {".\\daemon", false, "daemon"},
         {"WinNT://" + machine + "/daemon", false, "daemon"},
         {"CORP\\daemon", false, "not found"},
         {"\\daemon", false, "daemon"},
         {"Daemon", false, "not found"},
         {std::string("daemon\0", 7), false, "not found"},
         {"nogroup", true, "nogroup"},
         {"nogroup", false, "not found"},
         {"nobody", true, "not found"},
         {"", false, "not found"},
   };
   for (const auto& each : cases) {
      EXPECT_EQ(Normalize(each.name, each.isGroup), each.canonical) << each.name;
   }
   // A domain account equals itself in another case, but never the local account with the same
   // bare name.
   EXPECT_FALSE(_directory->IsUserEqual("alice", "Alice"));
   EXPECT_TRUE(_directory->IsUserEqual("CORP\\alice", "corp\\ALICE"));
   EXPECT_FALSE(_directory->IsUserEqual("CORP\\alice", "alice"));
   RunWithoutRoot([&] {
      __nss_configure_lookup("passwd", "files hesiod");  // which cannot be asked
      // The files are asked first and know "daemon", so the dead service after them does no harm.
      // They do not know "alice", and the service might: that must not be reported as "not found",
      // or her permissions could be removed.
      EXPECT_EQ(Normalize("daemon", false), "daemon");
      EXPECT_EQ(Normalize("alice", false), "unresolved");
   });
}

TEST_F(LocalDirectory, LogsOnUnderTheCanonicalNameWithTheUsersGroups) {
   ShadowFile shadow;
   shadow.Add("daemon", "s3cret");
   shadow.Add("root", "s3cret");
   std::string principal;
   bool isGroup = false;
   _directory->GetDefaultPrincipal(principal, isGroup);
   EXPECT_TRUE(isGroup);
   const struct {
      const char* user;
      const char* password;
      System::AuthResult result;
      bool isAdministrator;
   } cases[] = {
         {"daemon", "s3cret", System::AuthSuccess, false},
         {".\\daemon", "s3cret", System::AuthSuccess, false},
         {"root", "s3cret", System::AuthSuccess, true},
         {"daemon", "wrong", System::AuthFailure, false},
         {"alice", "s3cret", System::AuthFailure, false},
   };
   for (const auto& each : cases) {
      std::string user = each.user;
      Ref<System::AuthTokenHelper> token;
      EXPECT_EQ(_directory->Authenticate(user, each.password, token), each.result) << each.user;
      // A token exists exactly when the logon succeeded; a failed one must not leave any behind.
      ASSERT_EQ(token != nullptr, each.result == System::AuthSuccess);
      if (token) {
         EXPECT_EQ(user.find('\\'), user.npos);
         Ref<UserInfo> own;
         Ref<UserInfo> administrators;
         // Looks up the group that bears the user's own name, such as "daemon" for "daemon", to
         // which the token must attest membership.
         _directory->GetUserInfo(user, true, own);
         _directory->GetUserInfo(principal, true, administrators);
         EXPECT_TRUE(_directory->IsGroupMember(own.Get(), user, token.Get()));
         EXPECT_EQ(_directory->IsGroupMember(administrators.Get(), user, token.Get()),
                   each.isAdministrator);
         // Even for the user's own group there is no guess without a token: the call throws
         // instead of answering no.
         EXPECT_THROW(_directory->IsGroupMember(own.Get(), user, nullptr), AuthUserException);
      }
   }
}

// In place of the system's: a domain knows its account by other names, too.
extern "C" int getpwnam_r(const char* name, passwd* record, char* buffer, size_t size,
                          passwd** found) {
   // The comparison ignores case, so "corp\dora" is found as well, and every spelling yields the
   // one name "CORP\dora".
   for (const char* const known : {"dora@corp.test", "corp.test\\dora", "CORP\\dora"}) {
      if (strcasecmp(name, known) == 0) {
         *record = {};
         record->pw_name = strcpy(buffer, "CORP\\dora");
         record->pw_uid = record->pw_gid = 1;
         *found = record;
         return 0;
      }
   }
   // RTLD_NEXT skips this definition and finds the system's; calling getpwnam_r by name would
   // recurse forever. Being static, the lookup happens once.
   static const auto system = reinterpret_cast<decltype(&getpwnam_r)>(dlsym(RTLD_NEXT, __func__));
   return system(name, record, buffer, size, found);
}

TEST_F(LocalDirectory, LogsOnUnderTheAccountsOwnNameWhateverWasTyped) {
   // The constructor has run Init without a domain, so it must run again once the base is set.
   ldap_set_option(nullptr, LDAP_OPT_DEFBASE, "dc=corp,dc=test");
   ASSERT_TRUE(_directory->Init(false, false, "", ""));
   // Accepts any password, so that the test depends on the name alone; an empty function is set
   // again at the end.
   Platform::SetAuthenticator([](const auto&) { return 0; });
   for (const char* const typed :
        {"dora@corp.test", "corp.test\\dora", "CORP\\dora", "corp\\dora", ".\\dora@corp.test"}) {
      std::string user = typed;
      Ref<System::AuthTokenHelper> token;
      EXPECT_EQ(_directory->Authenticate(user, "s3cret", token), System::AuthSuccess) << typed;
      EXPECT_EQ(user, "CORP\\dora") << typed;
   }
   Platform::SetAuthenticator({});
}

TEST_F(LocalDirectory, KnowsWithoutATokenOnlyWhoIsInNoGroup) {
   // The only answer given without a token is no. Where the user may be a member, as "root" in
   // "root", the call throws rather than say yes.
   const struct {
      const char* user;
      const char* group;
      bool isCertain;
   } cases[] = {
         {"nobody", "daemon", true},
         {"no-such-user", "daemon", true},
         {"root", "daemon", true},
         {"daemon", "daemon", false},
         {"root", "root", false},
         // Somebody's, but not the account's own name.
         {".\\nobody", "daemon", false},
         {"dora@corp.test", "nogroup", false},
   };
   for (const auto& each : cases) {
      Ref<UserInfo> group;
      _directory->GetUserInfo(each.group, true, group);
      if (each.isCertain) {
         EXPECT_FALSE(_directory->IsGroupMember(group.Get(), each.user, nullptr)) << each.user;
      } else {
         EXPECT_THROW(_directory->IsGroupMember(group.Get(), each.user, nullptr), AuthUserException)
               << each.user;
      }
   }
}

TEST_F(LocalDirectory, SearchesTheMachinesAccountsWithoutADomain) {
   std::list<Ref<UserResult>> results;
   // Local searches ignore case, though local names are compared with it. The user comes before
   // the group of the same name.
   _directory->SearchUsers({}, "WWW-data", {}, {}, false, true, true, 0, 0, &results);
   ASSERT_EQ(results.size(), 2u);
   EXPECT_FALSE(results.front()->isGroup);
   EXPECT_TRUE(results.back()->isGroup);
   // An empty domain means the same as none. Results are appended and the maximum counts per call:
   // 2 from before and 3 new ones make 5.
   _directory->SearchUsers("", "", {}, {}, false, true, true, 3, 0, &results);
   EXPECT_EQ(results.size(), 5u);
   EXPECT_THROW(_directory->SearchUsers({}, "", "staff", {}, false, true, true, 0, 0, &results),
                NotSupportedException);
}
