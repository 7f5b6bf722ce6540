/*
 * Compares whole printed dates; the second has one digit in day, hour, minute and second, so it
 * shows the zeros put in front.
 */
#include "tarvex/http/message/http_date.h"

#include <gtest/gtest.h>

using namespace Tarvex;
using namespace Tarvex::Http;

TEST(HttpDate, PrintsAsHttpHasIt) {
   EXPECT_EQ(HttpDateFormatter(System::DateTime(1994, 11, 6, 8, 49, 37, 0)).ToString(),
             "Sun, 06 Nov 1994 08:49:37 GMT");
   EXPECT_EQ(HttpDateFormatter(System::DateTime(2000, 1, 1, 0, 0, 0, 0)).ToString(),
             "Sat, 01 Jan 2000 00:00:00 GMT");
}
