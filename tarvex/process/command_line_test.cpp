#include "tarvex/process/command_line.h"

#include <gtest/gtest.h>

#include "tarvex/process/sys_command.h"

using namespace Tarvex;

TEST(CommandLine, SplitsIntoWords) {
   const struct {
      const char* line;
      std::vector<std::string> words;
   } cases[] = {
         {"", {}},
         {" \t ", {}},
         {"a b", {"a", "b"}},
         {"a^ b", {"a", "b"}},
         {"x^^y", {"x^y"}},
         {"a\nb\rc", {"a\nb", "c"}},
         {"\"a b\" c", {"a b", "c"}},
         {"\"\"", {""}},
         {"\"ab\"c\"d\"", {"ab\"c\"d"}},
         {"\"a^b\"", {"a^b"}},
         {"x \"open to the end", {"x", "open to the end"}},
   };
   for (const auto& [line, words] : cases) {
      std::vector<std::string> found{"old"};
      StringUtil::ParseShellCommand(line, found);
      EXPECT_EQ(found, words) << line;
   }
   System::SysCommandSpec spec{"kept", {"kept"}, {}, {}};
   System::ParseRawCommand("  ", spec);
   EXPECT_EQ(spec.command, "kept");
   System::ParseRawCommand("/bin/ls -l", spec);
   EXPECT_EQ(spec.command, "/bin/ls");
   EXPECT_EQ(spec.args, std::vector<std::string>{"-l"});
}

TEST(CommandLine, QuotesWhatWouldBeReadOtherwise) {
   EXPECT_EQ(System::FormatCommandLine("p", {"", "a b", "a\"b", "a\\\"b", "a b\\", "c\\"}),
             R"("p" "" "a b" a\"b a\\\"b "a b\\" c\)");
}
