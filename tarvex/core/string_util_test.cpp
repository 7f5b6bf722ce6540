#include "tarvex/core/string_util.h"

#include <gtest/gtest.h>

#include <functional>
#include <limits>

using namespace Tarvex;
using namespace Tarvex::StringUtil;

TEST(StringUtil, ComparesWithoutCase) {
   EXPECT_EQ(CompareIgnoringCase("HeLLo", "hEllO"), 0);
   EXPECT_LT(CompareIgnoringCase("ab", "abc"), 0);
   EXPECT_GT(CompareIgnoringCase("\xC3", "z"), 0);
   EXPECT_TRUE(StartsWithIgnoringCase("Content-Type", "content-"));
   EXPECT_TRUE(EndsWithIgnoringCase("a.LOG", ".log"));
   EXPECT_FALSE(EndsWith("a.LOG", ".log"));
   EXPECT_TRUE(StartsWith("abcdef", 2, "cd"));
   EXPECT_FALSE(StartsWith("abc", 9, ""));
}

TEST(StringUtil, MatchesGlobs) {
   const struct {
      const char* pattern;
      const char* subject;
      bool matches;
   } cases[] = {
         {"a*b", "ab", true},       {"a*b", "axxb", true}, {"a*b", "abc", false},
         {"*.log*", "x.log", true}, {"?", "", false},      {"**", "", true},
         {"*aab", "aaaab", true},   {"a?c*", "abc", true},
   };
   for (const auto& test : cases) {
      EXPECT_EQ(MatchesGlob(test.pattern, test.subject), test.matches) << test.pattern;
   }
   EXPECT_TRUE(MatchesGlobIgnoringCase("*.TXT", "a.txt"));
   // Would take for ever if every star were tried against every other.
   const std::string stars = "*a*a*a*a*a*a*a*a*a*a*a*a*a*a*b";
   EXPECT_FALSE(MatchesGlob(stars.c_str(), std::string(20000, 'a').c_str()));
}

TEST(StringUtil, TurnsGlobsIntoExpressions) {
   EXPECT_EQ(RegexFromGlob("*.log"), "^.*\\.log$");
   EXPECT_EQ(RegexFromGlob("{a,b}?"), "^(a|b).$");
   EXPECT_EQ(RegexFromGlob("\\*\\{a,b"), "^\\*\\{a,b$");
   EXPECT_EQ(RegexFromGlob("a\\\\b"), "^a\\\\b$");
}

TEST(StringUtil, CutsAndJoins) {
   EXPECT_EQ(Trim(" \t a b\r\n"), "a b");
   EXPECT_EQ(Trim("  "), "");
   EXPECT_EQ(Unquote("\"a\""), "a");
   EXPECT_EQ(Unquote("\""), "\"");
   EXPECT_EQ(Unquote("'a\""), "'a\"");
   std::vector<std::string> tokens = {"old"};
   EXPECT_EQ(Tokenize(" a\t\nb ", tokens), 2u);
   EXPECT_EQ(tokens, (std::vector<std::string>{"a", "b"}));
   EXPECT_EQ(Tokenize(tokens[0] = "long enough to be on the heap, b", tokens, ","), 2u);
   EXPECT_EQ(tokens, (std::vector<std::string>{"long enough to be on the heap", " b"}));
   EXPECT_EQ(StrCat("a", std::string("b"), "c"), "abc");
}

TEST(StringUtil, CanonicalizesPaths) {
   const std::pair<const char*, const char*> cases[] = {
         {"/a//b", "/a/b"},
         {"/..", "/"},
         {"/a/./b/../c/", "/a/c/"},
         {"", ""},
         {"/a?x=/../y", "/a?x=/../y"},
         {"a/b", "a/b"},
         {"/../../etc/passwd", "/etc/passwd"},
         {"/a/..#x", "/#x"},
         {"/a/..#x?y", "/#x?y"},
   };
   for (const auto& [target, expected] : cases) {
      EXPECT_EQ(CanonicalizeHttpPath(target), expected) << target;
   }
}

TEST(StringUtil, ParsesNumbers) {
   EXPECT_EQ(ParseInt(" 12 \r\n"), 12);
   EXPECT_EQ(ParseInt(""), 0);
   EXPECT_EQ(ParseInt16("FF"), 255);
   EXPECT_EQ(ParseUInt("4294967295"), 4294967295u);
   EXPECT_EQ(ParseUInt("-1"), 4294967295u);
   EXPECT_EQ(ParseByte("-128"), -128);
   EXPECT_EQ(ParseLong("-9223372036854775808"), std::numeric_limits<int64_t>::min());
   EXPECT_EQ(ParseLong("-"), 0);
   EXPECT_EQ(ParseHexToUInt64(" 0xffffFFFFffffFFFF "), std::numeric_limits<uint64_t>::max());
   EXPECT_EQ(ParseHexToUInt64("-1"), std::numeric_limits<uint64_t>::max());
   EXPECT_EQ(ParseDouble("1.5e3"), 1500.0);
   EXPECT_EQ(ParseDouble("1e-400"), 0.0);
   EXPECT_EQ(ParseDouble("-0." + std::string(400, '0') + "1"), 0.0);
   EXPECT_EQ(ParseFloat("123.4e-99"), 0.0f);
   EXPECT_THROW(ParseDouble("1e400"), NumberFormatException);
   EXPECT_THROW(ParseDouble("0.001e400"), NumberFormatException);
}

TEST(StringUtil, RefusesWhatIsNoNumberAndWhatDoesNotFit) {
   const std::function<void()> malformed[] = {
         [] { ParseInt("12x"); },        [] { ParseInt(std::string("1\0", 2)); },
         [] { ParseLong(" 1"); },        [] { ParseLong("+-1"); },
         [] { ParseHexToUInt64("0x"); }, [] { ParseHexToUInt64("+"); },
         [] { ParseDouble("1.5 "); },    [] { ParseFloat(""); },
   };
   for (const auto& parse : malformed) {
      try {
         parse();
         ADD_FAILURE() << "accepted, number " << (&parse - malformed);
      } catch (const NumberRangeException&) {
         ADD_FAILURE() << "out of range, number " << (&parse - malformed);
      } catch (const NumberFormatException&) {
      }
   }
   EXPECT_THROW(ParseInt("99999999999"), NumberRangeException);
   EXPECT_THROW(ParseInt("2147483648"), NumberRangeException);
   EXPECT_THROW(ParseUShort("65536"), NumberRangeException);
   EXPECT_THROW(ParseByte("128"), NumberRangeException);
   EXPECT_THROW(ParseLong("9223372036854775808"), NumberRangeException);
   EXPECT_THROW(ParseHexToUInt64("12345678901234567"), NumberRangeException);
}

TEST(StringUtil, HexAndEscapes) {
   std::vector<uint8_t> bytes;
   ParseBytesFromHexString("0a F\nf", bytes);
   EXPECT_EQ(bytes, (std::vector<uint8_t>{0x0A, 0xFF}));
   EXPECT_EQ(HexEncode(bytes), "0aff");
   EXPECT_THROW(ParseBytesFromHexString("0g", bytes), NumberFormatException);
   EXPECT_THROW(ParseBytesFromHexString("abc", bytes), NumberFormatException);
   EXPECT_EQ(EscapeBinaryString("a\\\x01\t", 4), "a\\x5c\\x01\t");
   EXPECT_EQ(UTF8StringCharLength("\xC3\xA9t\xC3\xA9"), 3u);
}

TEST(StringUtil, Base64AndUuids) {
   EXPECT_EQ(Base64Encode(std::string("\0\xFF", 2)), "AP8=");
   EXPECT_EQ(Base64Decode(" AP 8=\n"), std::string("\0\xFF", 2));
   EXPECT_EQ(Base64Encode(std::string()), "");
   EXPECT_EQ(Base64Decode(""), "");
   std::vector<uint8_t> bytes = {1};
   EXPECT_THROW(Base64Decode("A*==", bytes), Base64FormatException);
   EXPECT_TRUE(bytes.empty());
   EXPECT_EQ(MakeSha1Uuid("abc", 3), "a9993e36-4706-816a-ba3e-25717850c26c");
   const std::string uuid = GenerateUuid();
   EXPECT_EQ(uuid.size(), 36u);
   EXPECT_NE(uuid, GenerateUuid());
}
