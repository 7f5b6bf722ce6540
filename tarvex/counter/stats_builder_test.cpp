/*
 * These tests check how a builder forms an accumulator's full name from its current path and the
 * given name, and how later values join what is filed under it. Lines turns the whole content into
 * sorted text, so that an unexpected entry fails a comparison just as a missing one does. The last
 * test checks ValidateStatsScope against a table of paths.
 */
#include "tarvex/counter/stats_builder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::PerfCounter;

namespace {

// The lines of the text form, sorted.
std::vector<std::string> Lines(const LwStatsBuilderImpl& builder) {
   const auto writer = CreateStringWriter();
   builder.Serialize(writer.Get());
   std::istringstream text(writer->GetString());
   std::vector<std::string> lines;
   for (std::string line; std::getline(text, line);) {
      // getline sets eof when it meets the end of the text before a line break, so eof after a
      // successful read means an unfinished line.
      EXPECT_FALSE(text.eof()) << "the last line has no end";
      lines.push_back(line);
   }
   std::sort(lines.begin(), lines.end());
   return lines;
}

using Texts = std::vector<std::string>;

TEST(LwStatsBuilder, NamesValuesByTheCurrentPath) {
   LwStatsBuilderImpl builder;
   builder.Insert("Top", 1);
   builder.Push("ThreadPool/Tarvex");
   builder.Push("Queue", "io");
   builder.Insert("size", 2);
   builder.PushContext();
   EXPECT_EQ(builder.GetContext(), "/");
   builder.Push("Else");
   builder.Insert("Where", 3);
   builder.PopContext();
   // PopContext has brought back /ThreadPool/Tarvex/Queue='io'/, so this 5 joins the 2 from before
   // the nested context and makes 7.
   builder.Insert("size", 5);
   builder.Pop();
   EXPECT_EQ(builder.GetContext(), "/ThreadPool/Tarvex/");
   // One Pop takes back one Push, although this Push added two path elements.
   builder.Pop();
   EXPECT_EQ(builder.GetContext(), "/");
   // A context that is opened again is empty.
   builder.PushContext();
   EXPECT_EQ(builder.GetContext(), "/");
   builder.PopContext();

   EXPECT_EQ(Lines(builder), Texts({"/Else/Where/total 3",
                                    "/ThreadPool/Tarvex/Queue='io'/size/total 7", "/Top/total 1"}));
   EXPECT_THROW(builder.Pop(), InvalidStateException);
   EXPECT_THROW(builder.PopContext(), InvalidStateException);
}

TEST(LwStatsBuilder, KeepsOneAccumulatorForEachName) {
   LwStatsBuilderImpl builder;
   Factory<LwMeterAccumulator> meters;
   const auto meter = MakeRef<LwMeterAccumulator>(12, 2, 5, 7);
   LwAccumulator* filed = builder.Insert("M", meter.Get(), meters);
   EXPECT_NE(filed, meter.Get());
   EXPECT_EQ(filed->GetName(), "/M");
   // Values go to what is filed already, whatever the factory makes.
   EXPECT_EQ(builder.Insert("M", 9), filed);
   // The meter began with total 12, 2 samples, minimum 5 and maximum 7. The 9 turns these into 21,
   // 3, 5 and 9, and the mean is 21 / 3 = 7.
   EXPECT_EQ(Lines(builder),
             Texts({"/M/max 9", "/M/mean 7", "/M/min 5", "/M/numSamples 3", "/M/total 21"}));

   int64_t total = -1;
   // The lookup takes the full name with its leading slash; a miss also overwrites the -1 with 0.
   EXPECT_FALSE(builder.GetTotalCount("M", total));
   EXPECT_EQ(total, 0);
   EXPECT_TRUE(builder.GetTotalCount("/M", total));
   EXPECT_EQ(total, 21 + 3 + 5 + 9 + 7);

   // A failed merge leaves neither a changed nor a new entry.
   const auto counter = MakeRef<LwCounter>(1);
   EXPECT_THROW(builder.Insert("M", counter.Get(), meters), TypeMismatchException);
   EXPECT_THROW(builder.Insert("N", counter.Get(), meters), TypeMismatchException);
   EXPECT_EQ(builder.GetMap().size(), 1u);
}

TEST(LwStatsBuilder, CopiesShareAccumulatorsAndResetStartsAnew) {
   LwStatsBuilderImpl builder;
   builder.Push("A");
   builder.Insert("X", 1);
   LwStatsBuilderImpl copy(builder);
   copy.Insert("X", 1)->Sample(1);
   copy.Insert("Y", 1);
   // Both builders lead to the same X: 1 + 1 + 1 = 3. Y went into the copy's own map, so it does
   // not show here.
   EXPECT_EQ(Lines(builder), Texts({"/A/X/total 3"}));

   copy.PushContext();
   copy.Push("B");
   copy.Reset();
   EXPECT_EQ(copy.GetContext(), "/");
   EXPECT_EQ(Lines(copy), Texts());
   builder.Swap(copy);
   EXPECT_EQ(builder.GetContext(), "/");
   EXPECT_EQ(Lines(copy), Texts({"/A/X/total 3"}));
}

// The table shows that an element in lower case passes only after one with a quoted value:
// A='x'/b='y' is valid, A/b is not.
TEST(ValidateStatsScope, TellsWellFormedPaths) {
   const struct {
      const char* scope;
      bool valid;
   } cases[] = {
         {"A", true},
         {"A/B", true},
         {"A/B='x'/c", true},
         {"ThreadPool/Queue='io'/size", true},
         {"A='x'/b='y'", true},
         {"", false},
         {"threadPool", false},
         {"/A", false},
         {"A/", false},
         {"A=", false},
         {"A//B", false},
         {"A=x", false},
         {"A='x'='y'", false},
         {"A/b", false},
         {"ThreadPool/queue='io'", false},
         {"A='x'/1", false},
   };
   for (const auto& test : cases) {
      EXPECT_EQ(ValidateStatsScope(test.scope), test.valid) << test.scope;
   }
}

}  // namespace
