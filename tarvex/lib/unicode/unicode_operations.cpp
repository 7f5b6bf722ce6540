/*
 * Implements the string operations on UTF-8 text by decoding it, working on whole characters and
 * encoding the result anew. Substrings, replacement and searching use UTF-32, where an index is a
 * code point position, and they share one rule for clipping ranges. Comparison uses UTF-16 units
 * instead, because case folding works on those, and widens surrogates only where two texts differ.
 * Joining and duplicating copy bytes without decoding.
 */
#include <algorithm>
#include <cstdarg>
#include <string>
#include <vector>

#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/lib/unicode/codeset.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/lib/unicode/unicode.h"
#include "tarvex/lib/unicode/utf_codec.h"

namespace {

// Panics under the name of the public operation, so that the message points to the call that
// received the bad string. The converter's buffer is copied and freed here.
std::u32string CodePointsOf(const char* text, const char* operation) {
   char32_t* codePoints = nullptr;
   if (!CodeSet_UTF8ToUTF32(text, &codePoints) || codePoints == nullptr) {
      Panic("%s: invalid UTF8 string @ %p\n", operation, static_cast<const void*>(text));
   }
   std::u32string result = codePoints;
   free(codePoints);
   return result;
}

// Counted in code points. As Clip makes it, start plus length never exceeds the text, so it can go
// straight to substr and replace.
struct Range {
   size_t _start;
   size_t _length;
};

Range Clip(const std::u32string& text, int32_t start, int32_t length) {
   // The sign is tested before the conversion to size_t. For 7 characters, start 5 and length 99
   // give {5, 2}, and start 99 gives {7, 0}.
   const size_t from = start < 0 ? text.size() : std::min<size_t>(start, text.size());
   const size_t rest = text.size() - from;
   return {from, length < 0 ? rest : std::min<size_t>(length, rest)};
}

// The result points into `text`, which must be a named string that outlives it, not a temporary.
std::u32string_view Part(const std::u32string& text, int32_t start, int32_t length) {
   const Range range = Clip(text, start, length);
   return std::u32string_view(text).substr(range._start, range._length);
}

char* NewUtf8(std::u32string_view codePoints) {
   std::string text;
   // Only a lower bound, as a code point takes one to four bytes.
   text.reserve(codePoints.size());
   for (const char32_t codePoint : codePoints) {
      Tarvex::AppendUtf8(codePoint, text);
   }
   return NewText(text);
}

// The place of the first occurrence, or npos. Reads each character of the text once: what stands in
// front of a difference tells how far back the next occurrence may begin.
template <typename Iterator>
size_t FindFirst(Iterator text, size_t length, Iterator wanted, size_t wantedLength) {
   // Entry i is the length of the longest proper prefix of `wanted` that also ends at i. For
   // "aabaaa" the table is 0 1 0 1 2 2.
   std::vector<size_t> resume(wantedLength, 0);  // after so many equal characters, go on from there
   // Takes the count of equal characters so far and returns the count after `next`. `equal` must
   // be below wantedLength, since wanted[equal] is read, so an empty `wanted` must not get here.
   const auto advance = [&](size_t equal, char32_t next) {
      while (equal > 0 && wanted[equal] != next) {
         equal = resume[equal - 1];
      }
      return wanted[equal] == next ? equal + 1 : 0;
   };
   // Builds the table by matching `wanted` against itself. advance reads only entries before i,
   // which are already filled.
   for (size_t i = 1; i < wantedLength; ++i) {
      resume[i] = advance(resume[i - 1], wanted[i]);
   }
   size_t equal = 0;
   for (size_t i = 0; i < length; ++i) {
      // Looking for "aabaaa" in "aabaabaaab", five characters are equal when the second "b" comes.
      // The count falls back to resume[4] = 2, grows to 3 with that "b", and the match ends at i =
      // 8, giving 8 + 1 - 6 = 3.
      equal = advance(equal, text[i]);
      if (equal == wantedLength) {
         return i + 1 - wantedLength;
      }
   }
   return std::u32string_view::npos;
}

size_t FindLast(std::u32string_view text, std::u32string_view wanted) {
   // The last occurrence is the first one when both texts are read backwards. For "D" in
   // "/D1/D2/D" it lies 0 from the end, so the position is 8 - 0 - 1 = 7.
   const size_t fromEnd = FindFirst(text.rbegin(), text.size(), wanted.rbegin(), wanted.size());
   return fromEnd == text.npos ? text.npos : text.size() - fromEnd - wanted.size();
}

int32_t Find(const char* text, int32_t start, int32_t length, const char* search,
             int32_t searchStart, int32_t searchLength, bool last, const char* operation) {
   const std::u32string whole = CodePointsOf(text, operation);
   const std::u32string wanted = CodePointsOf(search, operation);
   const Range range = Clip(whole, start, length);
   const std::u32string_view in = std::u32string_view(whole).substr(range._start, range._length);
   const std::u32string_view what = Part(wanted, searchStart, searchLength);
   // An empty search counts as found at the start of the range, and must be caught before
   // FindFirst. Otherwise a match has to lie wholly inside the range.
   const size_t found = what.empty() ? 0
                        : last       ? FindLast(in, what)
                                     : FindFirst(in.begin(), in.size(), what.begin(), what.size());
   // The search ran inside the range, so its start is added: "\xC3\xA0" is at 1 in the part of
   // "d\xC3\xA9j\xC3\xA0 vu" from 2 on, which makes 3.
   return found == std::u32string_view::npos ? -1 : static_cast<int32_t>(range._start + found);
}

// Terminated, so that the end of the shorter text compares like a character below all others.
bool ToUnits(const char* text, int32_t start, int32_t length, std::u16string& units) {
   if (text == nullptr) {
      return false;
   }
   // The whole string is decoded in place; only a real part needs a copy, and free accepts the
   // null otherwise.
   char* part = start != 0 || length != -1 ? Unicode_Substr(text, start, length) : nullptr;
   const bool valid = Tarvex::DecodeUtf8(part != nullptr ? part : text, units);
   units += u'\0';
   free(part);
   return valid;
}

// A surrogate stands for its whole code point, so that the order is that of the characters.
char32_t Widen(const std::u16string& units, size_t at, char16_t unit) {
   // Without this, U+10000, stored as D800 DC00, would sort before U+E000. The constant removes
   // both surrogate bases and adds 0x10000: (0xD800 << 10) + 0xDC00 - 0x35FDC00 = 0x10000.
   const bool pair = unit >= 0xD800 && unit <= 0xDBFF && at + 1 < units.size() &&
                     units[at + 1] >= 0xDC00 && units[at + 1] <= 0xDFFF;
   return pair ? (static_cast<char32_t>(unit) << 10) + units[at + 1] - 0x35FDC00 : unit;
}

}  // namespace

char* Unicode_Duplicate(const char* text) {
   return text == nullptr ? nullptr : NewText(text);
}

int32_t Unicode_LengthInCodePoints(const char* text) {
   const int32_t length = CodeSet_LengthInCodePoints(text);
   if (length < 0) {
      Panic("%s: invalid UTF8 string @ %p\n", "Unicode_LengthInCodePoints",
            static_cast<const void*>(text));
   }
   return length;
}

// Counts units, so a surrogate pair counts as 2.
size_t Unicode_UTF16Strlen(const char16_t* text) {
   return std::char_traits<char16_t>::length(text);
}

char* Unicode_Join(const char* first, ...) {
   if (first == nullptr) {
      return nullptr;
   }
   std::string joined;
   va_list further;
   va_start(further, first);
   // The null that ends the list is what stops va_arg; empty strings are passed over without
   // ending it.
   for (const char* text = first; text != nullptr; text = va_arg(further, const char*)) {
      joined += text;
   }
   va_end(further);
   return NewText(joined);
}

char* Unicode_Format(const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   char* text = Str_SafeVasprintf(nullptr, format, arguments);
   va_end(arguments);
   return text;
}

char* Unicode_Substr(const char* text, int32_t start, int32_t length) {
   const std::u32string codePoints = CodePointsOf(text, "Unicode_Substr");
   return NewUtf8(Part(codePoints, start, length));
}

char* Unicode_ReplaceRange(const char* destination, int32_t start, int32_t length,
                           const char* source, int32_t sourceStart, int32_t sourceLength) {
   std::u32string result = CodePointsOf(destination, "Unicode_ReplaceRange");
   const std::u32string from = CodePointsOf(source, "Unicode_ReplaceRange");
   const Range range = Clip(result, start, length);
   // A start outside the destination was clipped to its end, so the source part is appended there.
   result.replace(range._start, range._length, Part(from, sourceStart, sourceLength));
   return NewUtf8(result);
}

int32_t Unicode_FindSubstrInRange(const char* text, int32_t start, int32_t length,
                                  const char* search, int32_t searchStart, int32_t searchLength) {
   return Find(text, start, length, search, searchStart, searchLength, false,
               "Unicode_FindSubstrInRange");
}

int32_t Unicode_FindLastSubstrInRange(const char* text, int32_t start, int32_t length,
                                      const char* search, int32_t searchStart,
                                      int32_t searchLength) {
   return Find(text, start, length, search, searchStart, searchLength, true,
               "Unicode_FindLastSubstrInRange");
}

int32_t Unicode_CompareRange(const char* text1, int32_t start1, int32_t length1, const char* text2,
                             int32_t start2, int32_t length2, bool ignoreCase) {
   std::u16string units1;
   std::u16string units2;
   if (!ToUnits(text1, start1, length1, units1) || !ToUnits(text2, start2, length2, units2)) {
      return -1;
   }
   // "abc" against "ab" is settled at index 2, where 'c' meets the terminator and the result is 1.
   for (size_t at = 0; at < units1.size() && at < units2.size(); at++) {
      const char16_t unit1 = ignoreCase ? UnicodeSimpleCaseFold(units1[at]) : units1[at];
      const char16_t unit2 = ignoreCase ? UnicodeSimpleCaseFold(units2[at]) : units2[at];
      if (unit1 != unit2) {
         // Equal first halves of a pair were passed already, so a difference in the second halves
         // compares those units as they are, which keeps the order.
         return Widen(units1, at, unit1) < Widen(units2, at, unit2) ? -1 : 1;
      }
   }
   // Reached only when the terminators met as well, so neither text is longer.
   return 0;
}
