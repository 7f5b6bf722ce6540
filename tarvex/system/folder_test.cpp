#include "tarvex/system/folder_test.h"

#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>

FolderTest::FolderTest() {
   EXPECT_NE(mkdtemp(_folder.data()), nullptr);
   std::filesystem::permissions(_folder, std::filesystem::perms::all);
}

FolderTest::~FolderTest() {
   std::filesystem::remove_all(_folder);
}

void FolderTest::Put(const std::string& name, const std::string& text) const {
   std::ofstream(Path(name), std::ios::binary) << text;
}

std::string FolderTest::Content(const std::string& name) const {
   std::ifstream file(Path(name), std::ios::binary);
   return {std::istreambuf_iterator<char>(file), {}};
}

bool PassesWithoutRoot(const std::function<bool()>& checks) {
   const pid_t child = fork();
   if (child == 0) {
      const bool isUser = geteuid() != 0 || (setgid(65534) == 0 && setuid(65534) == 0);
      bool passed = false;
      try {
         passed = isUser && checks();
      } catch (const std::exception& error) {
         fprintf(stderr, "%s\n", error.what());
      }
      _exit(passed ? 0 : 1);
   }
   int status = -1;
   return waitpid(child, &status, 0) == child && status == 0;
}
