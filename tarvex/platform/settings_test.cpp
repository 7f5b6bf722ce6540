/*
 * Takes the settings store through awkward names, a value beside a key of the same name, zero
 * bytes, missing values and a first write that stays, all in one temporary folder.
 */
#include "tarvex/platform/settings.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>

#include "tarvex/platform/error.h"

using namespace Tarvex::Platform;

TEST(Settings, ValuesAndKeysOfAnyNameAreKeptApart) {
   std::string folder = testing::TempDir() + "settings.XXXXXX";
   // mkdtemp replaces the X's in the string itself, so `folder` is the real path when it is
   // removed at the end.
   SetSettingsDirectory(mkdtemp(folder.data()));
   const std::string names[] = {"a", "", "../../a", "a/b", "a=", "%61", ".."};
   for (const std::string& name : names) {
      EXPECT_TRUE(WriteSetting("SOFTWARE\\Maker, Inc.\\..", name, "value of " + name));
   }
   // Reading starts only after all names are written, so two names that shared a file would show.
   std::string value;
   for (const std::string& name : names) {
      EXPECT_TRUE(ReadSetting("SOFTWARE\\Maker, Inc.\\..", name, value));
      EXPECT_EQ(value, "value of " + name);
   }
   EXPECT_TRUE(WriteSetting("SOFTWARE\\a", "x", ""));
   EXPECT_TRUE(WriteSetting("SOFTWARE", "a", std::string("\0binary", 7), true));
   EXPECT_TRUE(ReadSetting("SOFTWARE", "a", value));
   EXPECT_EQ(value, std::string("\0binary", 7));

   EXPECT_TRUE(DeleteSetting("SOFTWARE", "a"));
   EXPECT_FALSE(ReadSetting("SOFTWARE", "a", value));
   EXPECT_EQ(GetLastError(), 2);
   EXPECT_FALSE(ReadSetting("No\\Such\\Key", "a", value));
   EXPECT_EQ(GetLastError(), 2);

   value = "first";
   EXPECT_TRUE(WriteSettingOnce("SOFTWARE", "id", value));
   value = "second";
   EXPECT_TRUE(WriteSettingOnce("SOFTWARE", "id", value));
   EXPECT_EQ(value, "first");
   // The moved store counts for the whole process, so it is moved back before its folder goes.
   SetSettingsDirectory("");
   std::filesystem::remove_all(folder);
}
