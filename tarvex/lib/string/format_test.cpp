/*
 * Checks the format engine mostly by comparing finished texts with literals. F formats each case
 * twice, into a fixed buffer and into allocated memory, and Check compares the results with what
 * is expected. Floating point is also compared with the system's snprintf on pseudo-random values.
 * The last tests go below F: to BsdFmt_Group, to a buffer that is too small, and to the call that
 * takes an array of arguments.
 */
#include "tarvex/lib/string/format.h"

#include <gtest/gtest.h>

#include <cfloat>
#include <climits>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <limits>
#include <random>
#include <string>

#include "tarvex/lib/string/format_number.h"
#include "tarvex/lib/string/str.h"

namespace {

// The text of an allocated call, which a call into a fixed buffer must give as well.
std::string F(const char* format, ...) {
   // The arguments must have the exact type that the format reads, as with any C variadic call;
   // hence the LL suffixes and casts in the cases.
   va_list arguments;
   va_start(arguments, format);
   // Cases must stay shorter than this, or the comparison of the two texts fails.
   char fixed[4096];
   va_list again;
   // The first call uses up the list that it gets, so it works on a copy.
   va_copy(again, arguments);
   const int length = Str_Vsnprintf(fixed, sizeof fixed, format, again);
   va_end(again);
   char* text = Str_Vasprintf(nullptr, format, arguments);
   va_end(arguments);
   // Both ways must fail together. A case that expects failure compares with the word "failed".
   if (text == nullptr) {
      EXPECT_EQ(-1, length);
      return "failed";
   }
   // Both texts end at their first NUL here, so a case cannot check a character of value zero.
   std::string result = text;
   free(text);
   EXPECT_EQ(result, fixed);
   EXPECT_EQ(result.size(), static_cast<size_t>(length));
   return result;
}

// The text is computed when the list of cases is built, before Check runs; a failure inside F
// therefore shows no case number.
struct Case {
   std::string text;
   const char* expected;
};

void Check(std::initializer_list<Case> cases) {
   int number = 0;
   for (const Case& c : cases) {
      EXPECT_EQ(c.expected, c.text) << "case " << number;
      ++number;
   }
}

// The expected texts fix the cut of %ld to 32 bits, a negative "*" width as left alignment, and a
// negative "*" precision as none. The last case holds while the current locale has no thousands
// separator; grouping has its own test below.
TEST(Format, Integers) {
   Check({
         {F("%d %i %u", -5, INT_MIN, -1), "-5 -2147483648 4294967295"},
         {F("%D %U %O", -5, 5, 8), "-5 5 10"},
         {F("%ld %lu", -1L, -1L), "-1 4294967295"},
         {F("%lld %qd %Ld %jd %td %zd", -1LL, -2LL, -3LL, -4LL, -5LL, -6LL), "-1 -2 -3 -4 -5 -6"},
         {F("%I64d %I64u", INT64_MIN, UINT64_MAX), "-9223372036854775808 18446744073709551615"},
         {F("%Iu %I32u %Zu", UINT64_MAX, -1, size_t{7}), "18446744073709551615 4294967295 7"},
         {F("%hhd %hhu %hd %hu", 0x1FF, 0x1FF, 0x1FFFF, 0x1FFFF), "-1 255 -1 65535"},
         {F("%x %X %#x %#X %#x", 255, 255, 255, 255, 0), "ff FF 0xff 0XFF 0"},
         {F("%o %#o %#o %#.0o %#.3o", 8, 8, 0, 0, 8), "10 010 0 0 010"},
         {F("[%.0d] [%.3d] [%6.3d] [%06.3d]", 0, 7, 7, 7), "[] [007] [   007] [   007]"},
         {F("[%5d] [%-5d] [%05d] [%-05d]", -7, 7, -7, 7), "[   -7] [7    ] [-0007] [7    ]"},
         {F("%+d % d %+ d % +d % d", 7, 7, 7, 7, -7), "+7  7 +7 +7 -7"},
         {F("%#06x %-#6x|", 15, 15), "0x000f 0xf   |"},
         {F("[%*d] [%*d] [%.*d]", 5, 7, -5, 7, -1, 7), "[    7] [7    ] [7]"},
         {F("%p %.4p", reinterpret_cast<void*>(0x1F), reinterpret_cast<void*>(0xAB)), "1F 00AB"},
         {F("%'d", 1234567), "1234567"},
   });
}

// Width and precision count bytes: "€" takes three, so "%8ls" adds five blanks. "%.4ls" of "aé€"
// stops after three bytes, since "€" would need three more. The %lc cases keep to ASCII, whose
// bytes do not depend on a UTF-8 locale. An unpaired surrogate gives three bytes, except a high
// one at the end, which disappears.
TEST(Format, Texts) {
   const char* none = nullptr;
   Check({
         {F("%s|%5s|%-5s|%05s", "ab", "ab", "ab", "ab"), "ab|   ab|ab   |000ab"},
         {F("%s %S", none, none), "(null) (null)"},
         {F("%.2s|%.9s|%.0s|", "abc", "abc", "abc"), "ab|abc||"},
         {F("%5.1s|%.3s|%.4s", "é", "aéé", "a€"), "     |aé|a€"},
         {F("%c%3c%-3c|", 'a', 'b', 'c' + 256), "a  bc  |"},
         {F("%lc%C", u'a', u'b'), "ab"},
         {F("%ls|%S|%8ls", u"aé€", u"\U0001F600", u"€"), "aé€|😀|     €"},
         {F("%.4ls|%.3S|%.3S", u"aé€", u"é€", u"\U0001F600"), "aé|é|"},
         {F("%ls", u"A\xDC00"), "A\xED\xB0\x80"},
         {F("%ls", u"A\xD800"), "A"},
         {F("%ls", u"\xD800Z"), "\xED\xA0\x80Z"},
         {F("%%|%y|%5%|%-3y|abc%", 0), "%|y|    %|y  |abc"},
   });
}

// A conversion without a number takes the position after the last one used: "%2$s %s" prints the
// second and third. In the case with eight arguments no conversion names positions 2, 4, 5 and 6,
// yet the double and the text behind them must still be found.
TEST(Format, NumberedArguments) {
   Check({
         {F("%2$s %1$s", "a", "b"), "b a"},
         {F("%2$s %s", "a", "b", "c"), "b c"},
         {F("%1$d %1$d %2$s", 7, "x"), "7 7 x"},
         {F("%3$*1$.*2$f|", 8, 2, 3.14159), "    3.14|"},
         {F("%8$s %1$d %3$I64d %7$.1f", 1, 2, 3LL, 4, 5, 6, 7.0, "eight"), "eight 1 3 7.0"},
         {F("%99999999999$d", 1), "failed"},
   });
}

TEST(Format, FloatingPoint) {
   const double infinity = std::numeric_limits<double>::infinity();
   const std::string longest = F("%f", DBL_MAX);
   // 309 digits, the point and six places.
   EXPECT_EQ(309u + 7, longest.size());
   EXPECT_EQ("17976931348623157081452742373170435679807056752584", longest.substr(0, 50));
   EXPECT_EQ("124858368.000000", longest.substr(300));
   // Rounding works on the stored binary value: 0.005 lies slightly above its decimal text and
   // gives 0.01, 1.005 slightly below and gives 1.00. Exact ties go to the even digit, so 0.25
   // gives 0.2 and 0.5 gives 0. The last case fails because 401 digits exceed the capacity of
   // BsdFmt_Digits.
   Check({
         {F("%f %.0f %#.0f %.3f", 1.5, 1.5, 2.5, -0.0005), "1.500000 2 2. -0.001"},
         {F("%.2f %.2f %.1f %.0f", 0.005, 1.005, 0.25, 0.5), "0.01 1.00 0.2 0"},
         {F("%e %.0e %#.0e %E", 1500., 1600., 1600., 1e-100),
          "1.500000e+03 2e+03 2.e+03 1.000000E-100"},
         {F("%g %g %g %g", 1e5, 1e6, 1e-4, 1e-5), "100000 1e+06 0.0001 1e-05"},
         {F("%#g %.0g %G %.17g", 1., 25., 1e-10, 0.1), "1.00000 2e+01 1E-10 0.10000000000000001"},
         {F("%f %e %g %.0f %#g %f", 0., 0., 0., 0., 0., -0.),
          "0.000000 0.000000e+00 0 0 0.00000 -0.000000"},
         {F("%E %f %06f %+G", infinity, -infinity, infinity, infinity), "INF -inf 000inf +INF"},
         {F("%f %F", std::nan(""), std::nan("")), "nan NAN"},
         {F("[%08.2f] [%-8.1f] [%+.1f] [% .1f]", -3.14159, 2.5, 2.5, 2.5),
          "[-0003.14] [2.5     ] [+2.5] [ 2.5]"},
         {F("%Lf %lf %llf", 1.5, 1.5, 1.5), "1.500000 1.500000 1.500000"},
         {F("%a %.1A", 1.5, -1.5), "0x1.8p+0 -0X1.8P+0"},
         {F("%.20g", 5e-324), "4.9406564584124654418e-324"},
         {F("%.400f", 1.5), "failed"},
   });
}

// The system's own printf follows the same standard: any difference is a fault here.
TEST(Format, FloatingPointAgreesWithTheSystem) {
   // The fixed seed makes a failure repeatable.
   std::mt19937_64 random(1);
   const char* formats[] = {"%.*f", "%.*e", "%.*g", "%#.*g", "%+020.*g", "%-30.*E|"};
   for (int i = 0; i < 20000; ++i) {
      double value;
      // Random bits reach very large and very small exponents as well as infinities.
      const uint64_t bits = random();
      memcpy(&value, &bits, sizeof value);
      if (i % 2 == 0) {  // values as people use them
         // The shift leaves 24 signed bits, so these values lie between about -8388.6 and 8388.6
         // in steps of a thousandth.
         value = static_cast<double>(static_cast<int64_t>(bits) >> 40) / 1000;
      }
      // Skipped because C lets implementations differ in how they print a NaN.
      if (std::isnan(value)) {
         continue;
      }
      const char* format = formats[random() % std::size(formats)];
      // From 0 to 21. With the 309 digits of the largest value this stays within the capacity of
      // BsdFmt_Digits, so no call has to fail.
      const int precision = static_cast<int>(random() % 22);
      // The longest text, "%.*f" of the lowest double with 21 places, takes 332 characters.
      char expected[400];
      snprintf(expected, sizeof expected, format, precision, value);
      ASSERT_EQ(expected, F(format, precision, value)) << format << ' ' << precision;
   }
}

// Calls BsdFmt_Group directly, so the result does not depend on the locale of the machine. The
// byte \177 is CHAR_MAX where char is signed, and stops the grouping after the first group.
TEST(Format, GroupsDigitsByTheLocale) {
   const struct {
      const char* digits;
      const char* grouping;
      const char* expected;
   } cases[] = {
         {"1234567", "\3", "1,234,567"},   {"123", "\3", "123"},
         {"1234567", "\3\2", "12,34,567"}, {"1234567", "\2\177", "12345,67"},
         {"1234567", "", "1234567"},
   };
   for (const auto& c : cases) {
      // BsdFmt_Group writes no NUL; the zeroed last byte, which `end` points to, terminates the
      // text.
      char text[32] = {};
      char* end = text + sizeof text - 1;
      EXPECT_STREQ(c.expected, BsdFmt_Group(c.digits, static_cast<int>(strlen(c.digits)), end, ',',
                                            c.grouping));
   }
}

TEST(Format, CountsWhatWasNotStored) {
   char buffer[8];
   int count = 0;
   int64_t wide = 0;
   char* output = buffer;
   auto format = [&](const char* text, ...) {
      va_list arguments;
      va_start(arguments, text);
      const int length = bsd_vsnprintf(&output, sizeof buffer, text, arguments);
      va_end(arguments);
      return length;
   };
   // Thirteen characters are counted, although only seven and the NUL fit. %n stores the count of
   // the full text so far, 10 and then 13, the second time through 64 bits.
   EXPECT_EQ(13, format("%s%n %d%lln", "0123456789", &count, 12, &wide));
   EXPECT_STREQ("0123456", buffer);
   EXPECT_EQ(10, count);
   EXPECT_EQ(13, wide);
   // The "x" and the field together are one character more than INT_MAX. In the next call the
   // width itself does not fit in an int.
   EXPECT_EQ(-1, format("x%2147483647d", 1));
   EXPECT_EQ(-1, format("%99999999999999d ", 1));
}

TEST(Format, TakesAnArrayOfArguments) {
   BsdFmt_Argument arguments[2];
   arguments[0].type = BsdFmt_Type::kInt;
   arguments[0].integer = 42;
   arguments[1].type = BsdFmt_Type::kString;
   arguments[1].pointer = "text";
   const struct {
      const char* format;
      // The failing cases ask for a text where an integer stands, for 64 bits where the array
      // holds 32, for a third argument, and for a %n that no element provides.
      const char* expected;  // null when the call must fail
   } cases[] = {
         {"%d %s", "42 text"}, {"%2$s %1$05d", "text 00042"}, {"%s", nullptr},
         {"%I64d", nullptr},   {"%d %s %d", nullptr},         {"%1$n", nullptr},
   };
   for (const auto& c : cases) {
      // Null asks for allocated text, and the size 0 is then ignored. On failure it has to stay
      // null, which EXPECT_STREQ accepts as equal to a null expectation.
      char* text = nullptr;
      const int length = BsdFmt_FormatArguments(&text, 0, c.format, arguments, 2);
      EXPECT_EQ(c.expected == nullptr ? -1 : static_cast<int>(strlen(c.expected)), length);
      EXPECT_STREQ(c.expected, text) << c.format;
      free(text);
   }
}

}  // namespace
