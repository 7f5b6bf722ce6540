/*
 * Checks reading settings with a default, against a scratch configuration. For several types, a
 * good value is returned, a missing one gives the default silently, and a malformed one gives the
 * default with a warning that names value and key. Strings come last, since no text is malformed
 * for them.
 */
#include "tarvex/core/read_setting.h"

#include <gtest/gtest.h>

#include "tarvex/config/config_factory.h"
#include "tarvex/testing/captured_log.h"

using namespace Tarvex;
using namespace Tarvex::Service;

namespace {

TEST(ReadSetting, KeepsTheDefaultAndNamesTheKeyOfABadValue) {
   Ref<Config> config;
   Ref<Config::View> view;
   CreateScratchConfig(config);
   config->GetRootView(view);
   // Each call passes a default that differs from the expected value, so that a fallback cannot
   // pass for a value that was read.
   const auto check = [&view](const char* good, auto expected, auto standard) {
      struct {
         const char* text;  // null for none
         decltype(expected) value;
         bool warns;
      } const cases[] = {
            {good, expected, false}, {nullptr, standard, false}, {"1x", standard, true}};
      for (const auto& [text, value, warns] : cases) {
         // Without this, the case with no text would still find the good value of the case before
         // it.
         view->Unset("a/key");
         if (text) {
            view->Set("a/key", text);
         }
         const CapturedLog log;
         EXPECT_EQ(ReadSetting(view.Get(), "a/key", standard), value) << good;
         const std::vector<std::string> lines = log.Lines();
         EXPECT_EQ(!lines.empty(), warns) << good;
         if (warns && !lines.empty()) {
            EXPECT_EQ(lines.back(),
                      "warning Default: Ignoring the value '1x' of the setting a/key: the default "
                      "stands");
         }
      }
      EXPECT_EQ(ReadSetting(nullptr, "a/key", standard), standard);
   };
   check("true", true, false);
   check("false", false, true);
   check("-12", int32_t{-12}, int32_t{7});
   // 3000000000 is above the int32_t maximum of 2147483647, and 5000000000 on the next line is
   // above the uint32_t maximum of 4294967295, so a conversion through a narrower type would show.
   check("3000000000", uint32_t{3'000'000'000}, uint32_t{7});
   check("5000000000", int64_t{5'000'000'000}, int64_t{7});
   check("1.5", 1.5, 0.25);

   // The text that was malformed for the other types is an ordinary value here.
   view->Set("text", "1x");
   EXPECT_EQ(ReadSetting(view.Get(), "text", "default"), "1x");
   EXPECT_EQ(ReadSetting(view.Get(), "missing", "default"), "default");
}

}  // namespace
