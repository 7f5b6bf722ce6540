/*
 * Turns one parsed conversion and its argument into text on a BsdFmt_Output. ArgumentType tells
 * which type a conversion takes; WriteConversion, given that type, picks the writer that reads the
 * matching member of the union. The writers of text gather sign, digits and runs of zeros in a
 * Field, whose views point into their local buffers, so WriteField has to run before those buffers
 * go. Failure takes two ways: a value that cannot be converted returns false, while a field that
 * is too long marks the output as failed.
 */
#include "tarvex/lib/string/format_conversion.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <memory>
#include <string_view>

#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/string/format_number.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/platform/numeric_locale.h"

namespace BsdFmt {

using Tarvex::Platform::CurrentNumericLocale;
using Type = BsdFmt_Type;

// Must agree with what WriteConversion and the writers read from the union. %ld stays 32 bits
// because Is64 leaves kLong out, while the same length makes %ls wide.
Type ArgumentType(const Conversion& c) {
   switch (c.letter) {
      case 'd':
      case 'i':
      case 'o':
      case 'u':
      case 'x':
      case 'X':
         return c.Is64() ? Type::kInt64 : Type::kInt;
      case 'D':
      case 'O':
      case 'U':
      case 'c':
      case 'C':
         return Type::kInt;
      case 's':
         return c.IsWide() ? Type::kWideString : Type::kString;
      case 'S':
         return Type::kWideString;
      case 'p':
         return Type::kPointer;
      case 'n':
         return Type::kCount;
      case 'a':
      case 'A':
      case 'e':
      case 'E':
      case 'f':
      case 'F':
      case 'g':
      case 'G':
         return Type::kDouble;
      default:
         return Type::kNone;
   }
}

namespace {

// What stands between the blanks of a field, in this order.
struct Field {
   // Room for a sign, '0' and 'x', as in "-0x1.8p+0"; a fourth character would run past the array.
   char lead[3];  // sign and prefix
   size_t leadLength = 0;
   // Whole digits and the decimal point of a floating-point value; integers and texts leave it
   // empty.
   std::string_view head = "";
   // Zeros are counted instead of stored, so a large precision needs no buffer of its own.
   size_t zerosBefore = 0;
   std::string_view digits = "";
   size_t zerosBehind = 0;
   std::string_view tail = "";

   // NUL stands for "no sign", so callers can pass c.sign without a test.
   void Lead(char c) {
      if (c != '\0') {
         lead[leadLength++] = c;
      }
   }
};

// "%08.2f" of -3.14159 arrives as lead "-", head "3." and digits "14": five characters, so three
// zeros follow the sign and the result is "-0003.14".
void WriteField(BsdFmt_Output& out, const Conversion& c, const Field& field) {
   size_t length = field.leadLength + field.head.size() + field.zerosBefore + field.digits.size() +
                   field.zerosBehind + field.tail.size();
   // The width must not be negative here, as size_t would make it huge.
   size_t width = c.width;
   size_t padding = width > length ? width - length : 0;
   if (out.Total() + length + padding > INT_MAX) [[unlikely]] {
      out.Fail();  // before a width of gigabytes is filled
      return;
   }
   // The left flag wins over the zero flag: "%-05d" pads with blanks behind the digits.
   if (padding > 0 && !c.left && !c.zeros) {
      out.Fill(' ', padding);
   }
   out.Write(field.lead, field.leadLength);
   // Zeros go behind the sign and prefix, blanks before them: -7 gives "-0007" for "%05d" and "
   // -7" for "%5d".
   if (padding > 0 && c.zeros && !c.left) {
      out.Fill('0', padding);
   }
   out.Write(field.head.data(), field.head.size());
   out.Fill('0', field.zerosBefore);
   out.Write(field.digits.data(), field.digits.size());
   out.Fill('0', field.zerosBehind);
   out.Write(field.tail.data(), field.tail.size());
   if (padding > 0 && c.left) {
      out.Fill(' ', padding);
   }
}

// Goes through WriteField like a number, so the zero flag pads texts too: "%05s" of "ab" gives
// "000ab".
void WriteText(BsdFmt_Output& out, const Conversion& c, const char* text, size_t length) {
   Field field;
   field.digits = {text, length};
   WriteField(out, c, field);
}

// Takes its own copy of the conversion, because a precision switches the zero flag off below.
void WriteInteger(BsdFmt_Output& out, Conversion c, const BsdFmt_Argument& argument) {
   int64_t number = argument.integer;
   bool isSigned = c.letter == 'd' || c.letter == 'i' || c.letter == 'D';
   // Cuts the argument to its length first and then widens it again, with or without sign: 0x1FF
   // gives -1 for %hhd and 255 for %hhu.
   switch (c.length) {
      case Length::kChar:
         number = isSigned ? int64_t{static_cast<int8_t>(number)} : static_cast<uint8_t>(number);
         break;
      case Length::kShort:
         number = isSigned ? int64_t{static_cast<int16_t>(number)} : static_cast<uint16_t>(number);
         break;
      case Length::kQuad:
      case Length::kSize:
         break;
      // kNone and kLong both end here, which is what makes %ld and %lu 32 bits wide.
      default:
         number = isSigned ? int64_t{static_cast<int32_t>(number)} : static_cast<uint32_t>(number);
   }

   Field field;
   auto value = static_cast<uint64_t>(number);
   if (isSigned) {
      field.Lead(number < 0 ? '-' : c.sign);
      // Negated as an unsigned value, since the lowest int64_t has no positive counterpart: its
      // magnitude 2^63 still fits in uint64_t.
      value = number < 0 ? -value : value;
   }
   int base = 10;
   const char* digitTable = kLowerHexDigits;
   switch (c.letter) {
      case 'o':
      case 'O':
         base = 8;
         break;
      case 'X':
         digitTable = kUpperHexDigits;
         [[fallthrough]];
      case 'x':
         base = 16;
         // Zero gets no prefix: "%#x" of 0 prints "0".
         if (c.alternate && value != 0) {
            field.Lead('0');
            field.Lead(c.letter);
         }
         break;
      case 'p':
         base = 16;
         digitTable = kUpperHexDigits;
         // Replaces the number computed above, which means nothing for a pointer.
         value = reinterpret_cast<uintptr_t>(argument.pointer);
         break;
   }

   Tarvex::Platform::NumericLocale locale{};
   if (c.grouping && base == 10) {
      locale = CurrentNumericLocale();
   }
   // The longest results are 22 octal digits with a leading zero, or 20 decimal digits with a
   // separator between each two, 39 characters.
   char buffer[48];
   char* end = buffer + sizeof buffer;
   char* first = end;
   // Zero with precision 0 prints no digits at all, so "%.0d" of 0 is empty.
   if (value != 0 || c.precision != 0) {
      first =
            BsdFmt_Ujtoa(value, end, base, digitTable, locale.thousandsSeparator, locale.grouping);
   }
   // Done after the digits are known, so that "%#.0o" of 0 still prints "0", and before the
   // precision is applied, so that the added zero counts as a digit: "%#.3o" of 8 is "010".
   if (base == 8 && c.alternate && (first == end || *first != '0')) {
      *--first = '0';
   }
   field.digits = {first, static_cast<size_t>(end - first)};
   if (c.precision >= 0) {
      // A precision overrides the zero flag: "%06.3d" of 7 gives three blanks and "007".
      c.zeros = false;
      auto least = static_cast<size_t>(c.precision);
      field.zerosBefore = least > field.digits.size() ? least - field.digits.size() : 0;
   }
   WriteField(out, c, field);
}

void UpperCase(char* text, size_t length) {
   for (size_t i = 0; i < length; ++i) {
      text[i] = Ascii_ToUpper(text[i]);
   }
}

// std::to_chars writes neither "0x" nor, given the magnitude, a sign; both go into the lead, where
// zero padding can follow them. The limit on the precision keeps the text within the buffer, with
// 16 bytes left for first digit, point and exponent.
bool WriteHexFloat(BsdFmt_Output& out, const Conversion& c, double value) {
   if (c.precision > BsdFmt_Digits::kCapacity) {
      return false;
   }
   char text[BsdFmt_Digits::kCapacity + 16];
   char* end = text + sizeof text;
   double magnitude = std::fabs(value);
   end = c.precision < 0
               ? std::to_chars(text, end, magnitude, std::chars_format::hex).ptr
               : std::to_chars(text, end, magnitude, std::chars_format::hex, c.precision).ptr;
   Field field;
   field.Lead(std::signbit(value) ? '-' : c.sign);
   // "inf" and "nan" take no prefix.
   if (std::isfinite(value)) {
      field.Lead('0');
      field.Lead(c.letter == 'a' ? 'x' : 'X');
   }
   if (c.letter == 'A') {
      UpperCase(text, end - text);
   }
   field.digits = {text, static_cast<size_t>(end - text)};
   WriteField(out, c, field);
   return true;
}

// Gets the rounded digits from BsdFmt_FloatDigits and lays them out around the point. The digits
// come without trailing zeros, so the layout has to put back those that the precision asks for.
bool WriteFloat(BsdFmt_Output& out, const Conversion& c, double value) {
   if (c.letter == 'a' || c.letter == 'A') {
      return WriteHexFloat(out, c, value);
   }
   bool upper = c.letter < 'a';
   char style = static_cast<char>(c.letter | 0x20);
   int precision = c.precision < 0 ? 6 : c.precision;
   // From here on the precision of style 'e' counts significant digits. INT_MAX stays as it is to
   // avoid overflow.
   if (style == 'e' && precision < INT_MAX) {
      ++precision;  // one digit stands before the point
   } else if (style == 'g' && precision == 0) {
      precision = 1;
   }
   BsdFmt_Digits digits;
   if (!BsdFmt_FloatDigits(
             value, style == 'f' ? BsdFmt_Rounding::kFraction : BsdFmt_Rounding::kSignificant,
             precision, digits)) {
      return false;
   }
   Field field;
   field.Lead(digits.negative ? '-' : c.sign);
   // Tested before the layout, because kNotFinite is no real position of the point.
   if (digits.point == BsdFmt_Digits::kNotFinite) {
      if (upper) {
         UpperCase(digits.text, digits.count);
      }
      field.digits = {digits.text, static_cast<size_t>(digits.count)};
      WriteField(out, c, field);
      return true;
   }

   // The exponent is point - 1, so the test means -4 <= exponent < precision. It uses the rounded
   // digits, so a carry counts: 999999.5 rounds to 1e+06. "%g" of 100000 has digits "1" and point
   // 6: fixed style with no places. For 1e6 the point is 7, past the precision 6, which selects
   // style 'e'.
   if (style == 'g') {
      if (digits.point > -4 && digits.point <= precision) {
         style = 'f';
         // Without the alternate flag the places end at the last digit that is not zero, which is
         // how %g drops trailing zeros.
         precision = std::max(0, (c.alternate ? precision : digits.count) - digits.point);
      } else {
         style = 'e';
         precision = c.alternate ? precision : digits.count;
      }
   }
   Tarvex::Platform::NumericLocale locale = CurrentNumericLocale();
   const char* rest = digits.text;  // the digits behind the point
   int restCount = digits.count;
   // Declared outside the branches because field.head points into it until WriteField. Twice the
   // digits leaves room for separators and the decimal point.
   char head[2 * 310];
   char exponent[8];
   if (style == 'e') {
      // "%e" of 1500 has digits "15", point 4 and precision 7: head "1.", rest "5", five zeros
      // behind and the exponent 3 give "1.500000e+03".
      head[0] = digits.count > 0 ? *rest++ : '0';
      head[1] = locale.decimalPoint;
      field.head = {head, precision > 1 || c.alternate ? 2u : 1u};
      restCount = std::max(0, restCount - 1);
      field.zerosBehind = std::max(0, precision - 1 - restCount);
      char* end = BsdFmt_Exponent(exponent, digits.point - 1, upper ? 'E' : 'e');
      field.tail = {exponent, static_cast<size_t>(end - exponent)};
   } else {
      // 309 digits are the most that a double has before the point. Stays "0" when the value is
      // below one.
      char whole[310] = {'0'};
      int wholeCount = 1;
      if (digits.point > 0) {
         wholeCount = digits.point;
         // The point may lie beyond the kept digits: 100000 arrives as "1" with point 6, and five
         // zeros fill the gap.
         int known = std::min(wholeCount, digits.count);
         memcpy(whole, rest, known);
         memset(whole + known, '0', wholeCount - known);
         rest += known;
         restCount -= known;
      }
      char* end = head + sizeof head;
      // The head is built backwards, so the decimal point is written before the digits that stand
      // in front of it.
      char* first = end;
      if (precision > 0 || c.alternate) {
         *--first = locale.decimalPoint;
      }
      bool grouped = c.grouping && locale.thousandsSeparator != '\0';
      // An empty grouping makes BsdFmt_Group copy the digits without separators.
      first = BsdFmt_Group(whole, wholeCount, first, locale.thousandsSeparator,
                           grouped ? locale.grouping : "");
      field.head = {first, static_cast<size_t>(end - first)};
      // A negative point counts the zeros between the decimal point and the first digit: 0.001 has
      // digits "1" and point -2.
      field.zerosBefore = std::min(precision, std::max(0, -digits.point));
      field.zerosBehind =
            std::max<int64_t>(0, precision - static_cast<int64_t>(field.zerosBefore) - restCount);
   }
   field.digits = {rest, static_cast<size_t>(restCount)};
   WriteField(out, c, field);
   return true;
}

// The bytes follow the character encoding of the C locale, and a unit that it cannot encode fails
// the call. Zero becomes one NUL byte, which is written and counted.
bool WriteWideCharacter(BsdFmt_Output& out, const Conversion& c, int value) {
   char bytes[MB_LEN_MAX];
   mbstate_t state{};
   size_t length = wcrtomb(bytes, static_cast<char16_t>(value), &state);
   if (length == static_cast<size_t>(-1)) {
      return false;
   }
   WriteText(out, c, bytes, length);
   return true;
}

void WriteString(BsdFmt_Output& out, const Conversion& c, const char* text) {
   if (text == nullptr) {
      text = "(null)";
   }
   // Without a precision the text must end in NUL; with one, the search for the NUL is bounded by
   // it.
   if (c.precision < 0) {
      WriteText(out, c, text, strlen(text));
      return;
   }
   auto limit = static_cast<size_t>(c.precision);
   size_t length = Str_Strlen(text, limit);
   // A text shorter than the limit is complete. One that reaches it may stop inside a character:
   // "%5.1s" of the two-byte "é" gives five blanks.
   WriteText(out, c, text, length < limit ? length : Str_CharacterCut(text, length));
}

bool WriteWideString(BsdFmt_Output& out, const Conversion& c, const char16_t* text) {
   if (text == nullptr) {
      // WriteString prints "(null)" and applies the precision to it.
      WriteString(out, c, nullptr);
      return true;
   }
   // BsdFmt_WideToUtf8 allocates with malloc, hence free as the deleter. It has already applied
   // the precision, in UTF-8 bytes.
   std::unique_ptr<char, decltype(&free)> utf8(BsdFmt_WideToUtf8(text, c.precision), &free);
   if (utf8 == nullptr) {
      return false;
   }
   WriteText(out, c, utf8.get(), strlen(utf8.get()));
   return true;
}

// The place must point to a writable integer of the size that the length names; kNone and kLong
// write four bytes. The count includes text that did not fit into a fixed buffer.
void StoreCount(const Conversion& c, const void* place, size_t count) {
   void* target = const_cast<void*>(place);
   switch (c.length) {
      case Length::kChar:
         *static_cast<int8_t*>(target) = static_cast<int8_t>(count);
         break;
      case Length::kShort:
         *static_cast<int16_t*>(target) = static_cast<int16_t>(count);
         break;
      case Length::kQuad:
      case Length::kSize:
         *static_cast<int64_t*>(target) = static_cast<int64_t>(count);
         break;
      default:
         *static_cast<int32_t*>(target) = static_cast<int32_t>(count);
   }
}
}  // namespace

// The type must be the one that ArgumentType gives for the conversion, as it decides which member
// of the union is read.
bool WriteConversion(BsdFmt_Output& out, const Conversion& c, Type type,
                     const BsdFmt_Argument& argument) {
   switch (type) {
      case Type::kInt:
         if (c.letter == 'C' || (c.letter == 'c' && c.IsWide())) {
            return WriteWideCharacter(out, c, static_cast<int>(argument.integer));
         }
         if (c.letter == 'c') {
            char byte = static_cast<char>(argument.integer);
            WriteText(out, c, &byte, 1);
            return true;
         }
         // The other letters of this type are integers.
         [[fallthrough]];
      case Type::kInt64:
      case Type::kPointer:
         WriteInteger(out, c, argument);
         return true;
      case Type::kDouble:
         return WriteFloat(out, c, argument.real);
      case Type::kString:
         WriteString(out, c, static_cast<const char*>(argument.pointer));
         return true;
      case Type::kWideString:
         return WriteWideString(out, c, static_cast<const char16_t*>(argument.pointer));
      case Type::kCount:
         StoreCount(c, argument.pointer, out.Total());
         return true;
      case Type::kNone:
         // A letter without a meaning prints itself and still obeys the width: "%5%" gives four
         // blanks and "%".
         WriteText(out, c, &c.letter, 1);
         return true;
   }
   return false;
}

}  // namespace BsdFmt
