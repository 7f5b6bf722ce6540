/*
 * Checks loading and typed lookup of dictionaries through real files in a temporary folder. Each
 * test hands a text to the fixture, which writes it out, loads it into the same dictionary and
 * collects the messages. The tests then compare values and message ids, so they pin down both what
 * is kept and what is reported. Messages pile up until the next call of the fixture's Load, which
 * explains the lists that name several ids.
 */
#include "tarvex/lib/dict/dictionary.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

#include "tarvex/lib/log/log.h"
#include "tarvex/lib/message/message.h"
#include "tarvex/lib/unicode/unicode.h"

namespace {

class DictionaryTest : public testing::Test {
protected:
   DictionaryTest() {
      // An array and not a pointer to the literal, because mkdtemp writes the folder's final name
      // over the X characters.
      char folder[] = "/tmp/dictionary.XXXXXX";
      _folder = mkdtemp(folder);
   }
   ~DictionaryTest() override {
      MsgList_Free(_messages);
      std::filesystem::remove_all(_folder);
   }

   bool Load(const std::string& text, int32_t encoding = kEncodingUtf8) {
      const std::string path = _folder + "/file";
      // Binary mode keeps the line ends as the test gives them on every platform.
      std::ofstream(path, std::ios::binary) << text;
      MsgList_Free(_messages);
      _messages = nullptr;
      return DictionaryLoad(_dictionary.get(), path.c_str(), true, encoding, &_messages);
   }

   // The messages' ids, newest first.
   std::string Ids() const {
      std::string ids;
      for (const MsgList* message = _messages; message != nullptr; message = message->next) {
         // Skips the common prefix, so each id has to begin with it.
         ids += std::string(ids.empty() ? "" : " ") + (message->id + strlen("msg.dictionary."));
      }
      return ids;
   }

   // Value must be the C++ type that belongs to the dictionary type, since the answer is an
   // untyped pointer that is cast. It may point to the local default, so it is read before the
   // return.
   template <class Value>
   Value Get(const char* name, int32_t type, Value otherwise) {
      return *static_cast<const Value*>(
            Dictionary_Get(_dictionary.get(), &otherwise, type, name, &_messages));
   }
   std::string Text(const char* name) {
      const char* text = Get<const char*>(name, kDictionaryString, nullptr);
      return text != nullptr ? text : "<none>";
   }

   struct Freer {
      void operator()(Dictionary* dictionary) const { Dictionary_Free(dictionary); }
   };
   std::unique_ptr<Dictionary, Freer> _dictionary{Dictionary_Create()};
   MsgList* _messages = nullptr;
   std::string _folder;
};

}  // namespace

// An unquoted value ends at a blank, so the rest of "a b" is an error, while a second equals sign
// is part of the value. The escape |22 turns into a quotation mark only after the line is split,
// so it does not end the quoted value; |2 lacks a digit and stays as it is.
TEST_F(DictionaryTest, ReadsLines) {
   const struct {
      const char* _line;
      const char* _value;  // null for a syntax error
   } cases[] = {
         {"  name = \"a b\"  # comment", "a b"},
         {"name=a=b", "a=b"},
         {"name =", ""},
         {"name=\"\"#", ""},
         {"NAME=\"x|22y\"", "x\"y"},
         {"name=\"x|2\"", "x|2"},
         {"name=\"a # b\"", "a # b"},
         {"name = a b", nullptr},
         {"name = \"a", nullptr},
         {"name = \"a\"b", nullptr},
         {"name", nullptr},
         {"= a", nullptr},
   };
   for (const auto& c : cases) {
      EXPECT_EQ(Load(c._line), c._value != nullptr) << c._line;
      EXPECT_EQ(Text("name"), c._value != nullptr ? c._value : "<none>") << c._line;
      EXPECT_EQ(Ids(), c._value != nullptr ? "" : "read.syntaxError") << c._line;
   }
}

TEST_F(DictionaryTest, LogsNoValueOfAFaultyLine) {
   // Static because a lambda that becomes a plain function pointer can capture nothing.
   static std::string log;
   Log_RegisterCustomOutput(
         0, [](int32_t, char* line) { log += line; }, kLogInfo);
   EXPECT_FALSE(Load("password = open sesame\n"));
   EXPECT_NE(log.find("syntax error with line, \"password =\"."), log.npos) << log;
   EXPECT_EQ(log.find("sesame"), log.npos) << log;
}

TEST_F(DictionaryTest, TakesAnyLineEnd) {
   for (const char* text : {"# first\na = 1\n\nb = 2", "# first\r\na = 1\r\n\r\nb = 2\r\n",
                            "# first\ra = 1\r\rb = 2\r", "\xEF\xBB\xBF# first\na=1\nb=2\n"}) {
      EXPECT_TRUE(Load(text)) << text;
      EXPECT_EQ(Text("a") + Text("b"), "12") << text;
   }
   EXPECT_FALSE(Load("# first\r\n\r\nbad line\r\n"));
   EXPECT_EQ(_messages->arguments[1].integer, 3);
}

TEST_F(DictionaryTest, KeepsTheFirstOfTwoValues) {
   // Names are compared without regard to case, so A repeats a. Reading goes on past it to b, but
   // the load still fails.
   EXPECT_FALSE(Load("a = 1\nA = 2\nb = 3\n"));
   EXPECT_EQ(Text("a") + Text("b"), "13");
   EXPECT_EQ(Ids(), "alreadyDefined");

   std::string many = "a = 1\n";
   // The first line defines a, and the 101 repeats go one past the 100 tolerated, so loading stops
   // before b.
   for (int i = 0; i < 101; i++) {
      many += "a = 2\n";
   }
   EXPECT_FALSE(Load(many + "b = 3\n"));
   EXPECT_EQ(Text("b"), "<none>");
}

TEST_F(DictionaryTest, DecodesValues) {
   // The first value stands before the declaration and is decoded all the same. The second
   // declaration names the same encoding in another way and is accepted.
   EXPECT_TRUE(Load("a = \xE9\nconfig.encoding = \"windows-1252\"\n.encoding=cp1252\nb = \xE9\n"));
   EXPECT_EQ(Text("a") + Text("b"), "\xC3\xA9\xC3\xA9");
   EXPECT_TRUE(Load("a = \xE9\n", kEncodingLatin1));
   EXPECT_EQ(Text("a"), "\xC3\xA9");
   // The mark outweighs the default here: as Latin-1 the two bytes C3 A9 would come out as two
   // characters.
   EXPECT_TRUE(
         Load("\xEF\xBB\xBF"
              "a = \xC3\xA9\n",
              kEncodingLatin1));
   EXPECT_EQ(Text("a"), "\xC3\xA9");

   // A lone E9 is not valid UTF-8. The value survives in escaped form, and the general message,
   // added last, comes first in the list.
   EXPECT_FALSE(Load("a = \xE9\n"));
   EXPECT_EQ(Ids(), "badDefaultEncoding badEncodedInputNoLine");
   EXPECT_EQ(Text("a"), "\\xE9");
   // The repeated name fails the load before the default encoding is applied, yet the kept value
   // must still come out decoded.
   EXPECT_FALSE(Load("a = \xE9\na = 2\n", kEncodingLatin1));
   EXPECT_EQ(Text("a"), "\xC3\xA9");
   // With the encoding declared first, the value is decoded on its own line, so the message is the
   // one with a line number.
   EXPECT_FALSE(Load(".encoding = UTF-8\na = \xE9\nb = 1\n"));
   EXPECT_EQ(Ids(), "badEncodedInput");
   EXPECT_FALSE(Load(".encoding = UTF-8\n.encoding = cp1252\n"));
   EXPECT_EQ(Ids(), "hasEncoding");
   EXPECT_FALSE(Load(".encoding = klingon\n"));
   EXPECT_EQ(Ids(), "unknownEncoding");
   EXPECT_FALSE(Load("\xC3\xA9 = 1\n"));
   EXPECT_EQ(Ids(), "nameNotASCII");
}

TEST_F(DictionaryTest, AnswersInEveryTypeWhateverWasAskedBefore) {
   ASSERT_TRUE(Load("n = 0x10\nb = 1\nt = Auto\nbig = 4294967295\nwide = 99999999999\nd = 1.5\n"));
   EXPECT_TRUE(Get("b", kDictionaryBool, false));
   EXPECT_EQ(Text("b"), "1");
   EXPECT_EQ(Get<int32_t>("b", kDictionaryInt, 7), 1);
   EXPECT_EQ(Get<int64_t>("b", kDictionaryInt64, 7), 1);
   EXPECT_EQ(Get<int32_t>("n", kDictionaryInt, 7), 16);
   EXPECT_EQ(Get<int32_t>("t", kDictionaryTristate, 0), -1);
   // 4294967295 is the largest 32-bit unsigned number, and its bits read as int32_t are -1. The
   // value of wide exceeds 32 bits and is refused further down.
   EXPECT_EQ(Get<int32_t>("big", kDictionaryInt, 7), -1);
   EXPECT_EQ(Get<int64_t>("wide", kDictionaryInt64, 7), 99999999999);
   EXPECT_EQ(Get("d", kDictionaryDouble, 0.0), 1.5);
   EXPECT_EQ(Ids(), "");

   EXPECT_EQ(Get<int32_t>("wide", kDictionaryInt, 7), 7);
   EXPECT_EQ(Get<int32_t>("d", kDictionaryInt, 8), 8);
   EXPECT_EQ(Get<int32_t>("d", kDictionaryInt, 9), 8);  // the first answer stays
   EXPECT_TRUE(Get("t", kDictionaryBool, true));
   EXPECT_EQ(Get("t", kDictionaryDouble, 2.5), 2.5);
   // Newest first, so the questions run from right to left. The second question for d as an
   // integer adds no message, because the first one settled the answer.
   EXPECT_EQ(Ids(), "notFloat notBoolean notInteger integerTooBig");
}

TEST_F(DictionaryTest, KeepsDefaultsThatAreNotEmpty) {
   Dictionary* const dictionary = _dictionary.get();
   // For these types true, -1 and null count as empty: they are returned but not remembered, as
   // the checks below show. The 5 given later for i is kept, and even the default 6 then yields 5.
   EXPECT_TRUE(Get("b", kDictionaryBool, true));
   EXPECT_EQ(Get<int32_t>("i", kDictionaryInt, -1), -1);
   EXPECT_EQ(Get<const char*>("s", kDictionaryString, nullptr), nullptr);
   EXPECT_FALSE(Dictionary_IsDefined(dictionary, "b") || Dictionary_IsDefined(dictionary, "i") ||
                Dictionary_IsDefined(dictionary, "s"));
   EXPECT_EQ(Get<int32_t>("i", kDictionaryInt, 5), 5);
   EXPECT_EQ(Get<int32_t>("I", kDictionaryInt, 6), 5);
   EXPECT_EQ(Text("i"), "5");
   EXPECT_STREQ(Get("s", kDictionaryString, "text"), "text");
   EXPECT_STREQ(Get("s", kDictionaryAny, "other"), "text");
}

TEST_F(DictionaryTest, SaysWhyAFileCannotBeRead) {
   ASSERT_TRUE(Load("a = 1\n"));
   EXPECT_FALSE(Dictionary_Load(_dictionary.get(), (_folder + "/none").c_str(), &_messages));
   EXPECT_FALSE(Dictionary_Load(_dictionary.get(), _folder.c_str(), &_messages));
   EXPECT_EQ(Ids(), "load.isDirectory load.openFailed");
   // Both failures come before the dictionary would be cleared, so the value loaded first is still
   // there.
   EXPECT_EQ(Text("a"), "1");
}
