/*
 * Produces the raw material of conversions: integer digits, digit groups, exponents, the rounded
 * digits of a double, and UTF-8 from UTF-16. Integers and groups are written backwards from an end
 * that the caller gives, so nothing has to be moved once the length is known. For doubles,
 * std::to_chars does the exact rounding, and the code here only takes its text apart into digits
 * and the position of the point. Apart from the UTF-8 text, the results are not terminated by NUL.
 */
#include "tarvex/lib/string/format_number.h"

#include <charconv>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <cstring>

// The caller provides room before `end`: 22 bytes for octal, 16 for hexadecimal, 20 for decimal
// plus separators. The loops test at their foot, so that zero still gives one digit.
char* BsdFmt_Ujtoa(uint64_t value, char* end, int base, const char* digitTable, char separator,
                   const char* grouping) {
   char* first = end;
   switch (base) {
      case 8:
         do {
            *--first = static_cast<char>('0' + (value & 7));
         } while ((value >>= 3) != 0);
         return first;
      case 16:
         do {
            *--first = digitTable[value & 15];
         } while ((value >>= 4) != 0);
         return first;
      case 10: {
         if (separator != '\0') {
            // UINT64_MAX has exactly 20 digits.
            char digits[20];
            char* stop = std::to_chars(digits, digits + sizeof digits, value).ptr;
            return BsdFmt_Group(digits, static_cast<int>(stop - digits), end, separator, grouping);
         }
         do {
            *--first = static_cast<char>('0' + value % 10);
         } while ((value /= 10) != 0);
         return first;
      }
      default:
         abort();
   }
}

// Each byte of `grouping` is the size of a group, counted from the right, and the last one
// repeats. "1234567" with sizes 3 and 2 gives "567", then "34", then "12": "12,34,567". A size of
// zero or less, or CHAR_MAX, ends the grouping.
char* BsdFmt_Group(const char* digits, int count, char* end, char separator, const char* grouping) {
   int left = *grouping;  // digits until the current group is complete
   while (count > 0) {
      *--end = digits[--count];
      // The order matters: the size is counted down only when it is a real one. The test for count
      // == 0 prevents a separator before the first digit, so "123" stays "123".
      if (left <= 0 || left == CHAR_MAX || --left > 0 || count == 0) {
         continue;
      }
      *--end = separator;
      // Stays on the last size to repeat it. Reading the next byte is within the string, because
      // the current one is not its NUL.
      if (grouping[1] != '\0') {
         ++grouping;
      }
      left = *grouping;
   }
   return end;
}

char* BsdFmt_Exponent(char* out, int exponent, char letter) {
   *out++ = letter;
   *out++ = exponent < 0 ? '-' : '+';
   exponent = std::abs(exponent);
   // An exponent has at least two digits: 5 becomes "05", while 100 stays as it is.
   if (exponent < 10) {
      *out++ = '0';
   }
   return std::to_chars(out, out + 10, exponent).ptr;
}

namespace {

// Text that is all zeros leaves a count of 0. The range must not exceed kCapacity.
void KeepDigits(BsdFmt_Digits& out, const char* first, const char* last) {
   while (last > first && last[-1] == '0') {
      --last;
   }
   out.count = static_cast<int>(last - first);
   memcpy(out.text, first, out.count);
}

// Needs a positive, finite value and a count of at least 1, as one digit stands before the point.
// The exponent is read from the rounded text, so a carry is included: 9.99 to two digits gives
// "1.0e+01", thus digits "1" and point 2.
bool SignificantDigits(double value, int count, BsdFmt_Digits& out) {
   if (count > BsdFmt_Digits::kCapacity) {
      return false;
   }
   char text[BsdFmt_Digits::kCapacity + 8];
   char* end =
         std::to_chars(text, text + sizeof text, value, std::chars_format::scientific, count - 1)
               .ptr;
   // The shortest exponent, as in "e+05", takes four characters; one of three digits needs another
   // step back.
   char* exponent = end - 4;
   while (*exponent != 'e') {
      --exponent;
   }
   int power = 0;
   // Starts behind the sign, because std::from_chars does not accept a '+'.
   std::from_chars(exponent + 2, end, power);
   out.point = (exponent[1] == '-' ? -power : power) + 1;
   if (count > 1) {
      text[1] = text[0];  // over the point
      KeepDigits(out, text + 1, exponent);
   } else {
      KeepDigits(out, text, exponent);
   }
   return true;
}

// The point comes from the rounded text: "12.50" gives digits "125" and point 2, "0.001" gives "1"
// and point -2.
bool FractionDigits(double value, int count, BsdFmt_Digits& out) {
   // A double has at most 323 zeros behind the point, so more places than this never fit.
   constexpr int kMostPlaces = 700;
   if (count > kMostPlaces) {
      return false;
   }
   char text[310 + 1 + kMostPlaces];
   char* end = std::to_chars(text, text + sizeof text, value, std::chars_format::fixed, count).ptr;
   char* point = count > 0 ? end - count - 1 : end;
   char* first = text;
   if (*text == '0') {
      first = point < end ? point + 1 : end;
      while (first < end && *first == '0') {
         ++first;
      }
      // When rounding leaves nothing but zeros, the point is set so that the caller prints `count`
      // of them.
      out.point = first < end ? static_cast<int>(point + 1 - first) : -count;
   } else {
      out.point = static_cast<int>(point - text);
      if (point < end) {
         memmove(text + 1, text, point - text);  // over the point
         ++first;
      }
   }
   // Counts trailing zeros too, as they are dropped only afterwards: 1.5 with 400 places fails.
   if (end - first > BsdFmt_Digits::kCapacity) {
      return false;
   }
   KeepDigits(out, first, end);
   return true;
}

}  // namespace

bool BsdFmt_FloatDigits(double value, BsdFmt_Rounding rounding, int count, BsdFmt_Digits& out) {
   // Taken from the sign bit, so that -0.0 keeps its sign. The helpers rely on the absolute value,
   // because they expect a digit first.
   out.negative = std::signbit(value);
   value = std::fabs(value);
   if (!std::isfinite(value)) {
      memcpy(out.text, std::isnan(value) ? "nan" : "inf", 3);
      out.count = 3;
      out.point = BsdFmt_Digits::kNotFinite;
      return true;
   }
   // Point 1 makes the exponent of zero 0. Zero returns before the count is checked, so it has no
   // limit on places here.
   if (value == 0) {
      out.count = 0;
      out.point = 1;
      return true;
   }
   return rounding == BsdFmt_Rounding::kSignificant ? SignificantDigits(value, count, out)
                                                    : FractionDigits(value, count, out);
}

namespace {

// An unpaired surrogate lies below 0x10000 and takes three bytes.
int Utf8Length(char32_t c) {
   return c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
}

// Fills from the last byte, six bits at a time: U+20AC gives AC, then 82, and the remaining 2
// joins the lead E0 to E2.
void WriteUtf8(char32_t c, int length, char* out) {
   static constexpr uint8_t kLead[] = {0, 0, 0xC0, 0xE0, 0xF0};
   for (int i = length - 1; i > 0; --i) {
      out[i] = static_cast<char>(0x80 | (c & 0x3F));
      c >>= 6;
   }
   out[0] = static_cast<char>(kLead[length] | c);
}

// Returns the bytes needed; writes them only when `out` is given.
size_t Utf16ToUtf8(const char16_t* text, size_t limit, char* out) {
   size_t total = 0;
   // The limit is tested first, so that no unit is read once it is reached.
   while (total < limit && *text != 0) {
      char32_t c = *text++;
      if ((c & 0xFC00) == 0xD800) {
         if (*text == 0) {
            break;
         }
         if ((*text & 0xFC00) == 0xDC00) {
            // D83D DE00 gives 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
            c = 0x10000 + ((c - 0xD800) << 10) + (*text++ - 0xDC00);
         }
      }
      int length = Utf8Length(c);
      // A character that does not fit ends the text whole, even if a shorter one follows.
      if (total + length > limit) {
         break;
      }
      if (out != nullptr) {
         WriteUtf8(c, length, out + total);
      }
      total += length;
   }
   return total;
}

}  // namespace

// Measures first, then writes with the measured length as the limit, which makes the second pass
// stop at the same character.
char* BsdFmt_WideToUtf8(const char16_t* text, int limit) {
   size_t most = limit < 0 ? SIZE_MAX : static_cast<size_t>(limit);
   size_t length = Utf16ToUtf8(text, most, nullptr);
   auto* result = static_cast<char*>(malloc(length + 1));
   if (result != nullptr) {
      Utf16ToUtf8(text, length, result);
      result[length] = '\0';
   }
   return result;
}
