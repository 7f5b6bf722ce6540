/*
 * Runs a table of requests against one set of current limits and compares the exact message of the
 * exception, if one comes.
 */
#include "tarvex/pool/thread_limits.h"

#include <gtest/gtest.h>

#include <string>

using namespace Tarvex;
using namespace Tarvex::System;

TEST(ThreadLimits, NeverShrink) {
   // In the order TaskMin, TaskMax, IoMin, IoMax, as the messages below show.
   const ThreadLimits current{2, 10, 2, 4};
   const struct {
      ThreadLimits requested;
      const char* message;  // null: allowed
   } cases[] = {
         {{2, 10, 2, 4}, nullptr},
         {{1, 20, 1, 5}, nullptr},
         {{2, 8, 2, 4}, "Reducing TaskMax from 10 to 8 is not supported."},
         {{11, 10, 2, 4}, "TaskMin 11 is greater than TaskMax 10"},
         {{2, 10, 2, 3}, "Reducing IoMax from 4 to 3 is not supported."},
         {{2, 10, 5, 4}, "IoMin 5 is greater than IoMax 4"},
   };
   for (const auto& item : cases) {
      std::string message;
      try {
         CheckThreadLimits(current, item.requested);
      } catch (const InvalidArgumentException& exception) {
         message = exception.what();
      }
      // An empty message means that nothing was thrown, which is what null expects.
      EXPECT_EQ(message, item.message ? item.message : "");
   }
}
