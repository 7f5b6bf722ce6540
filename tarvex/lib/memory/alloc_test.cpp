#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/memory/str_util.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

TEST(Alloc, CopiesTexts) {
   EXPECT_EQ(nullptr, Util_StrdupOrPanic(nullptr));
   EXPECT_EQ(nullptr, Util_StrndupOrPanic(nullptr, 3));
   EXPECT_STREQ("abc", Util_Owned<>(Util_StrndupOrPanic("abcdef", 3)).get());
   EXPECT_STREQ("ab", Util_Owned<>(Util_StrndupOrPanic("ab", 10)).get());
}

TEST(AllocDeathTest, EndsTheProcessWithoutMemory) {
   volatile size_t most = PTRDIFF_MAX;
   EXPECT_DEATH(Util_MallocOrPanic(most), "");
   EXPECT_DEATH(Util_CallocOrPanic(most, 16), "");
   EXPECT_DEATH(Util_ReallocOrPanic(nullptr, most), "");
}

TEST(StrUtil, SplitsTokens) {
   std::vector<std::string> tokens;
   uint32_t index = 0;
   while (Util_Owned<> token{StrUtil_NextToken(&index, ",,a;,bc,", ",;")}) {
      tokens.emplace_back(token.get());
   }
   EXPECT_EQ((std::vector<std::string>{"a", "bc"}), tokens);
}

TEST(StrUtil, ReadsNumbers) {
   const struct {
      const char* text;
      bool result;
      uint32_t value;
      size_t read;
   } cases[] = {
         {"  42xyz", true, 42, 4},    {"4294967295", true, UINT32_MAX, 10},
         {"xyz", false, 7, 0},        {"", false, 7, 0},
         {"4294967296", false, 7, 0}, {"99999999999999999999999", false, 7, 0},
   };
   for (const auto& c : cases) {
      uint32_t value = 7;
      const char* cursor = c.text;
      EXPECT_EQ(c.result, StrUtil_GetNextUintToken(&value, &cursor)) << c.text;
      EXPECT_EQ(c.value, value) << c.text;
      EXPECT_EQ(c.text + c.read, cursor) << c.text;
   }
}

TEST(StrUtil, ComparesEnds) {
   EXPECT_TRUE(StrUtil_StartsWith("abc", ""));
   EXPECT_TRUE(StrUtil_StartsWith("abc", "ab"));
   EXPECT_FALSE(StrUtil_StartsWith("ab", "abc"));
   EXPECT_TRUE(StrUtil_EndsWith("naïve", "ïve"));
   EXPECT_FALSE(StrUtil_EndsWith("a", "ab"));
   EXPECT_FALSE(StrUtil_EndsWith("abC", "bc"));
}

}  // namespace
