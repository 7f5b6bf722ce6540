/*
 * Checks message lists and the capture of format arguments from outside: what a node keeps after
 * its call, how ids and plain texts are told apart, and which formats are refused with which
 * words. Messages frees its list when a test ends, and CaptureError turns a refusal into a string
 * to compare.
 */
#include "tarvex/lib/message/message.h"

#include <gtest/gtest.h>

#include <string>

#include "tarvex/lib/log/error_text.h"
#include "tarvex/lib/memory/alloc.h"

namespace {

struct Messages {
   ~Messages() { MsgList_Free(_list); }

   std::string Text(const MsgList* message) const {
      const Util_Owned<> text(
            MsgFmt_Asprintf(nullptr, message->format, message->arguments, message->count));
      return text != nullptr ? text.get() : "<null>";
   }

   MsgList* _list = nullptr;
};

std::string CaptureError(const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   MsgFmtArg* captured = nullptr;
   uint32_t count = 0;
   char* error = nullptr;
   const bool done = MsgFmt_GetArgs(format, arguments, &captured, &count, &error);
   va_end(arguments);
   const Util_Owned<> owner(error);
   MsgFmt_FreeArgs(captured, count);
   // The returned string is built before `owner` frees the error text.
   return done ? "" : error;
}

}  // namespace

TEST(MsgList, KeepsArgumentsBeyondTheCall) {
   Messages messages;
   {
      std::string path = "/a/b";
      const std::u16string wide = u"\u00E9";
      MsgList_Append(&messages._list,
                     "@&!*@*@(msg.a)%s: %d of %I64d, %.1f%%, %c, %S, %p, %s, %.3s",  //
                     path.c_str(), -3, int64_t{1} << 40, 2.5, 'x', wide.c_str(), nullptr,
                     static_cast<const char*>(nullptr), "ab\xC3\xA9");
      // Overwrites the caller's text with one of the same length, so a node that had kept only the
      // pointer would print "####".
      path.assign("####");
   }
   // The newest message is the head. "%.3s" allows three bytes of "ab\xC3\xA9", which would split
   // the two-byte last character, so "ab" alone is expected.
   EXPECT_STREQ(messages._list->id, "msg.a");
   EXPECT_EQ(messages.Text(messages._list),
             "/a/b: -3 of 1099511627776, 2.5%, x, \xC3\xA9, 0, (null), ab");
}

TEST(MsgList, PutsTheNewestFirstAndPrintsPlainTextAsItStands) {
   Messages messages;
   // There is no id, so "%d" is plain text and no argument is looked for.
   MsgList_Append(&messages._list, "100%d sure");
   // Arguments are taken by position, and one that begins with an id is printed without it.
   MsgList_Append(&messages._list, "@&!*@*@(msg.b)%2$s, then %1$d", 1, "@&!*@*@(msg.c)inner");
   EXPECT_STREQ(messages._list->id, "msg.b");
   EXPECT_EQ(messages.Text(messages._list), "inner, then 1");
   EXPECT_STREQ(messages._list->next->id, "msg.literal");
   EXPECT_EQ(messages.Text(messages._list->next), "100%d sure");
   MsgList_Append(nullptr, "dropped");
}

TEST(MsgFmt, KnowsErrorTexts) {
   Messages messages;
   MsgList_Append(&messages._list, "@&!*@*@(msg.d)%s %s", Err_CodeToString(5), "Access");
   // The pointer that Err_CodeToString returned is known again by its address, so the number 5 is
   // kept; "Access" is an ordinary string.
   EXPECT_EQ(messages._list->arguments[0].type, kMsgFmtErrorText);
   EXPECT_EQ(messages._list->arguments[0].errorNumber, 5);
   EXPECT_EQ(messages._list->arguments[1].type, kMsgFmtString);
}

TEST(MsgFmt, RefusesBadFormats) {
   EXPECT_EQ(CaptureError("%2$s and %1$d", 1, "a"), "");
   // Nothing tells the type of argument 2, so the third cannot be reached in the argument list.
   EXPECT_EQ(CaptureError("%1$s and %3$s", "a", "b", "c"),
             "MsgFmt_GetArgs: gap in arguments at position 2");
   EXPECT_EQ(CaptureError("%1$s and %s", "a", "b"), "MsgFmt_GetArgs: error in format string");
   EXPECT_EQ(CaptureError("100%"), "MsgFmt_GetArgs: error in format string");
   EXPECT_EQ(CaptureError("%*d", 1, 2), "MsgFmt_GetArgs: error in format string");
   EXPECT_EQ(CaptureError("%n", nullptr), "MsgFmtGetArg1: %n not supported, pos \"\", type \"n\"");
   EXPECT_EQ(CaptureError("%1$s %1$d", "a"),
             "MsgFmtGetArg1: incompatible specifiers for argument 1, old type 6, new type 1, pos "
             "\"1$\", type \"d\"");
   // The position is far above 4294967295, the largest 32-bit number.
   EXPECT_EQ(CaptureError("%99999999999$s", "a"),
             "MsgFmtGetArg1: bad specifier, status -2, pos \"99999999999$\", type \"s\"");
   Messages messages;
   // The death test runs the call in a child process, so the list here stays empty.
   EXPECT_DEATH(MsgList_Append(&messages._list, "@&!*@*@(msg.e)%y", 1), "PANIC");
}
