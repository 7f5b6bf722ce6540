/*
 * Pins down the text conversions with tables of exact inputs and outputs, and also decodes encoded
 * bytes again to see that they come back unchanged.
 */
#include "tarvex/core/utf.h"

#include <gtest/gtest.h>

using namespace Tarvex::System;

TEST(Utf, ReplacesBadUtf8) {
   const struct {
      std::string _text;
      std::u16string _units;
   } cases[] = {
         {"a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80", u"a\u00E9\u20AC\U0001F600"},
         {{"\0b", 2}, {u"\0b", 2}},
         {"\xA9z", u"?z"},
         {"\xC3z", u"?"},       // the letter was read as a part of the sequence
         {"\xE2\x82", u"?"},    // cut
         {"\xC0\xAFz", u"?z"},  // an overlong slash
         {"\xE0\x80\xAFz", u"?z"},
         {"\xF4\x90\x80\x80z", u"?z"},
         {"\xFFz", u"?z"},
   };
   for (const auto& c : cases) {
      EXPECT_EQ(UTF8ToUTF16(c._text), c._units) << testing::PrintToString(c._text);
   }
}

TEST(Utf, ReplacesLoneSurrogates) {
   EXPECT_EQ(UTF16ToUTF8(u"a\u00E9\u20AC\U0001F600"), "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80");
   EXPECT_EQ(UTF16ToUTF8({0xD83D, u'a', u'b'}), "?b");
   // A low surrogate that comes first is just as lone, and it takes the 0xD83D after it along,
   // hence one "?" and not two.
   EXPECT_EQ(UTF16ToUTF8({0xDE00, 0xD83D}), "?");
   EXPECT_EQ(UTF16ToUTF8({u'a', 0xD83D}), "a?");
}

TEST(Utf, Utf7NsBringsAllBytesBack) {
   const struct {
      std::string _text;
      std::string _encoded;
   } cases[] = {{"Plain text 123", "Plain text 123"},
                {"\xC3\xA9", "+w6k"},
                {"\xC3\xA9z", "+w6k-z"},
                {"\xC3\xA9-", "+w6k--"},
                {"1+1", "1+Kw-1"},
                {"\xFB\xFF\xFF", "++,,,"}};
   for (const auto& c : cases) {
      // The bytes C3 A9 split into the six-bit groups 48, 58 and 36, the last one filled up with
      // zeros, which Base64 spells "w6k".
      EXPECT_EQ(UTF8ToUTF7NS(c._text), c._encoded);
      EXPECT_EQ(UTF7NSToUTF8(UTF8ToUTF7NS(c._text)), c._text);
   }
   std::string all;
   for (int i = 0; i < 1024; i++) {
      // As 7 is odd, each block of 256 steps meets every byte value once; i / 256 shifts the next
      // block by one.
      all += static_cast<char>(i * 7 + i / 256);
   }
   for (size_t length = 0; length < 20; length++) {
      EXPECT_EQ(UTF7NSToUTF8(UTF8ToUTF7NS(all.substr(length))), all.substr(length));
   }
   // The decoder also takes "+-" for a plus, which the encoder spells "+Kw-".
   EXPECT_EQ(UTF7NSToUTF8("+-a\xC3"), "+a");
   EXPECT_EQ(UTF7NSToUTF8("+"), "");
   EXPECT_EQ(UTF7NSToUTF8("+w6k\xFF"), "\xC3\xA9\xFF");
}

TEST(Utf, ScrubsOnlyInvalidText) {
   std::string valid = "a\xC3\xA9\\";
   EXPECT_FALSE(ScrubUTF8(valid));
   EXPECT_EQ(valid, "a\xC3\xA9\\");
   std::string bad = "a\xFF\\\xC3\xA9";
   // One bad byte gets the valid C3 A9 escaped too, and the backslash as well.
   EXPECT_TRUE(ScrubUTF8(bad));
   EXPECT_EQ(bad, "a\\xFF\\x5C\\xC3\\xA9");
   EXPECT_TRUE(IsValidUTF8({"a\0b", 3}));
   EXPECT_FALSE(IsValidUTF8({"a\0\xFF", 3}));
}
