#include "tarvex/proxy/connections_per_endpoint.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "tarvex/config/config_factory.h"
#include "tarvex/core/exception.h"
#include "tarvex/proxy/connections_per_endpoint_impl.h"

using namespace Tarvex;
using namespace Tarvex::Http;

namespace {

using Settings = std::vector<std::pair<const char*, const char*>>;

Ref<ConnectionsPerEndpoint> Make(const Settings& settings) {
   Ref<Service::Config> config;
   Service::CreateScratchConfig(config);
   Ref<Service::Config::View> root;
   config->GetRootView(root);
   for (const auto& [key, value] : settings) {
      root->Set(key, value);
   }
   Ref<Service::Config::View> http;
   Ref<Service::Config::View> proxy;
   config->GetView("tarvex/http", http);
   config->GetView("proxy", proxy);
   return MakeRef<ConnectionsPerEndpointImpl>(http.Get(), proxy.Get());
}

// How many connections an endpoint gets, up to 30.
size_t CountAdmitted(ConnectionsPerEndpoint& limiter, const std::string& name) {
   std::vector<Ref<ConnectionsPerEndpoint::Decrement>> slots(30);
   size_t count = 0;
   while (count < slots.size() && limiter.IncrementConnectionsPerEndpoint(name, slots[count])) {
      ++count;
   }
   return count;
}

}  // namespace

TEST(ConnectionsPerEndpoint, SharesTheLimitOfTheProxy) {
   constexpr const char* kTotal = "tarvex/http/maxConnections";
   constexpr const char* kPercentage = "proxy/connectionsPerEndpointPercentage";
   constexpr const char* kDefault = "proxy/defaultMaxConnectionsPerEndpoint";
   const struct {
      Settings settings;
      uint32_t limit;
   } cases[] = {
         {{}, 0},
         {{{kTotal, "1000"}}, 800},
         {{{kTotal, "100"}, {kPercentage, "29"}}, 28},
         {{{kTotal, "100"}, {kPercentage, "100"}}, 100},
         {{{kTotal, "100"}, {kPercentage, "101"}}, 80},
         {{{kTotal, "100"}, {kPercentage, "-1"}}, 80},
         {{{kTotal, "100"}, {kPercentage, "0"}}, 1},
         {{{kTotal, "1"}}, 1},
         {{{kTotal, "0"}}, 0},
         {{{kTotal, "many"}, {kDefault, "few"}, {kPercentage, "half"}}, 0},
         {{{kTotal, "-5"}}, 0},
         {{{kTotal, "-5"}, {kDefault, "7"}}, 7},
         {{{kDefault, "7"}}, 7},
         {{{kTotal, "500"}, {kDefault, "0"}}, 500},
         {{{kTotal, "500"}, {kDefault, "600"}}, 500},
         {{{kTotal, "500"}, {kDefault, "-1"}}, 500},
         {{{kTotal, "500"}, {kDefault, "400"}}, 400},
   };
   for (const auto& test : cases) {
      EXPECT_EQ(Make(test.settings)->GetDefaultMaxConnectionsPerEndpoint(), test.limit)
            << testing::PrintToString(test.settings);
   }
}

TEST(ConnectionsPerEndpoint, ReadsTheLimitsOfSingleEndpoints) {
   const auto limiter = Make(
         {{"proxy/defaultMaxConnectionsPerEndpoint", "3"},
          {"proxy/maxConnectionsPerEndpoint", " /a = 20, /b,,/c=abc , /a=5, /d=7=9, /e=, /f==2"}});
   limiter->AddEndpoint("/d", 1);
   limiter->AddEndpoint("/g", 2);
   const std::pair<const char*, size_t> limits[] = {{"/a", 20}, {"/b", 3}, {"/c", 30}, {"/d", 7},
                                                    {"/e", 3},  {"/f", 3}, {"/g", 2},  {"/A", 3}};
   for (const auto& [name, limit] : limits) {
      EXPECT_EQ(CountAdmitted(*limiter, name), limit) << name;
   }
}

TEST(ConnectionsPerEndpoint, GetsEachConnectionBackOnce) {
   const auto limiter = Make({{"proxy/maxConnectionsPerEndpoint", "/a=2"}});
   Ref<ConnectionsPerEndpoint::Decrement> first;
   Ref<ConnectionsPerEndpoint::Decrement> second;
   Ref<ConnectionsPerEndpoint::Decrement> third;
   EXPECT_TRUE(limiter->IncrementConnectionsPerEndpoint("/a", first));
   EXPECT_TRUE(limiter->IncrementConnectionsPerEndpoint("/a", second));
   EXPECT_FALSE(limiter->IncrementConnectionsPerEndpoint("/a", third));
   EXPECT_FALSE(third);
   const auto copy = first;  // a connection that changes hands still counts once
   first.Reset();
   EXPECT_FALSE(limiter->IncrementConnectionsPerEndpoint("/a", third));
   second.Reset();
   EXPECT_TRUE(limiter->IncrementConnectionsPerEndpoint("/a", third));
   third.Reset();

   std::vector<std::thread> threads;
   for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
         for (int round = 0; round < 1000; ++round) {
            Ref<ConnectionsPerEndpoint::Decrement> slot;
            limiter->IncrementConnectionsPerEndpoint("/a", slot);
         }
      });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
   EXPECT_EQ(CountAdmitted(*limiter, "/a"), 1u);
}
