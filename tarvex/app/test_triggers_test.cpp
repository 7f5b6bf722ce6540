#include "tarvex/app/test_triggers.h"

#include <gtest/gtest.h>

#include "tarvex/config/config_factory.h"
#include "tarvex/core/exception.h"
#include "tarvex/testing/captured_log.h"

using namespace Tarvex;
using namespace Tarvex::Service;

TEST(Tester, FiresTheTriggersThatTheViewSwitchesOn) {
   Ref<Config> config;
   Ref<Config::View> view;
   CreateScratchConfig(config);
   config->GetRootView(view);
   view->Set("disk/full", true);
   view->Set("disk/gone", false);
   const CapturedLog log;

   EXPECT_FALSE(IsTriggerSet("TARVEX_TF(\"disk/full\")"));
   Tester::Create(view.Get(), GetDefaultLoggerSafe());
   EXPECT_THROW(Tester::Create(view.Get(), nullptr), AlreadyInitializedException);
   EXPECT_TRUE(IsTriggerSet("TARVEX_TF(\"disk/full\")"));
   EXPECT_FALSE(IsTriggerSet("TARVEX_TF(\"disk/gone\")"));
   EXPECT_FALSE(IsTriggerSet("TARVEX_TF(\"disk/other\")"));
   EXPECT_EQ(log.Lines(),
             std::vector<std::string>{"warning Default: Negative test trigger 'disk/full' firing"});
   for (const char* identifier : {"", "disk/full", "XTARVEX_TF(\"a\")", "TARVEX_TF(\"\""}) {
      EXPECT_THROW(Tester::Id2Path(identifier), InvalidArgumentException) << identifier;
   }
}

TEST(StressOption, IsFoundAndHitsAtItsFrequency) {
   class Option : public ObjectImpl, public StressOption {};
   const auto add = [](uint32_t frequency) {
      const auto option = MakeRef<Option>();
      option->name = "slow disk";
      option->frequency = frequency;
      AddNewStressOption(option);
      return option;
   };
   const auto never = add(0), always = add(1), often = add(4);

   EXPECT_EQ(GetStressOptionByName("slow disk"), never);
   EXPECT_EQ(GetStressOptionByName("other"), nullptr);
   EXPECT_EQ(GetStressOptionByIndex(0), nullptr);
   EXPECT_EQ(GetStressOptionByIndex(1), never);
   EXPECT_EQ(GetStressOptionByIndex(3), often);
   EXPECT_EQ(GetStressOptionByIndex(4), nullptr);

   for (int i = 0; i < 10'000; ++i) {
      GetRandomStressOptionHit(never.Get());
      GetRandomStressOptionHit(always.Get());
      GetRandomStressOptionHit(often.Get());
   }
   EXPECT_EQ(never->hitCount, 0u);
   EXPECT_EQ(always->hitCount, 10'000u);
   EXPECT_NEAR(often->hitCount, 2'500, 500);
   EXPECT_FALSE(GetRandomStressOptionHit(nullptr));
}
