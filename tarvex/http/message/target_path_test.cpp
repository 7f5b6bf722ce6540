/*
 * Runs targets through ReadPath, each with the default reading or a few choices changed, and
 * compares the paths that come out.
 */
#include "tarvex/http/message/target_path.h"

#include <gtest/gtest.h>

using namespace Tarvex::Http;

TEST(TargetPath, IsReadAsServersDo) {
   using Escapes = PathReading::Escapes;
   using Parameters = PathReading::Parameters;
   // Empty braces stand for the default reading. In the case with escapedEnds the path ends at
   // "%3f", so the ".." behind it has no effect and "/b" stays. The cases with kCutFirst and
   // kCutTwice differ in the escaped ";": the first keeps "c;d", the second cuts it and goes on at
   // the escaped slash with "e".
   const struct {
      const char* target;
      PathReading reading;
      const char* path;
   } cases[] = {
         {"/a//./b/../c/?x=/../y", {}, "/a/c/"},
         {"/../a/..", {}, "/"},
         {"/a/.", {}, "/a/"},
         {"/a/..b/...", {}, "/a/..b/..."},
         {"a/../b", {}, "b"},
         {"", {}, ""},
         {"/a%2fb;c\\d#e", {}, "/a%2fb;c\\d"},
         {"/a#/../b#?c", {.isHashLetter = true}, "/b#"},
         {"/a/../b%3f/../c", {.escapes = Escapes::kAll, .escapedEnds = "?#"}, "/b"},
         {"/a\\..\\b", {.isBackslashSlash = true}, "/b"},
         {"/a//../b", {.hasEmptyNames = true}, "/a/b"},
         {"//a", {.hasEmptyNames = true}, "//a"},
         {"/%61%2fb%3F%23%5c%4/%2E%2e/%zz%", {.escapes = Escapes::kAll}, "/a/%25zz%25"},
         {"/x/a%2fb/%2e./c%5cd", {.escapes = Escapes::kInNames}, "/x/c\\d"},
         {"/%61%2f%3F%23#/%2e%2E/../%252e", {.escapes = Escapes::kBehind}, "/a%2F%3F%23"},
         {"/x/%2e%2E/y/../%252e", {.escapes = Escapes::kBehind}, "/x/../%252e"},
         {"/a;x/b;y=1;z/..;/c%3bd", {.parameters = Parameters::kCut}, "/a/c%3bd"},
         {"/a;x%2f..%3b%2fb", {.escapes = Escapes::kAll, .parameters = Parameters::kCut}, "/b"},
         {"/a;x%2f..%2fb/c%3bd",
          {.escapes = Escapes::kAll, .parameters = Parameters::kCutFirst},
          "/a/c;d"},
         {"/a;x%2f..%2fb/c%3bd%2fe",
          {.escapes = Escapes::kAll, .parameters = Parameters::kCutTwice},
          "/a/c/e"},
   };
   for (const auto& test : cases) {
      EXPECT_EQ(test.path, ReadPath(test.target, test.reading)) << test.target;
   }
   // The "#" joins the name that the text began with, and ".." removes both.
   EXPECT_EQ("/b", ReadPath("#/../b", {.isHashLetter = true}, "/a"));
   // An escape in the begun text stays, while the target's own is decoded.
   EXPECT_EQ("/a%20b/c", ReadPath("/%63", {.escapes = Escapes::kAll}, "/a%20b"));
}
