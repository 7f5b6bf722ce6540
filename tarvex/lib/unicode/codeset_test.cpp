/*
 * Runs tables of byte sequences through the conversion and validation functions and checks the
 * locale's character set. Failures are compared like results, by way of a marker text, so one
 * table holds both.
 */
#include "tarvex/lib/unicode/codeset.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "tarvex/platform/charset.h"

namespace {

constexpr const char* kFailed = "<failed>";

std::string Convert(const char* from, const std::string& in, const char* to, uint32_t flags = 0) {
   char* out = nullptr;
   size_t length = 0;
   if (!CodeSet_GenericToGeneric(from, in.data(), in.size(), to, flags, &out, &length)) {
      return kFailed;
   }
   // Frees the allocation after the returned string has copied it. The explicit length keeps zero
   // bytes, which UTF-16 results are full of.
   std::unique_ptr<char, void (*)(void*)> owner(out, free);
   return {out, length};
}

}  // namespace

TEST(CodeSet, ConvertsStrictlyOrNotAtAll) {
   // Texts with zero bytes carry their length, since a plain literal would end at the first one.
   // In the first case U+1F600 less 0x10000 is F600; its upper ten bits 3D give D83D and its lower
   // ten 200 give DE00, stored as 3D D8 00 DE. The two-unit failure has the same kind of halves in
   // the wrong order.
   const struct {
      const char* _from;
      std::string _in;
      const char* _to;
      std::string _out;
      uint32_t _flags = 0;
   } cases[] = {
         {"UTF-8", "a\xC3\xA9\xF0\x9F\x98\x80", "UTF-16LE", {"a\0\xE9\0\x3D\xD8\0\xDE", 8}},
         {"UTF-8", "\xC0\x80", "UTF-16LE", kFailed},      // an overlong zero
         {"UTF-8", "\xE0\x80\xAF", "UTF-16LE", kFailed},  // an overlong slash
         {"UTF-8", "\xED\xA0\x80", "UTF-16LE", kFailed},  // an encoded surrogate
         {"UTF-8", "\xF4\x90\x80\x80", "UTF-16LE", kFailed},
         {"UTF-8", "\xE2\x82", "UTF-16LE", kFailed},
         {"UTF-16LE", {"\0\xD8", 2}, "UTF-8", kFailed},
         {"UTF-16LE", {"\0\xDC\0\xD8", 4}, "UTF-8", kFailed},
         {"UTF-16LE", {"a\0b", 3}, "UTF-8", kFailed},
         {"UTF-16LE", "", "UTF-8", ""},
         {"UTF-16BE", {"\xD8\x3D\xDE\0", 4}, "UTF-8", "\xF0\x9F\x98\x80"},
         {"ISO-8859-1", "\xE9", "UTF-8", "\xC3\xA9"},
         {"windows-1252", "\x80", "UTF-8", "\xE2\x82\xAC"},
         {"UTF-8", "\xE2\x82\xAC", "windows-1252", "\x80"},
         {"UTF-8", "\xE2\x82\xAC", "ISO-8859-1", kFailed},
         {"Shift_JIS", "\x83\x65", "UTF-8", "\xE3\x83\x86"},
         {"US-ASCII", "a\xE9", "UTF-8", kFailed},
         {"US-ASCII", "a\xE9", "UTF-8", "a\xEF\xBF\xBD", kCodeSetSubstitute},
         {"US-ASCII", "a\xE9", "UTF-8", "a", kCodeSetSkip},
         {"UTF-8", "\xC3\xA9z", "US-ASCII", "\x1Az", kCodeSetSubstitute},
         {"UTF-8", "\xC3\xA9z", "US-ASCII", "z", kCodeSetSkip},
         {"NATS-SEFI", "a", "NATS-SEFI", kFailed},  // known by name only
         {"Windows-57002", "a", "UTF-8", kFailed},  // supported, but not by the converter
         {"no such", "a", "no such either", kFailed},
         {"UTF-32", {"a\0\0\0", 4}, "UTF-8", kFailed},
   };
   for (const auto& c : cases) {
      EXPECT_EQ(Convert(c._from, c._in, c._to, c._flags), c._out) << c._from << " to " << c._to;
   }
}

TEST(CodeSet, ValidatesUtf8) {
   // The 15 ASCII characters put the next byte at offset 15, so the é straddles a 16-byte boundary
   // and the stray A9 sits just before it. F4 8F BF BF is U+10FFFF, the last code point, and F4 90
   // 80 80 would be the one after it.
   const struct {
      std::string _text;
      bool _valid;
   } cases[] = {
         {"", true},
         {{"a\0b", 3}, true},
         {"0123456789abcde\xC3\xA9", true},
         {"\xF4\x8F\xBF\xBF", true},
         {"\xC3", false},
         {"0123456789abcde\xA9", false},
         {"\xC1\xBF", false},
         {"\xED\xA0\x80", false},
         {"\xF0\x80\x80\x80", false},
         {"\xF4\x90\x80\x80", false},
   };
   for (const auto& c : cases) {
      EXPECT_EQ(CodeSet_IsValidUTF8(c._text.data(), c._text.size()), c._valid) << c._text;
   }
}

TEST(CodeSet, CurrentCharacterSetComesFromTheEnvironment) {
   const struct {
      const char* _locale;
      const char* _charset;
   } cases[] = {{"C", "UTF-8"},
                {"de_DE", "UTF-8"},
                {"de_DE.ISO-8859-15@euro", "ISO-8859-15"},
                {"en_US.utf8", "utf8"}};
   const char* saved = getenv("LC_ALL");
   // Copied at once, because setenv may invalidate the pointer from getenv.
   const std::string before = saved != nullptr ? saved : "";
   for (const auto& c : cases) {
      setenv("LC_ALL", c._locale, 1);
      // Asks the platform directly, since the CodeSet functions keep the first answer for the
      // whole process. The name is what stands between the dot and the @, spelled as given, and
      // UTF-8 where there is no dot.
      EXPECT_EQ(Tarvex::Platform::CurrentCharset(), c._charset) << c._locale;
   }
   setenv("LC_ALL", before.c_str(), 1);
}
