#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/print_formatter.h"

namespace Tarvex::System {

// A calendar time with microseconds and the offset of its zone.
class TARVEX_API DateTime {
public:
   // 1970-01-01T00:00:00Z.
   DateTime();
   // `bias` is the minutes to add to get UTC: -60 one hour east, 300 five hours west.
   DateTime(int32_t year, int32_t month, int32_t day, int32_t hour, int32_t minute, double seconds,
            int32_t bias);
   // ISO 8601; DateTimeFormatException for anything else. Without a zone it is local time.
   explicit DateTime(const std::string& text);

   int32_t GetCentury() const { return _century; }
   int32_t GetYear() const { return _century * 100 + _yearInCentury; }
   int32_t GetYearInCentury() const { return _yearInCentury; }
   int32_t GetMonth() const { return _month; }
   int32_t GetDay() const { return _day; }
   int32_t GetDayOfWeek() const { return _dayOfWeek; }  // 0 is Sunday
   int32_t GetHour() const { return _hour; }
   int32_t GetMinute() const { return _minute; }
   int32_t GetSecond() const { return _second; }
   int32_t GetMillisecond() const { return _millisecond; }
   int32_t GetMicrosecond() const { return _microsecond; }  // within the millisecond
   int32_t GetBias() const { return _bias; }
   bool IsDST() const { return _isDst; }

   // Microseconds since 1970-01-01T00:00:00Z. SystemException when the fields are no date.
   int64_t GetUtcTime() const;
   // Equal instants in different zones are equal.
   bool operator==(const DateTime& other) const { return GetUtcTime() == other.GetUtcTime(); }
   bool operator<(const DateTime& other) const { return GetUtcTime() < other.GetUtcTime(); }

   // 2019-03-04T05:06:07.5Z
   std::string ToString() const;
   // 2019-03-04 05:06:07.500
   std::string ToShortString() const;
   // Z or +01:00
   std::string ToShortStringBias() const;
   // 2019-03-04, into at least 11 characters; writes nothing into fewer.
   char* ToShortStringDate(char* buffer, uint32_t size) const;
   // 05:06:07.500, into at least 13 characters; writes nothing into fewer.
   char* ToShortStringTime(char* buffer, uint32_t size) const;

private:
   friend TARVEX_API DateTime DateTimeFromUtc(int64_t microseconds, bool local);

   DateTime(int64_t microseconds, bool local);

   static int32_t DayOfWeek(int64_t year, int64_t month, int64_t day);
   char* PutShortDate(char* buffer) const;
   char* PutShortTime(char* buffer) const;
   char* PutShortDateTime(char* buffer, char separator) const;
   char* PutShortBias(char* buffer) const;

   int32_t _century;
   int8_t _yearInCentury;
   int8_t _month;
   int8_t _day;
   int8_t _dayOfWeek;
   int8_t _hour;
   int8_t _minute;
   int8_t _second;
   int16_t _millisecond;
   int16_t _microsecond;
   int16_t _bias;
   bool _isDst;
};

// From microseconds since 1970-01-01T00:00:00Z, in local time or UTC.
TARVEX_API DateTime DateTimeFromUtc(int64_t microseconds, bool local);

// A duration as 25:01:01.000001.
TARVEX_API std::string TimeDeltaToString(int64_t microseconds);

}  // namespace Tarvex::System

namespace Tarvex {

// Prints a date in its short form.
class TARVEX_API DatePrintFormatter : public PrintFormatter {
public:
   explicit DatePrintFormatter(const System::DateTime& value);
   explicit DatePrintFormatter(int64_t microseconds);
};

// Prints a date in its full form.
class TARVEX_API DateTimePrintFormatter : public PrintFormatter {
public:
   explicit DateTimePrintFormatter(const System::DateTime& value);
};

}  // namespace Tarvex
