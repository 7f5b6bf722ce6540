/*
 * Checks that an apostrophe stays and that LF LF CR gives three breaks, CR LF one.
 */
#include "tarvex/http/message/html_escape.h"

#include <gtest/gtest.h>

using namespace Tarvex::Http;

TEST(HTMLEscape, EscapesMarkupAndShowsLineEnds) {
   EXPECT_EQ(HTMLEscape("a<b> & 'c'\"\r\n"), "a&lt;b&gt; &amp; 'c'&quot;\r\n");
   EXPECT_EQ(HTMLEscapePreserveWhitespace("x\r\ny\n\n\r<"), "x<br />y<br /><br /><br />&lt;");
}
