#pragma once

#include <cstdint>

// The pieces of text that the format engine builds conversions from.

// Writes the digits of a value backwards so that they end before `end`, and returns the first one.
// `separator`, when not NUL, parts decimal digits by the locale's grouping.
char* BsdFmt_Ujtoa(uint64_t value, char* end, int base, const char* digitTable, char separator,
                   const char* grouping);

// Copies decimal digits backwards, parted in groups; returns the first character.
char* BsdFmt_Group(const char* digits, int count, char* end, char separator, const char* grouping);

// Writes the exponent, for example "e+05", and returns the end.
char* BsdFmt_Exponent(char* out, int exponent, char letter);

// The decimal digits of a double.
struct BsdFmt_Digits {
   static constexpr int kCapacity = 348;
   static constexpr int kNotFinite = 9999;

   char text[kCapacity + 1];  // without trailing zeros; "inf" or "nan" when not finite
   int count;                 // 0 for zero
   int point;                 // how many digits stand before the point, or kNotFinite
   bool negative;
};

enum class BsdFmt_Rounding { kSignificant, kFraction };

// Rounds to `count` significant digits, or to `count` digits behind the point. False when that
// takes more digits than there is room for.
bool BsdFmt_FloatDigits(double value, BsdFmt_Rounding rounding, int count, BsdFmt_Digits& out);

// UTF-16 as a new UTF-8 text of at most `limit` bytes (-1 for no limit), or null without memory.
// The caller frees it. No more of `text` is read than the limit needs. An unpaired surrogate
// becomes the three bytes of its own value; a high one at the very end is left out.
char* BsdFmt_WideToUtf8(const char16_t* text, int limit);
