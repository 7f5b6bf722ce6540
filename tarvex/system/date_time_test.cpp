#include "tarvex/system/date_time.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "tarvex/core/exception.h"
#include "tarvex/system/clock.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

// Runs the scope in another time zone.
class ZoneForTest {
public:
   explicit ZoneForTest(const char* zone) { Set(zone); }
   ~ZoneForTest() {
      unsetenv("TZ");
      tzset();
   }

private:
   static void Set(const char* zone) {
      setenv("TZ", zone, 1);
      tzset();
   }
};

}  // namespace

TEST(DateTime, ReadsAndWritesIsoTexts) {
   const struct {
      const char* text;
      int64_t utc;          // microseconds
      const char* printed;  // null: the same
   } cases[] = {
         {"1970-01-01T00:00:00Z", 0, nullptr},
         {"2019-03-04T05:06:07.5Z", 1551675967500000, nullptr},
         {"2019-03-04T05:06:07.000123+01:00", 1551672367000123, nullptr},
         {"2019-03-04T05:06:07-05:00", 1551693967000000, nullptr},
         {"2019-03-04T05:06:07.1234567+05:45", 1551655267123456,
          "2019-03-04T05:06:07.123456+05:45"},
         {"2024-02-29T23:59:59.999999Z", 1709251199999999, nullptr},
         {"1601-01-01T00:00:00Z", -11644473600000000, nullptr},
         {"2019-03-04T05:06:07-15:00", 1551729967000000, "2019-03-04T05:06:07-14:00"},
   };
   for (const auto& item : cases) {
      const DateTime date{std::string(item.text)};
      EXPECT_EQ(date.GetUtcTime(), item.utc) << item.text;
      EXPECT_EQ(date.ToString(), item.printed ? item.printed : item.text);
      if (item.utc >= 0) {
         EXPECT_EQ(DateTimeFromUtc(item.utc, false), date);
      }
   }
   EXPECT_EQ(DateTime("2019-03-04T05:06:07").GetBias(), GetLocalDateTime().GetBias());
   for (const char* text :
        {"", "2019-03-04", "2019-03-04 05:06:07Z", "2019-03-04T05:06:07+0100",
         "2019-03-04T05:06:07+01:00 ", "2019-03-04T05:06:07Z ", "2019-03-04T05:06:0xZ",
         "+019-03-04T05:06:07Z", "2019-03-04T05:06:07.5?"}) {
      EXPECT_THROW(DateTime{std::string(text)}, DateTimeFormatException) << text;
   }
}

TEST(DateTime, KnowsTheCalendar) {
   EXPECT_EQ(DateTime().GetDayOfWeek(), 4);
   EXPECT_EQ(DateTime(2024, 1, 7, 0, 0, 0, 0).GetDayOfWeek(), 0);
   EXPECT_EQ(DateTime(2000, 2, 29, 0, 0, 0, 0).GetDayOfWeek(), 2);
   for (const DateTime& impossible :
        {DateTime(2023, 2, 29, 0, 0, 0, 0), DateTime(1900, 2, 29, 0, 0, 0, 0),
         DateTime(2023, 13, 1, 0, 0, 0, 0), DateTime(2023, 1, 1, 24, 0, 0, 0),
         DateTime(1600, 1, 1, 0, 0, 0, 0)}) {
      EXPECT_THROW(impossible.GetUtcTime(), SystemException);
   }
   EXPECT_THROW(DateTimeFromUtc(-1000000, false), InvalidArgumentException);
   EXPECT_THROW(DateTimeFromUtc(INT64_MAX, false).GetUtcTime(), Exception);
}

TEST(DateTime, LocalTimeHasTheOffsetOfItsInstant) {
   const struct {
      const char* zone;
      const char* utc;
      const char* local;
      bool isDst;
   } cases[] = {
         {"CET-1CEST,M3.5.0,M10.5.0/3", "2024-01-15T12:00:00Z", "2024-01-15T13:00:00+01:00", false},
         {"CET-1CEST,M3.5.0,M10.5.0/3", "2024-07-15T12:00:00Z", "2024-07-15T14:00:00+02:00", true},
         {"NPT-5:45", "2024-07-15T12:00:00Z", "2024-07-15T17:45:00+05:45", false},
         // Half an hour of daylight saving, in January.
         {"LHST-10:30LHDT-11,M10.1.0,M4.1.0", "2024-01-15T12:00:00Z", "2024-01-15T23:00:00+11:00",
          true},
         {"NST3:30NDT,M3.2.0,M11.1.0", "2024-01-15T12:00:00Z", "2024-01-15T08:30:00-03:30", false},
   };
   for (const auto& item : cases) {
      const ZoneForTest zone(item.zone);
      const DateTime utc{std::string(item.utc)};
      const DateTime local = DateTimeFromUtc(utc.GetUtcTime(), true);
      EXPECT_EQ(local.ToString(), item.local);
      EXPECT_EQ(local.IsDST(), item.isDst) << item.local;
      EXPECT_EQ(local, utc);
   }
}

TEST(DateTime, ShortForms) {
   const DateTime date(2019, 3, 4, 5, 6, 7.25, -60);
   EXPECT_EQ(date.ToShortString(), "2019-03-04 05:06:07.250");
   EXPECT_EQ(date.ToShortStringBias(), "+01:00");
   EXPECT_EQ(ASPrint("%1 %2", DatePrintFormatter(date), DateTimePrintFormatter(date)),
             "2019-03-04 05:06:07.250 2019-03-04T05:06:07.25+01:00");
   char text[13] = "x";
   EXPECT_STREQ(date.ToShortStringTime(text, 12), "x");
   EXPECT_STREQ(date.ToShortStringTime(text, 13), "05:06:07.250");
   EXPECT_STREQ(date.ToShortStringDate(text, 11), "2019-03-04");
   // Rounds up into the next millisecond's place, which the text forms leave alone.
   EXPECT_EQ(DateTime(2019, 3, 4, 5, 6, 7.0019999, 0).ToString(), "2019-03-04T05:06:07.001999Z");

   EXPECT_EQ(TimeDeltaToString(90061000001), "25:01:01.000001");
   EXPECT_EQ(TimeDeltaToString(-1500000), "-00:00:01.500000");
   EXPECT_EQ(TimeDeltaToString(0), "00:00:00");
   EXPECT_EQ(TimeDeltaToString(INT64_MIN), "-2562047788:00:54.775808");
}
