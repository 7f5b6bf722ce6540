/*
 * Checks the exact lines of nested scopes, of a copied tracer and of tracers made while tracing is
 * off.
 */
#include "tarvex/crash/stack_tracer.h"

#include <gtest/gtest.h>

#include "tarvex/system/thread.h"
#include "tarvex/testing/captured_log.h"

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
   std::vector<std::string> lines;
   // Durations differ from run to run, so "(3 ms)" becomes "(time)".
   for (const std::string& line : log.Lines()) {
      lines.push_back(line.ends_with(" ms)") ? line.substr(0, line.rfind('(')) + "(time)" : line);
   }
   const std::string start =
         "info StackTracer: [" + std::to_string(Tarvex::System::GetThreadId()) + "]";
   // Two scopes were entered but three are left: the copy exits at depth 1, b at 0, and a stays at
   // 0. The tracers named "off" write nothing.
   EXPECT_EQ(lines, (std::vector<std::string>{start + " Enter A", start + "  Enter B",
                                              start + "  Exit B (time)", start + " Exit B (time)",
                                              start + " Exit A (time)"}));
}
