/*
 * Exercises configuration views through their public interface: typed reads and writes, forms of
 * keys, defaults, removal, copying, importing, index generation and reads during writes. The
 * fixture is built anew for each test, with one configuration and a view of its root, so tests
 * share no settings; a test that needs a second configuration makes it with the same helper. Whole
 * trees are compared as one flat string of key=value pairs, so a stray, missing or misplaced
 * setting fails the comparison.
 */
#include "tarvex/config/config_view.h"

#include <gtest/gtest.h>

#include <atomic>
#include <limits>
#include <thread>

#include "tarvex/config/config_factory.h"
#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::Service;

namespace {

class ConfigView : public testing::Test {
protected:
   ConfigView() { Make(_config, _root); }

   static void Make(Ref<Config>& config, Ref<Config::View>& root) {
      CreateScratchConfig(config);
      config->GetRootView(root);
   }

   // Relies on a read of a missing key leaving its output alone: the preset "(none)" then comes
   // through as the result.
   static std::string Text(const Ref<Config::View>& view, const std::string& key) {
      std::string text = "(none)";
      view->Get(key, text);
      return text;
   }

   // The values below a key, in the tree's order.
   static std::string Tree(const Ref<Config::View>& view, const std::string& key = "/") {
      std::vector<std::string> children;
      // A key without children is printed as a leaf, so an empty tree gives "/=(none) " and not an
      // empty string.
      if (!view->GetChildren(key, children)) {
         return key + "=" + Text(view, key) + " ";
      }
      std::string text;
      for (const std::string& child : children) {
         // Children of the root get no prefix; otherwise their keys would be printed as //a
         // instead of a.
         text += Tree(view, key == "/" ? child : key + "/" + child);
      }
      return text;
   }

   // Compares the whole message, not just the type. An exception that is not a Kind passes through
   // and fails the test in GoogleTest itself.
   template <typename Kind, typename Function>
   static void ExpectThrow(const std::string& message, Function function) {
      try {
         function();
         FAIL() << "nothing thrown instead of: " << message;
      } catch (const Kind& exception) {
         EXPECT_EQ(exception.what(), message);
      }
   }

   Ref<Config> _config;
   Ref<Config::View> _root;
};

template <typename T>
struct Reading {
   const char* text;
   std::optional<T> value;  // none when the text has the wrong form
};

TEST_F(ConfigView, ReadsEachTypeAsItsTextSays) {
   const auto check = [&](auto cases, const char* message) {
      for (const auto& [text, expected] : cases) {
         _root->Set("key", text);
         auto value = expected.value_or(77);
         if (expected) {
            EXPECT_TRUE(_root->Get("key", value)) << text;
            EXPECT_EQ(value, *expected) << text;
         } else {
            // A refused text must throw and also leave the output at its earlier 77, which for
            // bool converts to true on both sides of the comparison.
            ExpectThrow<NumberFormatException>(message, [&] { _root->Get("key", value); });
            EXPECT_EQ(value, decltype(value)(77)) << text;
         }
      }
   };
   // Blanks are accepted before a number but not after it, and an empty text reads as 0. A number
   // out of range is clamped: 3000000000 gives 2147483647.
   check(std::vector<Reading<int32_t>>{{" 12", 12},
                                       {"-7", -7},
                                       {"", 0},
                                       {"3000000000", 2147483647},
                                       {"12 ", {}},
                                       {"12abc", {}},
                                       {" ", {}},
                                       {"1.5", {}}},
         "Config Value not an integer");
   // One above the maximum is clamped to 4294967295, and -1 is not refused but gives the same
   // number.
   check(std::vector<Reading<uint32_t>>{{"3000000000", 3000000000},
                                        {"4294967295", 4294967295},
                                        {"4294967296", 4294967295},
                                        {"-1", 4294967295},
                                        {"x", {}}},
         "Config Value not an integer");
   check(
         std::vector<Reading<int64_t>>{
               {"-9223372036854775808", std::numeric_limits<int64_t>::min()},
               {"99999999999999999999", std::numeric_limits<int64_t>::max()},
               {"0x10", {}}},
         "Config Value not an integer");
   check(std::vector<Reading<double>>{{" 1.5e3", 1500}, {"", 0}, {"1.5 ", {}}, {"1,5", {}}},
         "Config value not a double");
   // Letter case does not matter, but 1 is no boolean, and an empty text is refused here although
   // it reads as 0 for numbers.
   check(std::vector<Reading<bool>>{{"TRUE", true}, {"false", false}, {"1", {}}, {"", {}}},
         "Config Value not a boolean");

   // A missing key is no error: the result is false and the output keeps what the caller put
   // there.
   int32_t untouched = 5;
   EXPECT_FALSE(_root->Get("missing", untouched));
   EXPECT_EQ(untouched, 5);
}

TEST_F(ConfigView, WritesEachTypeAsText) {
   _root->Set("t/bool", true);
   _root->Set("t/int", -3);
   // 2 to the power of 40 does not fit in 32 bits, so a cut to int32_t would show.
   _root->Set("t/long", int64_t{1} << 40);
   _root->Set("t/pi", 3.141592653589793);
   _root->Set("t/tenth", 0.1);
   _root->Set("t/million", 1e6);
   // A literal needs the const char* overload: without it the pointer would convert to bool rather
   // than to std::string, and "true" would be stored.
   _root->Set("t/text", "a text");
   EXPECT_EQ(Tree(_root),
             "t/bool=true t/int=-3 t/long=1099511627776 t/million=1e+06 t/pi=3.141592653589793 "
             "t/tenth=0.1 t/text=a text ");
}

TEST_F(ConfigView, AddressesNodesByTheirKeys) {
   // Empty names between and after slashes are dropped, so this is a/b.
   _root->Set("a//b/", "1");
   _root->Set("a/c", "2");
   // An empty index is still an index: c and c[] are two nodes.
   _root->Set("a/c[]", "3");
   _root->Set("a/c[10]", "4");
   _root->Set("a/c[9]", "5");
   _root->Set("a/c-d", "6");
   _root->Set("a/c[x[y]", "7");
   // Names are compared first and then indexes, both as text. So c[10] comes before c[9], and c-d
   // comes after every c[...], although "-" sorts before "[" in a plain comparison of whole keys.
   EXPECT_EQ(Tree(_root), "a/b=1 a/c=2 a/c[]=3 a/c[10]=4 a/c[9]=5 a/c[x[y]=7 a/c-d=6 ");
   EXPECT_EQ(Text(_root, "/a/b"), "1");
   std::vector<std::string> children;
   EXPECT_TRUE(_root->GetChildren("a", "c", children));
   EXPECT_EQ(children, (std::vector<std::string>{"c", "c[]", "c[10]", "c[9]", "c[x[y]"}));
   // The five names found above must be cleared even though nothing matches.
   EXPECT_FALSE(_root->GetChildren("a", "d", children));
   EXPECT_TRUE(children.empty());

   Ref<Config::View> view;
   EXPECT_TRUE(_root->GetView("a/b", view));
   // A key without a name in it means the view's own node.
   for (const char* own : {"", "/", "//"}) {
      EXPECT_EQ(Text(view, own), "1") << own;
   }
   // An index must be closed and must end its name. In the last key the fault comes after a good
   // first name.
   for (const char* bad : {"a[x", "a[1]b", "new/a["}) {
      EXPECT_THROW(_root->Set(bad, "1"), InvalidArgumentException) << bad;
   }
   EXPECT_FALSE(_root->IsSet("new"));
}

TEST_F(ConfigView, RefusesToMixValuesAndChildren) {
   _root->Set("a", "v");
   // A node has either a value or children. The message names the element in the way, a, and not
   // the full path that was asked for.
   ExpectThrow<InvalidArgumentException>("Cannot create path a/b/c. Element a already has value v",
                                         [&] { _root->Set("a/b/c", "1"); });
   _root->Set("n[1]/x", "1");
   ExpectThrow<InvalidArgumentException>("Config::View::Set failed. Node n[1] already has a child.",
                                         [&] { _root->Set("n[1]", "1"); });
   EXPECT_EQ(Tree(_root), "a=v n[1]/x=1 ");
}

TEST_F(ConfigView, FallsBackToTheDefaults) {
   Ref<Config> defaults;
   Ref<Config::View> view;
   Make(defaults, view);
   view->Set("tarvex/http/k", "old");
   SetConfigDefaults(_config.Get(), view.Get());
   // Changes the source between the two calls, so that k could only come from the first set of
   // defaults if the second were merged into it.
   view->Unset("tarvex/http/k");
   view->Set("tarvex/http/port", 80);
   view->Set("tarvex/http/pool", 10);
   SetConfigDefaults(_config.Get(), view.Get());

   Ref<Config::View> http;
   // False because the path is only in the defaults, yet the view is filled in and can be used;
   // the Set below creates the path.
   EXPECT_FALSE(_config->GetView("tarvex/http", http));
   http->Set("port", 8080);
   EXPECT_EQ(Text(http, "port"), "8080");
   EXPECT_EQ(Text(http, "pool"), "10");
   EXPECT_EQ(Text(http, "k"), "(none)") << "the second defaults replace the first";
   EXPECT_TRUE(http->IsSet("pool"));
   EXPECT_FALSE(http->Unset("pool")) << "defaults are not the view's to remove";

   Ref<Config::View> direct;
   // Shows the defaults alone: port is 80 here, while the view above reads its own 8080.
   EXPECT_TRUE(_config->GetDefaults("tarvex", direct));
   EXPECT_EQ(Tree(direct), "http/pool=10 http/port=80 ");
}

TEST_F(ConfigView, UnsetTakesTheParentsThatItWouldLeaveEmpty) {
   // Removing a/b/c takes a and a/b with it when they hold nothing else, but a stays while it has
   // a/d. Removing a/b takes its whole subtree. Elements with different indexes are separate
   // parents.
   const struct {
      std::vector<const char*> keys;
      const char* unset;
      const char* left;
   } cases[] = {
         {{"a/b/c"}, "a/b/c", "/=(none) "},
         {{"a/b/c", "a/d"}, "a/b/c", "a/d=1 "},
         {{"a/b/c", "a/b/d", "e"}, "a/b", "e=1 "},
         {{"a[1]/b", "a[2]/b"}, "a[1]/b", "a[2]/b=1 "},
   };
   for (const auto& [keys, unset, left] : cases) {
      // Empties the tree for the next case. The result is not checked, as the first case starts
      // with nothing to remove.
      _root->Unset("/");
      for (const char* key : keys) {
         _root->Set(key, "1");
      }
      EXPECT_TRUE(_root->Unset(unset));
      EXPECT_FALSE(_root->Unset(unset));
      EXPECT_EQ(Tree(_root), left);
   }
}

TEST_F(ConfigView, StaysGoodWhateverHappensToItsPath) {
   Ref<Config::View> view;
   EXPECT_FALSE(_config->GetView("x/y", view));
   EXPECT_FALSE(view->IsSet("z"));
   _root->Set("x/y/z", "1");
   EXPECT_EQ(Text(view, "z"), "1");
   _root->Unset("x");
   EXPECT_EQ(Text(view, "z"), "(none)");
   // The path went away with x, so this write has to create x/y again.
   view->Set("z", "2");
   EXPECT_EQ(Text(_root, "x/y/z"), "2");
   // The view holds its own reference to the trees and can still be asked after the configuration
   // is released, but z, just set to 2, is no longer found.
   _root.Reset();
   _config.Reset();
   EXPECT_FALSE(view->IsSet("z"));
}

TEST_F(ConfigView, CopiesAndMergesSubtrees) {
   Ref<Config> other;
   Ref<Config::View> source, target;
   Make(other, source);
   source->Set("a", "2");
   source->Set("b/c[1]", "3");
   source->Set("b/d", "4");
   _root->Set("t/a", "1");
   _root->Set("t/b/d", "5");
   _root->Set("t/z", "6");
   _config->GetView("t", target);

   // With true, a=1 and b/d=5 win over the source and only b/c[1] is added. With false the source
   // wins, but z stays, since a merge removes nothing.
   target->Merge(source.Get(), true);
   EXPECT_EQ(Tree(target), "a=1 b/c[1]=3 b/d=5 z=6 ");
   target->Merge(source.Get(), false);
   EXPECT_EQ(Tree(target), "a=2 b/c[1]=3 b/d=4 z=6 ");

   // A conflict anywhere leaves the whole target as it was.
   source->Set("a", "7");
   // The conflict at z comes after a in the order of the tree, so a=2 further down shows that the
   // new a=7 was not written before the refusal.
   source->Set("z/x", "8");
   ExpectThrow<InvalidArgumentException>("merge target expected a value at z",
                                         [&] { target->Merge(source.Get(), false); });
   ExpectThrow<InvalidArgumentException>("merge target did not expect a value at z",
                                         [&] { source->Merge(target.Get(), false); });
   EXPECT_EQ(Tree(target), "a=2 b/c[1]=3 b/d=4 z=6 ");

   // Copy clears the view's own node and not only the key it writes to: t/a, t/b and t/z are gone
   // afterwards.
   target->Copy("in", source.Get());
   EXPECT_EQ(Tree(_root), "t/in/a=7 t/in/b/c[1]=3 t/in/b/d=4 t/in/z/x=8 ");
   // Source and target are the same node, so its content must be taken before the target is
   // cleared.
   target->Copy("again", target.Get());
   EXPECT_EQ(Text(_root, "t/again/in/z/x"), "8");
   Ref<Config::View> missing;
   _config->GetView("missing", missing);
   // A missing source and a bad key must both be refused before anything is cleared, as the value
   // read below proves.
   EXPECT_THROW(target->Copy("/", missing.Get()), InvalidArgumentException);
   EXPECT_THROW(target->Copy("a[", source.Get()), InvalidArgumentException);
   EXPECT_EQ(Text(_root, "t/again/in/z/x"), "8");
}

TEST_F(ConfigView, ImportMovesAnotherConfiguration) {
   Ref<Config> other;
   Ref<Config::View> source;
   Make(other, source);
   source->Set("a/b", "1");
   _root->Import("plugins/x", other.Get());
   EXPECT_EQ(Tree(_root), "plugins/x/a/b=1 ");
   // Import moves the settings, so the source is left empty.
   EXPECT_EQ(Tree(source), "/=(none) ");
   // Gives the source something to lose: the refused imports must leave it in place.
   source->Set("a", "2");
   EXPECT_THROW(_root->Import("plugins/x", other.Get()), AlreadyExistsException);
   EXPECT_THROW(_root->Import("//", other.Get()), InvalidArgumentException);
   EXPECT_THROW(_root->Import("self", _config.Get()), InvalidArgumentException);
   EXPECT_EQ(Tree(source), "a=2 ");
}

TEST_F(ConfigView, GeneratesTheNextIndex) {
   // The last four characters count up when they are digits, so x0042 gives x0043. With fewer
   // digits at the end, or with 9999, 0000 is appended; the longer text still sorts after the old
   // one.
   const struct {
      const char* last;
      const char* next;
   } cases[] = {{"0001", "0002"},         {"0009", "0010"},      {"9999", "99990000"},
                {"99990000", "99990001"}, {"abc", "abc0000"},    {"x0042", "x0043"},
                {"12a4", "12a40000"},     {"x-123", "x-1230000"}};
   std::string index;
   _root->GenerateIndex("plugins/plugin", index);
   EXPECT_EQ(index, "0000");
   for (const auto& [last, next] : cases) {
      _root->Unset("/");
      // A lower index beside the tested one: the result must follow the greatest, not the first.
      _root->Set("plugins/plugin[0000]/path", "p");
      _root->Set(std::string("plugins/plugin[") + last + "]/path", "p");
      // Has a longer name, so its high index must not count for plugin.
      _root->Set("plugins/pluginx[zzz]", "p");
      _root->GenerateIndex("/plugins/plugin/", index);
      EXPECT_EQ(index, next);
   }
   _root->Unset("/");
   _root->Set("plugin", "p");
   EXPECT_THROW(_root->GenerateIndex("plugin", index), InvalidArgumentException);
   EXPECT_THROW(_root->GenerateIndex("/", index), InvalidArgumentException);
}

TEST_F(ConfigView, ReadersSeeWholeSettingsWhileOneWrites) {
   Ref<Config> both[2];
   for (int i = 0; i < 2; ++i) {
      Ref<Config::View> view;
      Make(both[i], view);
      // One letter repeated a hundred times makes a mix of two writes visible.
      view->Set("x", std::string(100, 'a' + i));
      view->Set("y", i);
   }
   Ref<Config::View> shared;
   _config->GetView("s", shared);
   std::atomic<bool> stop{false};
   std::vector<std::thread> readers;
   for (int i = 0; i < 4; ++i) {
      readers.emplace_back([&] {
         while (!stop) {
            // The preset keeps the check below valid when x is missing and the read changes
            // nothing.
            std::string text(100, 'a');
            int32_t number = 0;
            std::vector<std::string> children;
            shared->Get("x", text);
            shared->Get("y", number);
            shared->GetChildren("/", children);
            EXPECT_EQ(text, std::string(100, text[0]));
            // Copy swaps both settings at once, so a single child would be a half-done write. Text
            // and number are not compared with each other, as a write may fall between the two
            // reads.
            EXPECT_TRUE(children.empty() || children.size() == 2);
         }
      });
   }
   for (int i = 0; i < 2000; ++i) {
      Ref<Config::View> source;
      both[i % 2]->GetRootView(source);
      shared->Copy("/", source.Get());
      // Removes the path every fifth round, so that readers also meet a missing node and Copy must
      // create it again.
      if (i % 5 == 0) {
         _root->Unset("s");
      }
   }
   stop = true;
   // Each thread must be joined before the vector is destroyed, or the program is terminated.
   for (std::thread& reader : readers) {
      reader.join();
   }
}

}  // namespace
