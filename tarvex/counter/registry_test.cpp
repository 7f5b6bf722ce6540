/*
 * Tests the registry together with its queries, on a fresh RegistryImpl for each test. A test
 * registers named counters through the fixture and holds the returned handle, since dropping it
 * ends the registration. It then compares listings, or query results rendered as text such as
 * "/a=100 ". The later tests call the registry from within a publisher and from several threads at
 * a time.
 */
#include "tarvex/counter/registry.h"

#include <gtest/gtest.h>

#include <atomic>
#include <boost/regex.hpp>
#include <functional>
#include <thread>

#include "tarvex/core/exception.h"
#include "tarvex/counter/registry_impl.h"

using namespace Tarvex;
using namespace Tarvex::PerfCounter;

namespace {

using Names = std::vector<std::string>;

// Gives its counters the values 100, 101 ... by the ends of their names, and runs a function at
// each call.
class TestPublisher : public GroupPublisher, public ObjectImpl {
public:
   void CollectValues(const std::vector<Ref<Metadata>>& counters,
                      std::vector<Value>& values) override {
      ++_calls;
      if (_onCollect) {
         _onCollect();
      }
      for (const auto& counter : counters) {
         if (values.size() < _limit) {
            values.emplace_back(true, 100 + counter->_name.back() - 'a');
         }
      }
   }

   std::atomic<int> _calls{0};
   size_t _limit = 100;
   std::function<void()> _onCollect;
};

class CounterRegistry : public testing::Test {
protected:
   Ref<RegistryItem> Register(const Names& names, GroupPublisher* publisher) {
      std::vector<Ref<Metadata>> counters;
      for (const auto& name : names) {
         counters.push_back(MakeRef<Metadata>(name, kAccumulating));
      }
      Ref<RegistryItem> item;
      _registry->RegisterGroup(counters, publisher, item);
      return item;
   }
   Ref<RegistryItem> Register(const Names& names) {
      return Register(names, MakeRef<TestPublisher>().Get());
   }
   Ref<Query> NamesQuery(const Names& names) {
      Ref<Query> query;
      _registry->CreateNamesQuery(names, query);
      return query;
   }
   Ref<Query> RegexQuery(const std::string& pattern, bool caseSensitive = true) {
      Ref<Query> query;
      _registry->CreateRegexQuery(pattern, caseSensitive, query);
      return query;
   }
   static std::string Run(const Ref<Query>& query) {
      QueryResults results;
      query->Execute(results);
      std::string text;
      for (const auto& [name, result] : results) {
         text += name + "=" + result->_value.ToString() + " ";
      }
      return text;
   }
   Names List(const std::string& path) {
      Names names;
      _registry->ListCounters(path, names);
      return names;
   }

   Ref<Registry> _registry = MakeRef<RegistryImpl>();
};

TEST_F(CounterRegistry, RegistersAllCountersOfAGroupOrNone) {
   const auto held = Register({"/held"});
   for (const char* name : {"", "/", "a/b", "/a/", "/a//b"}) {
      try {
         // Each bad name comes after a good one, so the listing below also proves that "/new" was
         // not kept.
         Register({"/new", name});
         ADD_FAILURE() << name;
      } catch (const InvalidArgumentException& error) {
         EXPECT_STREQ(error.what(), name);
      }
   }
   EXPECT_THROW(Register({"/new", "/new"}), AlreadyExistsException);
   EXPECT_THROW(Register({"/new", "/held"}), AlreadyExistsException);
   EXPECT_EQ(List("/"), Names({"/held"}));

   // A name is free again after Unregister, or when the handle goes.
   held->Unregister();
   held->Unregister();
   // The returned handle is dropped at the end of the statement, which frees both names. A blank
   // within a name is accepted.
   Register({"/held", "/a b"});
   const auto again = Register({"/held"});
   EXPECT_EQ(List("/"), Names({"/held"}));
}

TEST_F(CounterRegistry, ListsCountersLikeFiles) {
   const auto first = Register({"/a/b/c", "/a/b/d", "/a/e", "/f"});
   // '!' sorts before '/' and '0' right after it, so these names enclose the folder "/a/b/" in the
   // tree. They show that the jump over a folder does not lose "/a/b0", and that "/a/b" can be a
   // counter and a folder at once.
   const auto second = Register({"/a/b", "/a/b!", "/a/b0", "/a/b/x/y"});
   const struct {
      const char* path;
      Names expected;
   } cases[] = {
         {"/", {"/a/", "/f"}},
         {"/a/", {"/a/b", "/a/b!", "/a/b/", "/a/b0", "/a/e"}},
         {"/a/b/", {"/a/b/c", "/a/b/d", "/a/b/x/"}},
         {"/f", {"/f"}},
         {"/a", {}},
         {"/f/", {}},
         {"", {}},
   };
   for (const auto& test : cases) {
      EXPECT_EQ(List(test.path), test.expected) << test.path;
   }
}

TEST_F(CounterRegistry, QueriesCollectFromEachPublisherOnce) {
   const auto one = MakeRef<TestPublisher>();
   const auto two = MakeRef<TestPublisher>();
   std::string order;
   one->_onCollect = [&] { order += "1"; };
   two->_onCollect = [&] { order += "2"; };
   const auto firstItem = Register({"/Pool/Busy/b", "/Pool/Idle/c"}, one.Get());
   auto secondItem = Register({"/Pool/Busy/a", "/Pool/Idle/d"}, two.Get());

   // Asks out of order, twice for one name, and for one that is not registered yet. Each name
   // found gives one result.
   const auto names = NamesQuery({"/Pool/Idle/d", "/Pool/Idle/c", "/Pool/Idle/c", "/later/e"});
   const auto busy = RegexQuery("busy", false);
   EXPECT_EQ(Run(names), "/Pool/Idle/c=102 /Pool/Idle/d=103 ");
   EXPECT_EQ(Run(busy), "/Pool/Busy/a=100 /Pool/Busy/b=101 ");
   // Both queries called publisher one and then two, once each, though the first name of the busy
   // query, "/Pool/Busy/a", belongs to two. The order is that of registration, not of names.
   EXPECT_EQ(order, "1212");
   EXPECT_EQ(Run(RegexQuery("busy")), "");
   EXPECT_EQ(Run(RegexQuery("^/Pool/I.*c$")), "/Pool/Idle/c=102 ");

   // Queries follow what is registered.
   const auto third = Register({"/later/e"});
   EXPECT_EQ(Run(names), "/Pool/Idle/c=102 /Pool/Idle/d=103 /later/e=104 ");
   secondItem.Reset();
   order.clear();
   EXPECT_EQ(Run(names), "/Pool/Idle/c=102 /later/e=104 ");
   EXPECT_EQ(order, "1");
   // Counters without a value have no result.
   one->_limit = 1;
   // The publisher now gives one value for its two counters. It goes to the first, so the first
   // '=' stands at 12, the length of "/Pool/Busy/b".
   EXPECT_EQ(Run(RegexQuery("Pool")).find('='), std::string("/Pool/Busy/b").size());

   QueryResults results;
   const auto old = MakeRef<QueryResult>(nullptr, Value(true, 1));
   results["/later/e"] = old;
   names->Execute(results);
   // The name is registered and selected, yet the entry that was already in the results stays.
   EXPECT_EQ(results["/later/e"], old);
}

TEST_F(CounterRegistry, QueryOptions) {
   const auto publisher = MakeRef<TestPublisher>();
   const auto item = Register({"/a"}, publisher.Get());
   const auto query = NamesQuery({"/a"});
   QueryResults results;
   query->Execute(results);
   EXPECT_EQ(results["/a"]->_metadata->_name, "/a");
   query->SetOption(Query::IncludeMetadata, false);
   query->SetOption(Query::FetchValues, false);
   EXPECT_FALSE(query->GetOption(Query::FetchValues));
   // Needed because Execute leaves an entry that is already there as it is.
   results.clear();
   query->Execute(results);
   EXPECT_FALSE(results["/a"]->_metadata);
   EXPECT_TRUE(results["/a"]->ToString().ends_with("] _metadata(), _value(NaN) }"));
   // The one call is from the first Execute: without FetchValues the publisher is not asked.
   EXPECT_EQ(publisher->_calls, 1);
   EXPECT_THROW(query->GetOption(2), InvalidArgumentException);
   EXPECT_THROW(query->SetOption(-1, true), InvalidArgumentException);
}

TEST_F(CounterRegistry, RefusesBadRegularExpressions) {
   EXPECT_THROW(RegexQuery("(a"), boost::regex_error);
   // The search gives up instead of trying for ages, and the registry can be used afterwards.
   const auto item = Register({"/" + std::string(60, 'a') + "!"});
   // The closing '!' rules out a match, and the nested repeats can split sixty letters in a huge
   // number of ways. The pattern is well formed, so the query can be made and the failure comes
   // with Execute.
   const auto slow = RegexQuery("^/(a+)+(a+)+(a+)+$");
   EXPECT_THROW(Run(slow), InvalidArgumentException);
   // Needs the write lock, so it would hang if the failed search had left the lock held.
   Register({"/b"});
}

TEST_F(CounterRegistry, ServesASingleCounter) {
   class Source : public CounterSource, public ObjectImpl {
      Value GetValue(Metadata* counter) override {
         return Value(true, static_cast<int64_t>(counter->_name.size()));
      }
   };
   Ref<RegistryItem> item;
   // Both temporary references end with this statement, so the registration has to keep the
   // objects. "/single" has seven characters, hence the 7 below.
   _registry->RegisterCounter(MakeRef<Metadata>("/single", kLevel).Get(), MakeRef<Source>().Get(),
                              item);
   EXPECT_EQ(Run(RegexQuery("")), "/single=7 ");
   EXPECT_EQ(GetCounterRegistry(), GetCounterRegistry());
}

TEST_F(CounterRegistry, DumpsItsTables) {
   const std::string empty = _registry->ToString();
   EXPECT_TRUE(empty.ends_with("] Publisher = { } CounterTree = { } Queries = { }")) << empty;
   const auto item = Register({"/b", "/a"});
   const auto query = NamesQuery({});
   const boost::regex expected(
         R"(\[[^ ]+\] Publisher = \{ \[[^ ]+\]\} CounterTree = \{ )"
         R"(\{/a => 0x\[[^ ]+\] _name=/a\}, \{/b => 0x\[[^ ]+\] _name=/b\}\} Queries = \{ \[[^ ]+\]\})");
   EXPECT_TRUE(boost::regex_match(_registry->ToString(), expected)) << _registry->ToString();
}

TEST_F(CounterRegistry, PublishersMayUseTheRegistry) {
   const auto publisher = MakeRef<TestPublisher>();
   auto item = Register({"/self/a"}, publisher.Get());
   auto other = Register({"/z/b"});
   Ref<RegistryItem> added;
   // Runs inside CollectValues. The nested query raises callDepth to 2 and back to 1, so the
   // Unregister calls after it still do not wait. Otherwise the publisher would wait for its own
   // call to end.
   publisher->_onCollect = [&] {
      added = Register({"/added/c"});
      EXPECT_EQ(Run(NamesQuery({"/added/c"})), "/added/c=102 ");
      item->Unregister();
      other->Unregister();
   };
   const auto query = RegexQuery("");
   // The call in progress still counts; the other group is gone before its turn.
   EXPECT_EQ(Run(query), "/self/a=100 ");
   // The publisher is not called again, or its function would try to register "/added/c" a second
   // time.
   EXPECT_EQ(Run(query), "/added/c=102 ");
   // The registry keeps nothing of it.
   EXPECT_EQ(publisher->GetRefCount(), 1);
}

TEST_F(CounterRegistry, CallsNoPublisherAfterUnregister) {
   std::atomic<bool> stop{false};
   std::vector<std::thread> readers;
   const auto steady = Register({"/steady/a"});
   for (int i = 0; i < 3; ++i) {
      // Each reader keeps one query through all the changes, so its selection is reset again and
      // again while it runs. The first reader also makes new queries, lists and dumps.
      readers.emplace_back([&, i] {
         const auto query = RegexQuery("/a$");
         while (!stop) {
            EXPECT_NE(Run(query).find("/steady/a=100"), std::string::npos);
            if (i == 0) {
               Run(RegexQuery("fleeting"));
               List("/");
               _registry->ToString();
            }
         }
      });
   }
   int called = 0;
   // Goes on past 2000 rounds while no reader has reached the publisher, since without a single
   // call the check inside it proves nothing.
   for (int i = 0; i < 2000 || called == 0; ++i) {
      const auto publisher = MakeRef<TestPublisher>();
      std::atomic<bool> registered{true};
      publisher->_onCollect = [&] {
         std::this_thread::yield();
         EXPECT_TRUE(registered);
      };
      const auto item = Register({"/fleeting/a"}, publisher.Get());
      std::this_thread::yield();
      item->Unregister();
      // Cleared only after Unregister has returned, so a call that outlived it could find false
      // and fail the check.
      registered = false;
      EXPECT_EQ(publisher->GetRefCount(), 1);
      called += publisher->_calls;
   }
   stop = true;
   for (auto& reader : readers) {
      reader.join();
   }
}

}  // namespace
