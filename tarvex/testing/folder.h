#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// A folder of the test's own, open to every user.
class FolderTest : public testing::Test {
protected:
   FolderTest() {
      umask(0022);  // checks without root read what is made here
      EXPECT_NE(mkdtemp(_folder.data()), nullptr);
      std::filesystem::permissions(_folder, std::filesystem::perms::all);
   }

   ~FolderTest() override {
      namespace fs = std::filesystem;
      // Only root could remove what is in a closed folder.
      std::error_code gone;
      for (const fs::directory_entry& entry : fs::recursive_directory_iterator(_folder, gone)) {
         if (entry.symlink_status().type() == fs::file_type::directory) {
            fs::permissions(entry, fs::perms::owner_all, fs::perm_options::add);
         }
      }
      fs::remove_all(_folder);
   }

   std::string Path(const std::string& name) const { return _folder + "/" + name; }

   void Put(const std::string& name, const std::string& text = "text") const {
      std::ofstream(Path(name), std::ios::binary) << text;
   }

   std::string Content(const std::string& name) const {
      std::ifstream file(Path(name), std::ios::binary);
      return {std::istreambuf_iterator<char>(file), {}};
   }

   std::string _folder = testing::TempDir() + "tarvex.XXXXXX";
};
