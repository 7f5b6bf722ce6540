#include "tarvex/testing/folder.h"

#include <stdlib.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <iterator>

FolderTest::FolderTest() {
   umask(0022);  // checks without root read what is made here
   EXPECT_NE(mkdtemp(_folder.data()), nullptr);
   std::filesystem::permissions(_folder, std::filesystem::perms::all);
}

FolderTest::~FolderTest() {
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

void FolderTest::Put(const std::string& name, const std::string& text) const {
   std::ofstream(Path(name), std::ios::binary) << text;
}

std::string FolderTest::Content(const std::string& name) const {
   std::ifstream file(Path(name), std::ios::binary);
   return {std::istreambuf_iterator<char>(file), {}};
}
