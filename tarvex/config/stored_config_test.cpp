/*
 * Checks stored configurations from outside, through the factory functions: what is written is
 * read back, what can't be read back is refused, and a failed load costs neither the settings nor
 * the text. The XML and flat configurations work on a string of the test, which Load reads and
 * Flush replaces, so a test can change the text between two calls and compare it afterwards. List
 * flattens a configuration into pairs of key and value for the comparisons.
 */
#include "tarvex/config/stored_config.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "tarvex/config/config_factory.h"
#include "tarvex/core/exception.h"
#include "tarvex/xml/parser.h"

using namespace Tarvex;
using namespace Tarvex::Service;

namespace {

using Settings = std::vector<std::pair<std::string, std::string>>;

// A file that no other run of these tests uses.
std::string OwnPath(const std::string& name) {
   return testing::TempDir() + "stored_config_test." + std::to_string(getpid()) + '.' + name;
}

// Adds a node's own value first, then its children's, so a node without a value shows only through
// those below it. The root's key is empty and gets no slash: "a", then "a/b". It recurses once per
// level, so it doesn't suit the deep tree further down.
void List(Config::View* view, const std::string& key, Settings& out) {
   std::vector<std::string> children;
   std::string value;
   if (view->Get(key, value)) {
      out.emplace_back(key, value);
   }
   view->GetChildren(key, children);
   for (const std::string& child : children) {
      List(view, key.empty() ? child : key + "/" + child, out);
   }
}

Settings List(const Ref<Config>& config) {
   Ref<Config::View> root;
   config->GetRootView(root);
   Settings settings;
   List(root.Get(), "", settings);
   return settings;
}

void Set(const Ref<Config>& config, const std::string& key, const std::string& value) {
   Ref<Config::View> root;
   config->GetRootView(root);
   root->Set(key, value);
}

// The configuration keeps using the caller's string, which must outlive it.
Ref<Config> FromXml(std::string& text) {
   Ref<Config> config;
   CreateXmlStringConfig(text, config, true);
   return config;
}

Ref<Config> FromFlat(std::string& text) {
   Ref<Config> config;
   CreateFlatStringConfig(text, config);
   return config;
}

constexpr Ref<Config> (*kForms[])(std::string&) = {FromXml, FromFlat};

// Gives an empty text if nothing was thrown, so a comparison with an expected message fails then,
// too.
std::string Message(const std::function<void()>& function) {
   try {
      function();
   } catch (const Exception& exception) {
      return exception.what();
   }
   return "";
}

TEST(StoredConfig, ReadsBackWhatItHasWritten) {
   // Most of these are at risk from trimming, quoting or escaping. A value of one quote is the
   // narrowest case in XML: it is written as three quotes, and reading takes one off each end. The
   // value of two quotes becomes four and then two again.
   const Settings settings = {
         {"a", ""},
         {"blank", " x\t"},
         {"blanks", "  "},
         {"b[0001]/path", "/a b/c"},
         {"b[0002]/path", "\"quoted\""},
         {"b[0002]/q", "\""},
         {"b[]", "\"\""},
         {"b-x", "1 \"2"},
         {"marks", "<a b='c'>&amp;]]>"},
         {"name.with-marks_1", "\xc3\xa9"},
   };
   for (const auto form : kForms) {
      std::string text;
      const Ref<Config> written = form(text);
      for (const auto& [key, value] : settings) {
         Set(written, key, value);
      }
      const Settings before = List(written);
      // Shows that no key has replaced another and that the empty value counts as a setting.
      EXPECT_EQ(before.size(), settings.size());
      EXPECT_TRUE(written->Flush());
      const Ref<Config> read = form(text);
      read->Load();
      EXPECT_EQ(List(read), before) << text;
   }
}

// Blanks around a text go first and one pair of quotes next, so the second case keeps the blank
// after x. CDATA and comments add no text, which leaves those elements with an empty value. The
// last case expects the children by index, not in the order of the text.
TEST(StoredConfig, ReadsXml) {
   const struct {
      const char* text;
      Settings settings;
   } good[] = {
         {"<c/>", {}},
         {"<c>v</c>", {{"", "v"}}},
         {"<c><a>  \"x \" </a></c>", {{"a", "x "}}},
         {"<c><a/><b><![CDATA[x]]></b><c> <!-- - --> </c></c>", {{"a", ""}, {"b", ""}, {"c", ""}}},
         {"<c>\n <p id='0002' x='y'>2</p>\n <p id='0001'>1</p>\n <p>0</p>\n</c>",
          {{"p", "0"}, {"p[0001]", "1"}, {"p[0002]", "2"}}},
   };
   for (const auto& [text, settings] : good) {
      std::string source = text;
      const Ref<Config> config = FromXml(source);
      config->Load();
      EXPECT_EQ(List(config), settings) << text;
   }
   // The first two differ in which part comes first, as text after a child and a child after text
   // are caught in different places. The message for a duplicate leaves out the index.
   const struct {
      const char* text;
      const char* message;
   } bad[] = {
         {"<c><a>x<b/></a></c>", "Node has both value and children"},
         {"<c><a><b/>x</a></c>", "Node has both value and children"},
         {"<c><p/><p/></c>", "Duplicate child: p"},
         {"<c><p id='1'/><p id='1'/></c>", "Duplicate child: p"},
   };
   for (const auto& [text, message] : bad) {
      std::string source = text;
      EXPECT_EQ(Message([&] { FromXml(source)->Load(); }), message) << text;
   }
}

// The root keeps the name that was loaded, and the children come out sorted, with "log" before the
// older "old". The path ends with a blank and is therefore quoted, and its quotes are escaped.
TEST(StoredConfig, WritesXmlForPeopleToRead) {
   std::string text = "<Settings><old/></Settings>";
   const Ref<Config> config = FromXml(text);
   config->Load();
   Set(config, "log/level", "info");
   Set(config, "plugins/plugin[0001]/path", "a b ");
   config->Flush();
   EXPECT_EQ(text,
             "<Settings>\n"
             "  <log>\n"
             "    <level>info</level>\n"
             "  </log>\n"
             "  <old/>\n"
             "  <plugins>\n"
             "    <plugin id=\"0001\">\n"
             "      <path>&quot;a b &quot;</path>\n"
             "    </plugin>\n"
             "  </plugins>\n"
             "</Settings>");
}

// The value lies between the first and the last quote of a line, so x"1"2"y gives 1"2. Lines
// without an equals sign, a key or a second quote are skipped without an error, and Flush drops
// them from the text.
TEST(StoredConfig, ReadsAndWritesFlatLines) {
   std::string text =
         "\xEF\xBB\xBF  a/b  = x\"1\"2\"y\n"
         "no setting\n"
         "=\"1\"\n"
         "c = \"\r\n"
         "d=\"\"\r\n";
   const Ref<Config> config = FromFlat(text);
   config->Load();
   EXPECT_EQ(List(config), (Settings{{"a/b", "1\"2"}, {"d", ""}}));
   config->Flush();
   EXPECT_EQ(text, "/a/b = \"1\"2\"\n/d = \"\"\n");
}

TEST(StoredConfig, ReadsProperties) {
   const std::string path = OwnPath("properties");
   // The stream is a temporary, so the file is complete and closed at the end of this statement,
   // before Load.
   std::ofstream(path) << "# comment = 1\n"
                          " # key = 1\n"
                          "a.b/c=\\u00e9\\tx\n"
                          "trimmed = \\ a\\ \n"
                          "plain = a\"b \n"
                          "face=\\ud83d\\ude00!\n"
                          "marks=\\:\\=\\#\\!\\\\n\n"
                          "bad1=x\\\n"
                          "bad2=\\q\n"
                          "bad3=\\u12g4\n"
                          "bad4=\\u12\n"
                          "ba\\d5=1\n"
                          "nothing\n";
   Ref<Config> config;
   CreatePropertiesFileConfig(path, config);
   config->Load();
   // Only a # in the first column begins a comment. Escaped blanks are trimmed like others, and
   // the two halves of a surrogate pair become one character of four bytes. A line with a broken
   // escape, in its name or its value, is left out and doesn't fail the load.
   EXPECT_EQ(List(config), (Settings{{"# key", "1"},
                                     {"a.b/c", "\xc3\xa9\tx"},
                                     {"face", "\xf0\x9f\x98\x80!"},
                                     {"marks", ":=#!\\n"},
                                     {"plain", "a\"b"},
                                     {"trimmed", "a"}}));
   EXPECT_THROW(config->Flush(), NotSupportedException);
   std::filesystem::remove(path);
}

// Each key or value would be rejected by the form or come back changed. The first flat one would
// be written as two lines, a with the value 1 and b with the value 2, so a would differ from what
// was set. The string with a zero byte needs its length, or it would end at x.
TEST(StoredConfig, RefusesToWriteWhatItCouldNotReadBack) {
   const struct {
      Ref<Config> (*form)(std::string&);
      std::string key;
      std::string value;
   } cases[] = {
         {FromXml, "hosts/10.0.0.1", "x"},
         {FromXml, "a", std::string("x\0y", 3)},
         {FromXml, "a", "\xff"},
         {FromXml, "a", "\x01"},
         {FromXml, "a b", "x"},
         {FromXml, "x:y", "x"},
         {FromFlat, "a", "1\"\n/b = \"2"},
         {FromFlat, "a=b", "x"},
         {FromFlat, "a ", "x"},
   };
   for (const auto& [form, key, value] : cases) {
      std::string text;
      const Ref<Config> config = form(text);
      Set(config, "good", "1");
      config->Flush();
      // Taken after a flush that worked, so the refused one has a text that it could have damaged.
      const std::string before = text;
      Set(config, key, value);
      EXPECT_EQ(Message([&] { config->Flush(); }),
                "The form of this configuration cannot hold " + key);
      EXPECT_EQ(text, before);
   }
}

// The bad texts begin with a new value for a, so a load that changed the settings as it went would
// show 2. A later load that succeeds lets Flush work again.
TEST(StoredConfig, AFailedLoadLosesNothing) {
   const struct {
      Ref<Config> (*form)(std::string&);
      const char* good;
      const char* bad;
   } cases[] = {
         {FromXml, "<c><a>1</a></c>", "<c><a>2</a><b></c>"},
         {FromFlat, "a = \"1\"", "a = \"2\"\na/b = \"3\""},
   };
   for (const auto& [form, good, bad] : cases) {
      std::string text = good;
      const Ref<Config> config = form(text);
      config->Load();
      text = bad;
      EXPECT_THROW(config->Load(), Exception);
      EXPECT_EQ(List(config), (Settings{{"a", "1"}}));
      EXPECT_THROW(config->Flush(), InvalidStateException);
      EXPECT_EQ(text, bad) << "what the user wrote is still there to be mended";
      text = good;
      config->Load();
      EXPECT_TRUE(config->Flush());
   }
}

// A hundred thousand levels, on a thread with the least stack that the library gives its threads.
TEST(StoredConfig, DepthCostsNoStack) {
   const auto work = [](void*) -> void* {
      const std::string path = OwnPath("deep.xml");
      std::string key;
      for (int i = 0; i < 100'000; ++i) {
         key += "a/";
      }
      Ref<Config> config, read;
      CreateXmlFileConfig(path, -1, kXmlConfigCompact, config);
      Set(config, key, "deep");
      config->Flush();
      CreateXmlFileConfig(path, -1, kXmlConfigCompact, read);
      read->Load();
      Ref<Config::View> root, source;
      read->GetRootView(root);
      config->GetRootView(source);
      // Merging, setting defaults and unsetting each have to handle the full depth.
      root->Merge(source.Get(), false);
      SetConfigDefaults(config.Get(), root.Get());
      source->Unset("/");
      std::string value;
      // The configuration's own settings are gone by now, so the value can only come from the
      // defaults.
      source->Get(key, value);
      EXPECT_EQ(value, "deep");
      std::filesystem::remove(path);

      std::string flat;
      const Ref<Config> lines = FromFlat(flat);
      Set(lines, key, "deep");
      lines->Flush();
      // The written key has a slash in front instead of at the end, so its length stays 200,000,
      // and the rest of the line adds 10.
      EXPECT_EQ(flat.size(), key.size() + strlen(" = \"deep\"\n"));
      return nullptr;
   };
   pthread_attr_t attributes;
   pthread_attr_init(&attributes);
   // That is 524,288 bytes, about 5 for each level, so a single function that recursed by level
   // would overflow.
   pthread_attr_setstacksize(&attributes, 512 * 1024);
   pthread_t thread;
   ASSERT_EQ(pthread_create(&thread, &attributes, work, nullptr), 0);
   pthread_join(thread, nullptr);
   pthread_attr_destroy(&attributes);
}

}  // namespace
