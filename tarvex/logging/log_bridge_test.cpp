/*
 * Feeds lines to BaseLogFunc and compares what the loggers wrote with the expected text. A table
 * covers levels, routing and dropped lines; single cases then check the newline and the rule for
 * one product. The product is set last because it is global state that would change the level
 * expected for the "PLATTERLIB-" line in the table.
 */
#include "tarvex/logging/log_bridge.h"

#include <gtest/gtest.h>

#include "tarvex/lib/host/product_state.h"
#include "tarvex/testing/captured_log.h"

using namespace Tarvex;

TEST(LogBridge, MapsLevelsChoosesLoggersAndDropsNoise) {
   // 112 matches no known level and becomes info; 140 lies past the last one and becomes trivia.
   const struct {
      int32_t level;
      const char* line;
      const char* expected;  // null: dropped
   } cases[] = {
         {100, "a\n", "info Libs: a"},
         {105, "a", "panic Libs: a"},
         {110, "a", "error Libs: a"},
         {112, "a", "info Libs: a"},
         {115, "a", "warning Libs: a"},
         {125, "100%1", "info Libs: 100%1"},
         {130, "a", "verbose Libs: a"},
         {135, "a", "trivia Libs: a"},
         {140, "a", "trivia Libs: a"},
         {125, "PLATTERLIB-x: open", "info Platterlib: PLATTERLIB-x: open"},
         {125, "PLATTERLIB-x: 'a.quillet'", "info unit: PLATTERLIB-x: 'a.quillet'"},
         {110, "reads a.cfg", "error unit: reads a.cfg"},
         {110, "OvhdMem busMem PGAR is 1 level with x", nullptr},
         {110, "OvhdMem busMem PGAR is 3 level with x",
          "error Libs: OvhdMem busMem PGAR is 3 level with x"},
   };
   for (const auto& item : cases) {
      const CapturedLog log;
      // A fresh copy, because BaseLogFunc may write into the buffer it gets.
      std::string line = item.line;
      BaseLogFunc(item.level, line.data());
      EXPECT_EQ(log.Lines(), item.expected ? std::vector<std::string>{item.expected}
                                           : std::vector<std::string>{});
   }

   const CapturedLog log;
   std::string twoEnds = "a\n\n";
   BaseLogFunc(125, twoEnds.data());
   // Just one newline is cut, so the second remains.
   EXPECT_STREQ(twoEnds.c_str(), "a\n");

   // With this product, the file library's lines matter only when something went wrong.
   ProductState_Set(2, nullptr, nullptr, 0);
   std::string fine = "PLATTERLIB-x: open", failed = "PLATTERLIB-x: open FAILED";
   BaseLogFunc(125, fine.data());
   BaseLogFunc(125, failed.data());
   // Counted from the end, as this capture also holds the line logged above.
   EXPECT_EQ(log.Lines().at(log.Lines().size() - 2), "trivia Platterlib: PLATTERLIB-x: open");
   EXPECT_EQ(log.Lines().back(), "info Platterlib: PLATTERLIB-x: open FAILED");
}
