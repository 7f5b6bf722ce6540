/*
 * Checks in which order the preference files answer, and how the process-wide questions behave
 * before and after a set is published. Most tests build a PreferenceSet of their own from files in
 * a temporary folder. Only the last one publishes a set, which stays for the rest of the process.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "tarvex/lib/dict/preference.h"
#include "tarvex/lib/dict/preference_set.h"

namespace {

class PreferenceTest : public testing::Test {
protected:
   PreferenceTest() {
      char folder[] = "/tmp/preference.XXXXXX";
      _folder = mkdtemp(folder);
      // Listed in the order of the fields in PreferencePaths, which is not the order in which the
      // files answer.
      _paths = {_folder + "/settings", _folder + "/config", _folder + "/user-preferences",
                _folder + "/user-config"};
   }
   ~PreferenceTest() override { std::filesystem::remove_all(_folder); }

   static void Write(const std::string& path, const std::string& text) {
      std::ofstream(path) << text;
   }
   static std::string Get(PreferenceSet& set, const char* name) {
      const char* none = "none";
      // The string is built inside the callback, so it no longer depends on the set when the lock
      // is released.
      return set.Get(&none, kDictionaryString, name, [](const void* value) {
         return std::string(*static_cast<const char* const*>(value));
      });
   }

   std::string _folder;
   PreferencePaths _paths;
};

}  // namespace

TEST_F(PreferenceTest, TheProductsSettingsComeFirstAndItsConfigLast) {
   Write(_paths._productSettings, "a = settings\n");
   Write(_paths._userPreferences, "a = user\nb = user\n");
   Write(_paths._userConfig, "b = userconfig\nc = userconfig\n");
   Write(_paths._productConfig, "a = config\nb = config\nc = config\nd = config\n");
   // Each name is missing from one more of the leading files, so each answer shows the next file's
   // turn. B also shows that case does not matter.
   PreferenceSet set(_paths);
   EXPECT_EQ(Get(set, "a"), "settings");
   EXPECT_EQ(Get(set, "B"), "user");
   EXPECT_EQ(Get(set, "c"), "userconfig");
   EXPECT_EQ(Get(set, "d"), "config");
   EXPECT_EQ(Get(set, "e"), "none");
}

TEST_F(PreferenceTest, TheMachineCanTurnTheUsersFilesOff) {
   Write(_paths._userPreferences, "a = user\n");
   Write(_paths._userConfig, "a = userconfig\n");
   Write(_paths._productConfig, "disableUserPreferences = yes\nb = config\n");
   PreferenceSet set(_paths);
   // Both user files define a, so the default proves that neither was read.
   EXPECT_EQ(Get(set, "a"), "none");
   EXPECT_EQ(Get(set, "b"), "config");
}

TEST_F(PreferenceTest, StartsWithoutAnyFile) {
   std::filesystem::remove_all(_folder);
   PreferenceSet set(_paths);
   EXPECT_EQ(Get(set, "a"), "none");
}

TEST_F(PreferenceTest, AnswersBeforeAndAfterItsStart) {
   Write(_paths._userPreferences, "tls.1.off = yes\ntmpDirectory = /a\n");
   // Asked before there is a set, so this default is not remembered and cannot hide the value from
   // the file below.
   EXPECT_FALSE(Preference_GetBool(false, "tls.1.off"));
   PublishPreferences(_paths);
   // Finds the published set and returns without looking for the real preference files.
   EXPECT_TRUE(Preference_Init());
   EXPECT_TRUE(Preference_GetBoolFormatted(false, "tls.%d.off", 1));
   char* text = Preference_GetString("/b", "tmpDirectory");
   EXPECT_STREQ(text, "/a");
   free(text);
   EXPECT_EQ(Preference_GetString(nullptr, "no.such.name"), nullptr);
}
