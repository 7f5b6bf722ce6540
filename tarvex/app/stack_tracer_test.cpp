#include "tarvex/app/stack_tracer.h"

#include <gtest/gtest.h>

#include <optional>

#include "tarvex/app/captured_log_test.h"
#include "tarvex/system/thread.h"

using namespace Tarvex::Service;

TEST(StackTracer, LogsScopesIndentedByTheirDepth) {
   const CapturedLog log;
   { const StackTracer off("off"); }
   EnableStackTracing();
   {
      const StackTracer a("A");
      const StackTracer b("B");
      const StackTracer copy(b);
      DisableStackTracing();
      const StackTracer off("off");
   }
   const std::string start =
         "info StackTracer: [" + std::to_string(Tarvex::System::GetThreadId()) + "]";
   EXPECT_EQ(log.Lines(), (std::vector<std::string>{
                                start + " Enter A", start + "  Enter B", start + "  Exit B (0 ms)",
                                start + " Exit B (0 ms)", start + " Exit A (0 ms)"}));
}
