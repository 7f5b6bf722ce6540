/*
 * Prints a date through the function and value that PrintFormatter is given. The formatter keeps
 * just a pointer to the date, so the date must live until printing is done.
 */
#include "tarvex/http/message/http_date.h"

namespace Tarvex::Http {

HttpDateFormatter::HttpDateFormatter(const System::DateTime& value)
      : PrintFormatter(Format, FormatValue{.pointer = &value}) {}

void HttpDateFormatter::Format(Writer* writer, const FormatValue& value, const char*) {
   static constexpr const char* kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
   static constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                             "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
   constexpr const char* kTwoDigits = "%02d";
   const auto& date = *static_cast<const System::DateTime*>(value.pointer);
   // Sunday is day 0 and months count from 1, so month 11 takes index 10, Nov. The year is printed
   // without padding.
   Tarvex::Print(writer, "%1, %2 %3 %4 %5:%6:%7 GMT", kDays[date.GetDayOfWeek()],
                 PrintFormatter(date.GetDay(), kTwoDigits), kMonths[date.GetMonth() - 1],
                 date.GetYear(), PrintFormatter(date.GetHour(), kTwoDigits),
                 PrintFormatter(date.GetMinute(), kTwoDigits),
                 PrintFormatter(date.GetSecond(), kTwoDigits));
}

}  // namespace Tarvex::Http
