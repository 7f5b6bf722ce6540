#pragma once

#include "tarvex/core/print_formatter.h"
#include "tarvex/system/date_time.h"

namespace Tarvex::Http {

// Prints a date as HTTP has it: Sun, 06 Nov 1994 08:49:37 GMT. The caller passes a time in UTC.
class TARVEX_API HttpDateFormatter : public PrintFormatter {
public:
   explicit HttpDateFormatter(const System::DateTime& value);
   static void Format(Writer* writer, const FormatValue& value, const char* format);
};

}  // namespace Tarvex::Http
