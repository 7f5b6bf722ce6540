#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <memory>

#include "tarvex/lib/log/log.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/user/account_information.h"
#include "tarvex/lib/user/logon.h"
#include "tarvex/platform/settings.h"
#include "tarvex/testing/shadow_file.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex::Platform;

namespace {

std::string& Logged() {
   static std::string text;
   static const bool registered = Log_RegisterCustomOutput(
         0, [](int32_t, char* line) { text += line; }, kLogInfo);
   static_cast<void>(registered);
   return text;
}

class AccountInformation : public testing::Test {
protected:
   AccountInformation() {
      umask(0022);  // other users look for entries here
      _folder = mkdtemp(_folder.data());
      chmod(_folder.c_str(), 0755);
      SetSettingsDirectory(_folder);
   }
   ~AccountInformation() override {
      SetSettingsDirectory("");
      std::filesystem::remove_all(_folder);
   }

   // "result number user password"
   static std::string Retrieve(const char* entry) {
      uint32_t number = 99;
      char* user;
      char* password;
      const int result = Auth_RetrieveAccountInformationForVM(entry, &number, &user, &password);
      const Util_Owned<> userOwner(user), passwordOwner(password);
      return std::to_string(result) + " " + std::to_string(number) + " " + (user ? user : "-") +
             " " + (password ? password : "-");
   }

   std::string FileOf(const std::string& value) const {
      for (const auto& file : std::filesystem::recursive_directory_iterator(_folder)) {
         const std::string name = file.path().filename();
         if (name.starts_with(value) && name.ends_with('=')) {
            return file.path();
         }
      }
      return "";
   }

   std::string _folder = "/tmp/account_information.XXXXXX";
};

std::string Read(const std::string& path) {
   std::ifstream file(path, std::ios::binary);
   return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST(Logon, GivesATokenOrLogsWhyNot) {
   ShadowFile shadow;
   shadow.Add("daemon", "s3cret");
   const struct {
      const char* user;
      const char* password;
      const char* log;
   } cases[] = {
         {"daemon", "s3cret", ""},
         {".\\daemon", "s3cret", ""},
         {"daemon", nullptr, "Error 1326 authenticating user daemon.\n"},
         {"CORP\\daemon", "s3cret", "Error 1326 authenticating user CORP\\daemon.\n"},
         {"daemon", "\xff", "Password not in UTF-8\n"},
         {"\xff", "s3cret", "User not in UTF-8\n"},
   };
   for (const auto& each : cases) {
      Logged().clear();
      Identity* const token = Auth_AuthenticateUser(each.user, each.password);
      EXPECT_EQ(Logged(), each.log);
      EXPECT_EQ(token != nullptr, *each.log == '\0');
      EXPECT_EQ(Auth_CloseToken(token), *each.log == '\0');
   }
}

TEST_F(AccountInformation, IsThereFromStoringToDeleting) {
   const std::string longName = "/srv/" + std::string(300, 'm') + "/a.cfg";
   Logged().clear();
   for (const char* entry : {"a.cfg", "/srv/machines/a.cfg", longName.c_str()}) {
      EXPECT_EQ(Retrieve(entry), "0 0 - -");
      EXPECT_EQ(Auth_StoreAccountInformationForVM(entry, 1, "bob", ""), 1);
      EXPECT_EQ(Retrieve(entry), "1 1 bob ");
      EXPECT_EQ(Auth_StoreAccountInformationForVM(entry, 4'000'000'000, "CORP\\alice", "pass"), 1);
      EXPECT_EQ(Retrieve(entry), "1 4000000000 CORP\\alice pass");
      EXPECT_EQ(Auth_DeleteAccountInformationForVM(entry), 1);
      EXPECT_EQ(Retrieve(entry), "0 0 - -");
   }
   EXPECT_EQ(Logged(), "");
}

TEST_F(AccountInformation, IsSecretAndRefusedOnceChanged) {
   ASSERT_EQ(Auth_StoreAccountInformationForVM("a.cfg", 7, "alice", "s3cret"), 1);
   const std::string path = FileOf("a.cfg");
   const std::string stored = Read(path);
   EXPECT_EQ(stored.find("alice"), stored.npos);
   EXPECT_EQ(stored.find("s3cret"), stored.npos);
   for (size_t at : {size_t{0}, stored.find('\0'), stored.size() / 2, stored.size() - 1}) {
      std::string changed = stored;
      changed[at] ^= 1;
      std::ofstream(path, std::ios::binary) << changed;
      EXPECT_EQ(Retrieve("a.cfg"), "-1 0 - -") << at;
   }
   std::ofstream(path, std::ios::binary) << stored.substr(0, 40);
   EXPECT_EQ(Retrieve("a.cfg"), "-1 0 - -");
   std::ofstream(path, std::ios::binary) << stored;
   EXPECT_EQ(Retrieve("a.cfg"), "1 7 alice s3cret");

   // Nor is it any other host's.
   ASSERT_TRUE(std::filesystem::remove(FileOf("ProtectionKey")));
   EXPECT_EQ(Retrieve("a.cfg"), "-1 0 - -");
}

TEST_F(AccountInformation, WithoutPermissionIsNotAnEmptyStore) {
   ASSERT_EQ(Auth_StoreAccountInformationForVM("a.cfg", 7, "alice", "s3cret"), 1);
   if (getuid() != 0) {
      chmod(FileOf("a.cfg").c_str(), 0);
   }
   RunWithoutRoot([] {
      EXPECT_EQ(Retrieve("a.cfg"), "-1 0 - -");
      EXPECT_EQ(Retrieve("b.cfg"), "0 0 - -");
   });
}
