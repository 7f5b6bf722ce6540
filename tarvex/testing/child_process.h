#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <vector>

// Runs functions in processes of their own, for what happens once in a process or ends it. Their
// output and files go to a folder.
class ChildProcessTest : public testing::Test {
protected:
   ChildProcessTest() { _folder = mkdtemp(_folder.data()); }
   ~ChildProcessTest() override { std::filesystem::remove_all(_folder); }

   // Returns the exit code, and minus the number of a signal that ended the process. A function
   // that returns ends it with code 99.
   int Run(const std::function<void()>& function) {
      const std::string output = _folder + "/output";
      const pid_t child = fork();
      if (child == 0) {
         [[maybe_unused]] const void* files[] = {freopen(output.c_str(), "a", stdout),
                                                 freopen(output.c_str(), "a", stderr)};
         function();
         _Exit(99);
      }
      int status = 0;
      waitpid(child, &status, 0);
      return WIFSIGNALED(status) ? -WTERMSIG(status) : WEXITSTATUS(status);
   }

   std::string Output() const { return Read("output"); }

   std::string Read(const std::string& name) const {
      std::ifstream file(_folder + "/" + name);
      return {std::istreambuf_iterator<char>(file), {}};
   }

   // The names of the files in a folder below, sorted.
   std::vector<std::string> List(const std::string& name) const {
      std::vector<std::string> names;
      std::error_code none;
      for (const auto& entry : std::filesystem::directory_iterator(_folder + "/" + name, none)) {
         names.push_back(entry.path().filename());
      }
      std::sort(names.begin(), names.end());
      return names;
   }

   static int CountOf(const std::string& text, const std::string& part) {
      int count = 0;
      for (size_t at = 0; (at = text.find(part, at)) != std::string::npos; at += part.size()) {
         ++count;
      }
      return count;
   }

   std::string _folder = "/tmp/child_process_test.XXXXXX";
};
