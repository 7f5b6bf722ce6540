#include "tarvex/logging/trace_history.h"

#include <gtest/gtest.h>

#include "tarvex/core/logger.h"

using namespace Tarvex;
using namespace Tarvex::Service;

namespace {

std::string Recent(TraceHistory& history) {
   const Ref<StringWriter> out = CreateStringWriter();
   history.DumpRecent(out.Get());
   return out->GetString();
}

std::string Line(const std::string& thread, const std::string& address) {
   return "Thread: 000000000000000" + thread + " EIP : 000000000000000" + address + "\r\n";
}

}  // namespace

TEST(TraceHistory, KeepsTheNewestPoints) {
   const Ref<TraceHistory> history(new TraceHistory(4));
   EXPECT_EQ(Recent(*history), "");
   for (int point = 1; point <= 3; ++point) {
      history->Record(10, point);
      history->Record(10, 0);
   }
   EXPECT_EQ(Recent(*history), Line("a", "3") + Line("a", "2") + Line("a", "1"));
   history->Record(11, 4);
   EXPECT_EQ(Recent(*history), Line("b", "4") + Line("a", "3") + Line("a", "2"));

   const Ref<StringWriter> out = CreateStringWriter();
   history->DumpAll(out.Get());
   EXPECT_EQ(out->GetString(), "\n****** EIP HISTORY ******\n" + Line("0", "0") + Line("a", "2") +
                                     Line("a", "3") + Line("b", "4"));
}

TEST(TraceHistory, OneEntryShowsNothing) {
   const Ref<TraceHistory> history(new TraceHistory(1));
   history->Record(1, 1);
   EXPECT_EQ(Recent(*history), "");
}

TEST(TraceHistory, LoggersPrintTheirTreesPoints) {
   const Ref<StringWriter> out = CreateStringWriter();
   const Ref<Logger> child = GetDefaultLoggerSafe()->CreateLogger("Traced");
   child->Trace(reinterpret_cast<void*>(0xabc));
   GetDefaultLoggerSafe()->PrintTrace(out.Get());
   const std::string& text = out->GetString();
   EXPECT_NE(text.find(" - time the service was last started, Section for "), std::string::npos);
   EXPECT_TRUE(text.ends_with(" EIP : 0000000000000abc\r\n")) << text;
}
