/*
 * Tests the bounded text functions at the sizes where a text just fits and just fails to. Buffers
 * filled with '#' reveal a write past the stated size, and death tests cover the calls that panic.
 */
#include "tarvex/lib/string/str.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

namespace {

TEST(Str, CutsTextBetweenCharacters) {
   // The size includes the NUL: "aé" has 3 bytes and needs 4. At size 3 only "a" and half of the é
   // would fit, so the half goes too.
   const struct {
      const char* text;
      size_t size;
      int result;
      const char* expected;
   } cases[] = {
         {"aé", 3, -1, "a"},   {"aé", 4, 3, "aé"},
         {"abc", 4, 3, "abc"}, {"abcd", 4, -1, "abc"},
         {"abc", 1, -1, ""},   {"€", 3, -1, ""},
         {"é€", 5, -1, "é"},   {"a\xF0\x9F\x98\x80", 5, -1, "a"},
   };
   for (const auto& c : cases) {
      char buffer[16];
      memset(buffer, '#', sizeof buffer);
      EXPECT_EQ(c.result, Str_Snprintf(buffer, c.size, "%s", c.text)) << c.text;
      EXPECT_STREQ(c.expected, buffer);
      EXPECT_EQ('#', buffer[c.size]) << "wrote past the end for " << c.text;
   }
   char untouched = '#';
   EXPECT_EQ(-1, Str_Snprintf(&untouched, 0, "%s", "abc"));
   EXPECT_EQ('#', untouched);
   EXPECT_EQ(-1, Str_Snprintf(nullptr, 0, "%s", "abc"));
}

// A number that no longer fits must not be written past the bound by a faster way.
TEST(Str, KeepsTheBoundForEveryLength) {
   // The full text has 26 bytes, so sizes up to 26 cut it and 27 is the first that holds it. It is
   // all ASCII, so a cut keeps exactly size - 1 bytes.
   for (size_t size = 1; size < 40; ++size) {
      char buffer[48];
      memset(buffer, '#', sizeof buffer);
      const int length = Str_Snprintf(buffer, size, "%d%s%-9d%.3f%u", -123456, "abc", 7, 1.5, 99);
      const std::string full = "-123456abc7        1.50099";
      EXPECT_EQ(size > full.size() ? static_cast<int>(full.size()) : -1, length);
      EXPECT_EQ(full.substr(0, size - 1), buffer);
      EXPECT_EQ('#', buffer[size]);
   }
}

TEST(Str, CopiesAndAppendsWhatFits) {
   char buffer[8];
   EXPECT_EQ(buffer, Str_Strcpy(buffer, "1234567", sizeof buffer));
   EXPECT_STREQ("1234567", buffer);
   Str_Strcpy(buffer, "123", sizeof buffer);
   EXPECT_STREQ("1234567", Str_Strcat(buffer, "4567", sizeof buffer));
   Str_Strcpy(buffer, "123", sizeof buffer);
   Str_Strncat(buffer, sizeof buffer, "456789", 2);
   EXPECT_STREQ("12345", buffer);
   Str_Strncat(buffer, sizeof buffer, "67", 100);
   EXPECT_STREQ("1234567", buffer);
}

TEST(StrDeathTest, EndsTheProcessWhenADestinationIsTooSmall) {
   char buffer[8] = "123";
   // Each text is one byte too long: 8 characters and a NUL for 8 bytes. The statements run in a
   // child process, so the buffer still holds "123" for the next one.
   EXPECT_DEATH(Str_Strcpy(buffer, "12345678", sizeof buffer), "");
   EXPECT_DEATH(Str_Strcat(buffer, "45678", sizeof buffer), "");
   EXPECT_DEATH(Str_Strncat(buffer, sizeof buffer, "45678", 5), "");
   EXPECT_DEATH(Str_Sprintf(buffer, sizeof buffer, "%d", 12345678), "");
   EXPECT_DEATH(Str_SafeAsprintf(nullptr, "%99999$d", 1), "");
}

TEST(Str, SearchesWithinTheBound) {
   const char* text = "one two";
   EXPECT_EQ(text, Str_Strnstr(text, "", 0));
   EXPECT_EQ(text + 4, Str_Strnstr(text, "two", 7));
   EXPECT_EQ(text + 4, Str_Strnstr(text, "two", 100));
   // "two" ends at byte 7, so a bound of 6 leaves it incomplete.
   EXPECT_EQ(nullptr, Str_Strnstr(text, "two", 6));
   // This array has no NUL, so only the bound ends the reading.
   const char open[] = {'a', 'b', 'c'};
   EXPECT_EQ(3u, Str_Strlen(open, sizeof open));
   EXPECT_EQ(nullptr, Str_Strnstr(open, "cd", sizeof open));
}

TEST(Str, AllocatesTheWholeText) {
   size_t length = 0;
   char* text = Str_Asprintf(&length, "%s%1000d", "a", 1);
   EXPECT_EQ(1001u, length);
   EXPECT_EQ("a" + std::string(999, ' ') + "1", text);
   free(text);
   length = 5;
   // The x and a field of 2147483647 characters exceed the largest int by one, so formatting fails
   // and the length keeps its 5.
   EXPECT_EQ(nullptr, Str_Asprintf(&length, "x%2147483647d", 1));
   EXPECT_EQ(5u, length);
}

}  // namespace
