#include "tarvex/lib/unicode/wide.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

TEST(Wide, EnvironmentTextsOutliveTheirVariable) {
   EXPECT_EQ(Win32U_Getenv("TARVEX_NO_SUCH"), nullptr);
   setenv("TARVEX_WIDE_TEST", "first", 1);
   const char* first = Win32U_Getenv("TARVEX_WIDE_TEST");
   EXPECT_EQ(Win32U_Getenv("TARVEX_WIDE_TEST"), first);
   for (const char* value : {"second", "third", "bad \xFF"}) {
      setenv("TARVEX_WIDE_TEST", value, 1);
      EXPECT_NE(Win32U_Getenv("TARVEX_WIDE_TEST"), nullptr);
   }
   EXPECT_STREQ(first, "first");
   EXPECT_STREQ(Win32U_Getenv("TARVEX_WIDE_TEST"), "bad \\xFF");
}

TEST(Wide, ConvertsFromACodePage) {
   char16_t* wide = Win32U_MultiByteToWideAlloc("\x80", 1252);
   EXPECT_EQ(std::u16string(wide), u"\u20AC");
   free(wide);
   EXPECT_EQ(Win32U_Utf8ToWide("\xC0\x80"), nullptr);
}
