/*
 * Tests the conversions, string operations, case folding, encoding names and escapes through their
 * public functions. Results that the caller owns mostly pass through one helper, which frees them
 * and makes null visible. Non-ASCII text is written as explicit bytes or code points, so the
 * expectations don't depend on how the source is encoded.
 */
#include "tarvex/lib/unicode/unicode.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "tarvex/lib/unicode/escape.h"

namespace {

// The string is made before the owner frees the text. "<null>" keeps a null result apart from an
// empty one.
std::string Take(char* text) {
   std::unique_ptr<char, void (*)(void*)> owner(text, free);
   return text != nullptr ? text : "<null>";
}

}  // namespace

TEST(Unicode, CopiesWholeCharactersOnly) {
   const struct {
      const char* _text;
      int32_t _encoding;
      size_t _size;
      bool _complete;
      // Given with a length where zero bytes occur, since a plain literal would end at the first.
      std::string _written;  // with the terminator
   } cases[] = {
         {"a\xC3\xA9", kEncodingUtf8, 3, false, {"a\0", 2}},
         {"a\xC3\xA9", kEncodingUtf8, 4, true, {"a\xC3\xA9\0", 4}},
         {"\xF0\x9F\x98\x80", kEncodingUtf16le, 4, false, {"\0\0", 2}},
         {"\xF0\x9F\x98\x80", kEncodingUtf16le, 6, true, {"\x3D\xD8\0\xDE\0\0", 6}},
         {"abc", kEncodingUtf16le, 5, false, {"a\0\0\0", 4}},
         {"\xC3\xA9", kEncodingAscii, 4, false, {"\0", 1}},
         {"\xC3\xA9", kEncodingLatin1, 4, true, {"\xE9\0", 2}},
         {"a", kEncodingUtf8, 0, false, ""},
         {"a", kEncodingUtf16le, 1, false, ""},
   };
   for (const auto& c : cases) {
      // The filler shows any write beyond the expected bytes. All sizes in the table are below 8,
      // so such a write still lands where it is seen.
      std::string buffer(8, '#');
      // 99 is more than any case allows, so the check below fails if the length is not set.
      size_t length = 99;
      EXPECT_EQ(Unicode_CopyBytes(buffer.data(), c._text, c._size, &length, c._encoding),
                c._complete);
      EXPECT_EQ(buffer, c._written + std::string(8 - c._written.size(), '#')) << c._text;
      EXPECT_LE(length, c._written.size());
   }
}

TEST(Unicode, ConvertsBuffersAndEscapesWhatItCannot) {
   EXPECT_EQ(Take(Unicode_AllocWithLength(u"h\u00E9", -1, kEncodingUtf16le)), "h\xC3\xA9");
   EXPECT_EQ(Take(Unicode_AllocWithLength("\xA4", 1, 20)), "\xE2\x82\xAC");  // ISO-8859-15
   // The two calls differ in what they do with the same bad byte: this one escapes it, while the
   // strict one returns null.
   EXPECT_EQ(Take(Unicode_AllocWithLength("a\xFF", -1, kEncodingUtf8)), "a\\xFF");
   EXPECT_EQ(UnicodeAllocInternal("a\xFF", -1, kEncodingUtf8, true), nullptr);
   EXPECT_EQ(Unicode_GetAllocBytes("\xC3\xA9", kEncodingAscii), nullptr);
   EXPECT_EQ(Take(Unicode_EscapeBuffer("a\\\n\xC3\xA9", -1, kEncodingUtf8)),
             "a\\x5C\\x0A\\xC3\\xA9");
   // In little-endian order these two bytes are the unit 0xD800, a first surrogate without its
   // second.
   EXPECT_FALSE(Unicode_IsBufferValid("\0\xD8", 2, kEncodingUtf16le));
}

TEST(Unicode, StringOperationsCountCharacters) {
   // Seven characters in nine bytes, so counting bytes instead would give other results below.
   const char* const text = "d\xC3\xA9j\xC3\xA0 vu";
   EXPECT_EQ(Unicode_LengthInCodePoints(text), 7);
   EXPECT_EQ(Take(Unicode_Substr(text, 1, 2)), "\xC3\xA9j");
   EXPECT_EQ(Take(Unicode_Substr(text, 5, 99)), "vu");
   EXPECT_EQ(Take(Unicode_Substr(text, 99, 1)), "");
   EXPECT_EQ(Take(Unicode_ReplaceRange(text, 0, 4, "xpas y", 1, 3)), "pas vu");
   EXPECT_EQ(Take(Unicode_Join("a", "", "b", nullptr)), "ab");
   EXPECT_EQ(Unicode_FindSubstrInRange(text, 2, -1, "\xC3\xA0", 0, -1), 3);
   EXPECT_EQ(Unicode_FindSubstrInRange(text, 4, -1, "\xC3\xA0", 0, -1), -1);
   EXPECT_EQ(Unicode_FindSubstrInRange(text, 2, 1, "", 0, -1), 2);
   // The range of 8 ends just after the third "D", which is still found although the "3" is cut
   // off.
   EXPECT_EQ(Unicode_FindLastSubstrInRange("/D1/D2/D3", 0, 8, "D", 0, -1), 7);
   // The match overlaps a failed attempt that began at 0, so a search that simply started over
   // after the mismatch would miss it. The next line is the mirror image for the backward search.
   EXPECT_EQ(Unicode_FindSubstrInRange("aabaabaaab", 0, -1, "aabaaa", 0, -1), 3);
   EXPECT_EQ(Unicode_FindLastSubstrInRange("baaabaabaa", 0, -1, "aaabaa", 0, -1), 1);
   // Tried at each place anew, this would take minutes.
   const std::string many(1'000'000, 'a');
   // Half a million equal characters come before the "b" that never matches, the worst case for a
   // search that goes back in the text.
   EXPECT_EQ(Unicode_FindSubstrInRange(many.c_str(), 0, -1, (many.substr(500'000) + "b").c_str(), 0,
                                       -1),
             -1);
}

TEST(Unicode, ComparesByCharacter) {
   const auto compare = [](const char* a, const char* b, bool ignoreCase) {
      return Unicode_CompareRange(a, 0, -1, b, 0, -1, ignoreCase);
   };
   EXPECT_EQ(compare("ABC", "abd", true), -1);
   EXPECT_EQ(compare("abc", "ab", false), 1);
   // By bare UTF-16 units the order would be reversed, as U+10000 begins with 0xD800, which is
   // below 0xE000.
   EXPECT_EQ(compare("\xEE\x80\x80", "\xF0\x90\x80\x80", false), -1);  // U+E000, U+10000
   EXPECT_EQ(compare("\xC3\x89T\xC3\x89", "\xC3\xA9t\xC3\xA9", true), 0);
   EXPECT_EQ(compare("\xC3\x89", "\xC3\xA9", false), -1);
   // Only "ab" and "AB" are compared; the differing "c" and "x" lie outside the ranges.
   EXPECT_EQ(Unicode_CompareRange("xabc", 1, 2, "ABx", 0, 2, true), 0);
}

TEST(Unicode, FoldsCase) {
   // Some units must stay as they are: U+00DF and U+0130 have no simple folding, and U+1E9E and
   // U+A640 came only after Unicode 5.0. U+0101 is already folded.
   const char16_t pairs[][2] = {
         {u'A', u'a'},           {u'\u00C0', u'\u00E0'}, {u'\u0178', u'\u00FF'},
         {u'\u017F', u's'},      {u'\u0345', u'\u03B9'}, {u'\u03C2', u'\u03C3'},
         {u'\u1F88', u'\u1F80'}, {u'\u2126', u'\u03C9'}, {u'\uFF21', u'\uFF41'},
         {u'\u00DF', u'\u00DF'}, {u'\u0130', u'\u0130'}, {u'\u1E9E', u'\u1E9E'},
         {u'\uA640', u'\uA640'}, {u'\u0101', u'\u0101'}, {u'\u0100', u'\u0101'}};
   for (const auto& pair : pairs) {
      EXPECT_EQ(UnicodeSimpleCaseFold(pair[0]), pair[1]) << std::hex << uint32_t{pair[0]};
   }
}

TEST(Unicode, FindsEncodingsByTheirManyNames) {
   const struct {
      const char* _name;
      int32_t _encoding;
   } cases[] = {
         {"UTF-8", 0},         {"utf8", 0},          {"windows-65001", 0},
         {"csASCII", 7},       {"latin-1", 8},       {"iso_8859-1:1987", 8},
         {"windows-1252", 35}, {"Windows-1252", 35}, {"windows-932", 27},
         {"NATS-SEFI", -2},    {"klingon", -2},      {"", -2},
         {"ISO-8859-15", 20},  {"ASMO-708", 13},     {"cp1250", 33},
         {"windows-949", 62},  {"UTF-16", 3},        {"EUC-JP", -2},
   };
   for (const auto& c : cases) {
      EXPECT_EQ(Unicode_EncodingNameToEnum(c._name), c._encoding) << c._name;
   }
   // Each value must have a preferred name that the lookup finds again. Only the row's existence
   // is checked, as its encoding may be unsupported.
   for (int32_t encoding = 0; encoding < kEncodingCount; encoding++) {
      EXPECT_GE(UnicodeIANALookup(Unicode_EncodingEnumToName(encoding)), 0) << encoding;
   }
   EXPECT_STREQ(Unicode_EncodingEnumToName(kEncodingAscii), "ASCII");
   // 324 is kEncodingCount, the first value past the end.
   EXPECT_DEATH(Unicode_EncodingEnumToName(324), "NOT_REACHED");
}

TEST(Escape, UndoLeavesBrokenEscapes) {
   // An escape stays when a digit is wrong, as in "|z|", or lacking, as in "|4" at the end. In
   // "||41" the first byte stays and the second still begins an escape.
   for (const auto& [in, out] : {std::pair<const char*, const char*>{"a|41|z|4", "aA|z|4"},
                                 {"|7c41", "|41"},
                                 {"||41", "|A"},
                                 {"|", "|"}}) {
      EXPECT_EQ(Take(Escape_Undo('|', in, strlen(in))), out) << in;
   }
}
