#pragma once

#include <crypt.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <string>

#include "tarvex/platform/account.h"

// While this exists, passwords are checked against a file of its own.
class ShadowFile {
public:
   ShadowFile() {
      close(mkstemp(_path.data()));
      Tarvex::Platform::SetAuthenticator([this](const auto& request) {
         return Tarvex::Platform::CheckShadowFile(_path, request);
      });
   }
   ~ShadowFile() {
      Tarvex::Platform::SetAuthenticator({});
      remove(_path.c_str());
   }

   // The ageing fields are those of the file's format, from the day of the last change on.
   void Add(const std::string& account, const std::string& password,
            const std::string& ageing = "20000:0:99999:7:::", const std::string& lock = "") {
      crypt_data work{};
      std::ofstream(_path, std::ios::app)
            << account << ':' << lock
            << crypt_r(password.c_str(), "$6$rounds=1000$saltsalt$", &work) << ':' << ageing
            << '\n';
   }

private:
   std::string _path = testing::TempDir() + "shadow.XXXXXX";
};
