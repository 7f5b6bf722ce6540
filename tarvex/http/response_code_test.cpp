/*
 * Checks three small formatters of the HTTP library: the table of response codes, the date format
 * and the escaping of HTML.
 */
#include "tarvex/http/response_code.h"

#include <gtest/gtest.h>

#include "tarvex/core/exception.h"
#include "tarvex/http/html_escape.h"
#include "tarvex/http/http_date.h"

using namespace Tarvex;
using namespace Tarvex::Http;

TEST(ResponseCode, FindsEachByItsCode) {
   for (const ResponseCode::Info* info : ResponseCode::kAll) {
      // Compares addresses, so GetInfo must return the entry of kAll itself, and a code listed
      // twice would fail.
      EXPECT_EQ(&ResponseCode::GetInfo(info->code), info);
   }
   for (const int code : {0, 306, 418, 999}) {
      try {
         ResponseCode::GetInfo(code);
         ADD_FAILURE() << code;
      } catch (const NotFoundException& error) {
         EXPECT_EQ(error.what(), "HTTP Response code: " + std::to_string(code));
      }
   }
   EXPECT_EQ(ResponseCode::Formatter(ResponseCode::NotFound).ToString(),
             "HTTP Status:404 'Not Found'");
}

TEST(HttpDate, PrintsAsHttpHasIt) {
   // Day and hour have one digit here and must be padded with a zero.
   EXPECT_EQ(HttpDateFormatter(System::DateTime(1994, 11, 6, 8, 49, 37, 0)).ToString(),
             "Sun, 06 Nov 1994 08:49:37 GMT");
   EXPECT_EQ(HttpDateFormatter(System::DateTime(2000, 1, 1, 0, 0, 0, 0)).ToString(),
             "Sat, 01 Jan 2000 00:00:00 GMT");
}

TEST(HTMLEscape, EscapesMarkupAndShowsLineEnds) {
   EXPECT_EQ(HTMLEscape("a<b> & 'c'\"\r\n"), "a&lt;b&gt; &amp; 'c'&quot;\r\n");
   // "\r\n" gives one break, while a single "\n" or "\r" gives one each.
   EXPECT_EQ(HTMLEscapePreserveWhitespace("x\r\ny\n\n\r<"), "x<br />y<br /><br /><br />&lt;");
}
