/*
 * Converts between instants, calendar fields and text. A DateTime is built from fields, from a
 * text or from microseconds since 1970, and GetUtcTime leads back to microseconds. Fields are
 * stored without a check of their ranges; that check comes in GetUtcTime, while the text output
 * cuts them to what fits. The bias is the number of minutes to add to the local time to get UTC,
 * so its sign is the opposite of the offset in a text. The PutShort functions end their output
 * with a zero and return its address, so that the next one can write on from there.
 */
#include "tarvex/system/date_time.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "tarvex/core/exception.h"
#include "tarvex/core/reader_writer.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/platform/clock.h"
#include "tarvex/platform/error.h"
#include "tarvex/system/clock.h"

namespace Tarvex::System {

namespace {

constexpr int64_t kMicrosecondsPerSecond = 1'000'000;

// Writes a field as `digits` digits, cut to what the field may hold.
char* PutNumber(char* out, int32_t value, int32_t most, int32_t digits) {
   // Keeps a bad field from writing a minus sign or more digits than the buffer has room for.
   value = std::clamp(value, 0, most);
   // From the last digit to the first, which fills up with leading zeros: 7 in two digits becomes
   // 07. No terminator is written.
   for (int32_t i = digits - 1; i >= 0; --i) {
      out[i] = static_cast<char>('0' + value % 10);
      value /= 10;
   }
   return out + digits;
}

char* PutMilliseconds(char* out, int32_t milliseconds) {
   *out++ = '.';
   out = PutNumber(out, milliseconds, 999, 3);
   *out = '\0';
   return out;
}

// Reads a date text from the front. Whatever does not fit throws.
class Parser {
public:
   // Only a view is kept, so the text has to outlive the parser.
   explicit Parser(std::string_view text) : _rest(text) {}

   bool IsAtEnd() const { return _rest.empty(); }

   char TakeCharacter() {
      if (_rest.empty()) {
         throw DateTimeFormatException();
      }
      const char character = _rest.front();
      _rest.remove_prefix(1);
      return character;
   }

   void Expect(char character) {
      if (TakeCharacter() != character) {
         throw DateTimeFormatException();
      }
   }

   int32_t TakeTwoDigits() {
      // The initializers run from left to right, so the tens are taken first.
      const char tens = TakeCharacter(), ones = TakeCharacter();
      if (!Ascii_IsDigit(tens) || !Ascii_IsDigit(ones)) {
         throw DateTimeFormatException();
      }
      return (tens - '0') * 10 + ones - '0';
   }

   // In microseconds; 0 when there is no fraction. Further digits are skipped.
   int32_t TakeFraction() {
      int32_t value = 0;
      if (!_rest.starts_with('.')) {
         return value;
      }
      _rest.remove_prefix(1);
      // After six digits the scale is 0 and further ones add nothing: .5 gives 500000 and .1234567
      // gives 123456.
      for (int32_t scale = 100'000; !_rest.empty() && Ascii_IsDigit(_rest.front()); scale /= 10) {
         value += (TakeCharacter() - '0') * scale;
      }
      return value;
   }

private:
   std::string_view _rest;
};

}  // namespace

DateTime::DateTime() : DateTime(1970, 1, 1, 0, 0, 0, 0) {}

// Takes the fields as they are; an impossible date is noticed in GetUtcTime. The seconds carry the
// fraction: 7.25 becomes 7 seconds, 250 milliseconds and 0 microseconds.
DateTime::DateTime(int32_t year, int32_t month, int32_t day, int32_t hour, int32_t minute,
                   double seconds, int32_t bias)
      : _century(year / 100),
        _yearInCentury(static_cast<int8_t>(year % 100)),
        _month(static_cast<int8_t>(month)),
        _day(static_cast<int8_t>(day)),
        _dayOfWeek(static_cast<int8_t>(DayOfWeek(year, month, day))),
        _hour(static_cast<int8_t>(hour)),
        _minute(static_cast<int8_t>(minute)),
        _bias(static_cast<int16_t>(bias)),
        _isDst(false) {
   const double second = std::floor(seconds);
   const double milliseconds = (seconds - second) * 1000;
   const double millisecond = std::floor(milliseconds);
   _second = static_cast<int8_t>(second);
   _millisecond = static_cast<int16_t>(millisecond);
   // Rounded, not cut, because a decimal fraction held in binary may fall just short of the whole
   // microsecond.
   _microsecond = static_cast<int16_t>(std::round((milliseconds - millisecond) * 1000));
}

// Accepts date and time, then an optional fraction and an optional Z or offset. Form is checked
// here, ranges are not: month 13 gets through and fails in GetUtcTime.
DateTime::DateTime(const std::string& text) : _isDst(false) {
   if (text.size() < std::strlen("2019-03-04T05:06:07")) {
      throw DateTimeFormatException();
   }
   Parser parser(text);
   // The year is read in two halves, 2019 as 20 and 19.
   _century = parser.TakeTwoDigits();
   // A zero character stands for no separator before the field.
   const auto take = [&parser](int8_t& field, char before) {
      if (before) {
         parser.Expect(before);
      }
      field = static_cast<int8_t>(parser.TakeTwoDigits());
   };
   take(_yearInCentury, '\0');
   take(_month, '-');
   take(_day, '-');
   take(_hour, 'T');
   take(_minute, ':');
   take(_second, ':');
   const int32_t fraction = parser.TakeFraction();
   _millisecond = static_cast<int16_t>(fraction / 1000);
   _microsecond = static_cast<int16_t>(fraction % 1000);
   // Needs the year, month and day from above.
   _dayOfWeek = static_cast<int8_t>(DayOfWeek(GetYear(), _month, _day));

   if (parser.IsAtEnd()) {
      // A text without a zone counts as local time, with the bias that is in force now.
      _bias = static_cast<int16_t>(GetLocalDateTime().GetBias());
      return;
   }
   const char sign = parser.TakeCharacter();
   int32_t offset = 0;
   if (sign == '+' || sign == '-') {
      offset = parser.TakeTwoDigits() * 60;
      parser.Expect(':');
      offset += parser.TakeTwoDigits();
   } else if (sign != 'Z') {
      throw DateTimeFormatException();
   }
   // Nothing may follow the zone.
   if (!parser.IsAtEnd()) {
      throw DateTimeFormatException();
   }
   // An offset of +02:00 becomes a bias of -120; Z leaves 0.
   _bias = static_cast<int16_t>(sign == '+' ? -offset : offset);
}

DateTime::DateTime(int64_t microseconds, bool local) {
   const std::chrono::sys_seconds instant(
         std::chrono::seconds(microseconds / kMicrosecondsPerSecond));
   Platform::CivilTime time;
   // Times before 1970 are refused, as are those that the platform cannot convert.
   if (microseconds < 0 || !Platform::ToCivilTime(instant, local, time)) {
      throw InvalidArgumentException();
   }
   // The C library counts years from 1900 and, below, months from 0.
   const int32_t year = time.fields.tm_year + 1900;
   _century = year / 100;
   _yearInCentury = static_cast<int8_t>(year % 100);
   _month = static_cast<int8_t>(time.fields.tm_mon + 1);
   _day = static_cast<int8_t>(time.fields.tm_mday);
   _dayOfWeek = static_cast<int8_t>(time.fields.tm_wday);
   _hour = static_cast<int8_t>(time.fields.tm_hour);
   _minute = static_cast<int8_t>(time.fields.tm_min);
   _second = static_cast<int8_t>(time.fields.tm_sec);
   // For 1234567 microseconds the remainder is 234567, which gives 234 milliseconds and, in the
   // next line, 567 microseconds.
   _millisecond = static_cast<int16_t>(microseconds % kMicrosecondsPerSecond / 1000);
   _microsecond = static_cast<int16_t>(microseconds % 1000);
   // East of UTC is negative here: two hours east give -120.
   _bias = static_cast<int16_t>(-time.eastOfUtc / std::chrono::minutes(1));
   // The C library reports a negative value when it does not know.
   _isDst = local && time.fields.tm_isdst > 0;
}

DateTime DateTimeFromUtc(int64_t microseconds, bool local) {
   return DateTime(microseconds, local);
}

// Throws the system error for an invalid parameter when a field is out of range, a day that the
// month does not have included.
int64_t DateTime::GetUtcTime() const {
   using namespace std::chrono;
   // The years that the system's calendar knows.
   constexpr int32_t kFirstYear = 1601, kLastYear = 30827;
   // The calendar type holds a limited range of years, so the year is clamped first; the real one
   // is checked below.
   const year_month_day date(year(std::clamp(GetYear(), 0, kLastYear)),
                             month(static_cast<uint32_t>(_month)),
                             day(static_cast<uint32_t>(_day)));
   const auto isBelow = [](int32_t value, int32_t limit) { return value >= 0 && value < limit; };
   if (GetYear() < kFirstYear || GetYear() > kLastYear || !date.ok() || !isBelow(_hour, 24) ||
       !isBelow(_minute, 60) || !isBelow(_second, 60) || !isBelow(_millisecond, 1000)) {
      // The next call reports the last error, so it has to be set first.
      Platform::SetLastError(Platform::kErrorInvalidParameter);
      ThrowLastSystemError();
   }
   // The bias may push the minutes below 0 or above 59; the sum carries that over into hours and
   // days. 01:30 with a bias of -120 is 23:30 of the day before.
   const auto time = sys_days(date) + hours(_hour) + minutes(_minute + _bias) + seconds(_second) +
                     milliseconds(_millisecond) + microseconds(_microsecond);
   return time.time_since_epoch().count();
}

// Gives 0 for Sunday to 6 for Saturday. For 2019-03-04 the sum is 7 + 4 + 4 + 2019 + 504 - 20 + 5
// - 2 = 2521, and the remainder by 7 is 1, a Monday.
int32_t DateTime::DayOfWeek(int64_t year, int64_t month, int64_t day) {
   // January and February lie before the leap day, so the leap days are counted up to the year
   // before.
   const int64_t leapYear = month < 3 ? year - 1 : year;
   const int64_t correction = month < 3 ? 0 : 2;
   return static_cast<int32_t>((23 * month / 9 + day + 4 + year + leapYear / 4 - leapYear / 100 +
                                leapYear / 400 - correction) %
                               7);
}

// Needs room for 11 characters with the terminator.
char* DateTime::PutShortDate(char* buffer) const {
   buffer = PutNumber(buffer, _century, 99, 2);
   buffer = PutNumber(buffer, _yearInCentury, 99, 2);
   *buffer++ = '-';
   buffer = PutNumber(buffer, _month, 12, 2);
   *buffer++ = '-';
   buffer = PutNumber(buffer, _day, 31, 2);
   *buffer = '\0';
   return buffer;
}

char* DateTime::PutShortTime(char* buffer) const {
   buffer = PutNumber(buffer, _hour, 23, 2);
   *buffer++ = ':';
   buffer = PutNumber(buffer, _minute, 59, 2);
   *buffer++ = ':';
   buffer = PutNumber(buffer, _second, 59, 2);
   *buffer = '\0';
   return buffer;
}

char* DateTime::PutShortDateTime(char* buffer, char separator) const {
   buffer = PutShortDate(buffer);
   *buffer++ = separator;
   return PutShortTime(buffer);
}

// Turns the sign around again: a bias of -120 is written as +02:00, one of 90 as -01:30.
char* DateTime::PutShortBias(char* buffer) const {
   if (_bias == 0) {
      *buffer++ = 'Z';
   } else {
      const int32_t offset = std::abs(int32_t{_bias});
      *buffer++ = _bias < 0 ? '+' : '-';
      buffer = PutNumber(buffer, offset / 60, 14, 2);
      *buffer++ = ':';
      buffer = PutNumber(buffer, offset % 60, 59, 2);
   }
   *buffer = '\0';
   return buffer;
}

// Leaves the fraction out when it is zero and otherwise drops its trailing zeros, so 250
// milliseconds appear as .25.
std::string DateTime::ToString() const {
   char text[40];
   char* end = PutShortDateTime(text, 'T');
   const int32_t millisecond = std::clamp<int32_t>(_millisecond, 0, 999);
   const int32_t microsecond = std::clamp<int32_t>(_microsecond, 0, 999);
   if (millisecond != 0 || microsecond != 0) {
      *end++ = '.';
      end = PutNumber(end, millisecond * 1000 + microsecond, 999'999, 6);
      // Ends before the point, since at least one of the six digits is not 0.
      while (end[-1] == '0') {
         --end;
      }
   }
   return std::string(text, PutShortBias(end));
}

// The fields as they stand with three digits of fraction; neither microseconds nor bias are shown.
std::string DateTime::ToShortString() const {
   char text[32];
   return std::string(text, PutMilliseconds(PutShortDateTime(text, ' '), _millisecond));
}

std::string DateTime::ToShortStringBias() const {
   char text[8];
   return std::string(text, PutShortBias(text));
}

char* DateTime::ToShortStringDate(char* buffer, uint32_t size) const {
   // The size of the literal includes the terminator, so 11 is enough. A null or smaller buffer is
   // returned untouched.
   if (buffer && size >= sizeof "2019-03-04") {
      PutShortDate(buffer);
   }
   return buffer;
}

char* DateTime::ToShortStringTime(char* buffer, uint32_t size) const {
   // 13 characters with the terminator.
   if (buffer && size >= sizeof "05:06:07.500") {
      PutMilliseconds(PutShortTime(buffer), _millisecond);
   }
   return buffer;
}

// Hours are not split into days: 90000 seconds give 25:00:00. The fraction keeps all six digits,
// so -1500000 gives -00:00:01.500000.
std::string TimeDeltaToString(int64_t microseconds) {
   // Negated as an unsigned number, because the smallest int64_t has no positive counterpart.
   const uint64_t duration = microseconds < 0 ? -static_cast<uint64_t>(microseconds) : microseconds;
   const uint64_t seconds = duration / kMicrosecondsPerSecond;
   std::string text = ASPrint(
         "%1%2:%3:%4", microseconds < 0 ? "-" : "", PrintFormatter(seconds / 3600, "%02I64u"),
         PrintFormatter(seconds / 60 % 60, "%02I64u"), PrintFormatter(seconds % 60, "%02I64u"));
   if (const uint64_t rest = duration % kMicrosecondsPerSecond) {
      AppendToString(text, ".%1", PrintFormatter(rest, "%06I64u"));
   }
   return text;
}

}  // namespace Tarvex::System

namespace Tarvex {

namespace {

void WriteText(Writer* writer, const std::string& text) {
   writer->Write(text.data(), static_cast<int32_t>(text.size()));
}

// The value must hold the address of a DateTime, as both constructors that use this function
// ensure.
const System::DateTime& ToDateTime(const PrintFormatter::FormatValue& value) {
   return *static_cast<const System::DateTime*>(value.pointer);
}

}  // namespace

// Keeps the address of the date, which therefore has to live until the formatter has printed it.
DatePrintFormatter::DatePrintFormatter(const System::DateTime& value)
      : PrintFormatter([](Writer* writer, const FormatValue& value,
                          const char*) { WriteText(writer, ToDateTime(value).ToShortString()); },
                       FormatValue{.pointer = &value}) {}

// Holds the number itself and converts it to local time on printing, so a negative one throws then
// and not here.
DatePrintFormatter::DatePrintFormatter(int64_t microseconds)
      : PrintFormatter(
              [](Writer* writer, const FormatValue& value, const char*) {
                 WriteText(writer, System::DateTimeFromUtc(value.int64, true).ToShortString());
              },
              FormatValue{.int64 = microseconds}) {}

// Prints the long form with fraction and bias. The date has to outlive this formatter, too.
DateTimePrintFormatter::DateTimePrintFormatter(const System::DateTime& value)
      : PrintFormatter([](Writer* writer, const FormatValue& value,
                          const char*) { WriteText(writer, ToDateTime(value).ToString()); },
                       FormatValue{.pointer = &value}) {}

}  // namespace Tarvex
