#pragma once

#include <gtest/gtest.h>

#include <string>

// A folder of the test's own, open to every user.
class FolderTest : public testing::Test {
protected:
   FolderTest();
   ~FolderTest() override;

   std::string Path(const std::string& name) const { return _folder + "/" + name; }
   void Put(const std::string& name, const std::string& text = "text") const;
   std::string Content(const std::string& name) const;

   std::string _folder = testing::TempDir() + "system.XXXXXX";
};
