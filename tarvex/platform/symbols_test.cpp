/*
 * Tests the search for names, mostly against what processes and modules do meanwhile: threads that
 * search at once, forks during the first read, libraries that come later and plugins that replace
 * each other. Process-wide state decides much of this, so tests that need a fresh start work
 * inside Run, and the others share what this process has read.
 */
#include "tarvex/platform/symbols.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <barrier>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "tarvex/platform/file.h"
#include "tarvex/platform/fork.h"
#include "tarvex/platform/identity.h"
#include "tarvex/platform/path.h"
#include "tarvex/testing/child_process.h"
#include "tarvex/testing/resident_pages.h"

using namespace Tarvex::Platform;

// Of large source files.
const void* const kFunctions[] = {
      reinterpret_cast<const void*>(&FindAccount), reinterpret_cast<const void*>(&OpenFile),
      reinterpret_cast<const void*>(&CountForks), reinterpret_cast<const void*>(&NormalisePath)};

// FindSymbol expects a return address and looks one byte before it, so the function's own start
// would miss.
void Find(const void* function) {
   Symbol symbol;
   FindSymbol(static_cast<const char*>(function) + 1, symbol);
}

// The first in the process, which reads all debug information.
class FirstSearchTest : public ChildProcessTest {
protected:
   // How many pages it leaves behind, or the first one after a library that has come later.
   int64_t Measure(int threads, bool isLater) {
      Run([&] {
         if (isLater) {
            // The later library makes a second SymbolState, in which nothing counts as found yet.
            // The threads below thus have each source file to read again.
            std::for_each(std::begin(kFunctions), std::end(kFunctions), Find);
            Find(dlsym(dlopen("libcrypto.so.3", RTLD_NOW), "OpenSSL_version_num"));
         }
         const int64_t before = GetResidentPages();
         {
            std::barrier start(threads);
            std::vector<std::jthread> all;
            for (int i = 0; i < threads; ++i) {
               all.emplace_back([&] {
                  start.arrive_and_wait();
                  LoadSymbols();
                  // What belongs to a source file is read when that is first needed.
                  for (const void* function : kFunctions) {
                     // Lets all threads ask for the same function at once, when each might read
                     // its file for itself.
                     start.arrive_and_wait();
                     Find(function);
                  }
               });
            }
         }
         std::ofstream(_folder + "/pages") << GetResidentPages() - before;
      });
      return std::stoll(Read("pages"));
   }
};

TEST_F(FirstSearchTest, TakesItsMemoryOnceForAllThreads) {
   for (const bool isLater : {false, true}) {
      // If one thread leaves 5000 pages, sixteen must leave fewer than 11000; sixteen separate
      // readings would take far more.
      EXPECT_LT(Measure(16, isLater), 2 * Measure(1, isLater) + 1000) << isLater;
   }
}

TEST_F(FirstSearchTest, LeavesNoChildStanding) {
   const int code = Run([] {
      const std::jthread search(LoadSymbols);
      // The forks are spread over the first 50 ms of the search. A child may thus inherit a
      // `reader` that holds its parent's id, though the reading thread does not exist in it;
      // BeginReading must then give up at once.
      for (int i = 0; i < 10; ++i) {
         usleep(5000);
         if (fork() == 0) {
            // Ends a child that hangs, so that wait reports a status other than 0.
            alarm(60);
            LoadSymbols();
            _Exit(0);
         }
      }
      int status = 0;
      while (status == 0 && wait(&status) > 0) {
      }
      _Exit(status == 0 ? 0 : 1);
   });
   EXPECT_EQ(code, 0);
}

TEST(Symbols, FunctionsOfLibrariesThatComeLaterHaveNamesToo) {
   ASSERT_TRUE(LoadSymbols());
   void* const library = dlopen("libcrypto.so.3", RTLD_NOW);
   if (!library) {
      GTEST_SKIP() << "no library that is not here already";
   }
   const char* const function = static_cast<const char*>(dlsym(library, "OpenSSL_version_num"));
   Symbol symbol;
   EXPECT_TRUE(FindSymbol(function + 1, symbol));
   EXPECT_EQ(symbol.function, "OpenSSL_version_num");
}

// Plugins that come and go lie in the same place, and an update even has the same file.
TEST(Symbols, FunctionsNeverHaveTheNamesOfAModuleThatIsGone) {
   std::string folder = testing::TempDir() + "symbols.XXXXXX";
   ASSERT_TRUE(mkdtemp(folder.data()));
   const std::string path = folder + "/plugin.so";
   for (int i = 0; i < 5; ++i) {
      // A new name in each round, so that an answer from an earlier plugin shows.
      const std::string name = "From" + std::to_string(i);
      std::ofstream(path + ".c") << "int " << name << "(int x) { return x; }\n";
      ASSERT_EQ(system(("cc -g -shared -fPIC -o " + path + " " + path + ".c").c_str()), 0);
      void* const plugin = dlopen(path.c_str(), RTLD_NOW);
      ASSERT_TRUE(plugin);
      const char* const function = static_cast<const char*>(dlsym(plugin, name.c_str()));
      Symbol symbol;
      // There is not room for the names of all.
      if (FindSymbol(function + 1, symbol)) {
         EXPECT_EQ(symbol.function, name);
      } else {
         // A process may make three states. The tests before this one use two at most here, for
         // the program and for libcrypto, so the first plugin still gets the third and must have
         // its name.
         EXPECT_GT(i, 0);
      }
      dlclose(plugin);
   }
   std::filesystem::remove_all(folder);
}

TEST(Symbols, NamesAreReadableWithoutTheHeap) {
   // In "_ZTv0_n96_N1P5StartEv" the "v" announces two numbers, "0_" and "n96_". Both are skipped,
   // and "1P" and "5Start" give "P::Start". "_ZTv0_n" has no name after them and stays as it is.
   const struct {
      const char* linkerName;
      const char* readable;
   } cases[] = {
         {"main", "main"},
         {"_Z3Runv", "Run"},
         {"_ZN1P5StartEv", "P::Start"},
         {"_ZTv0_n96_N1P5StartEv", "P::Start"},
         {"_ZThn16_N1P5StartEv", "P::Start"},
         {"_ZTchn16_v0_n24_NK1P4CopyEv", "P::Copy"},
         {"_ZN12_GLOBAL__N_14PushIiEEvT_", "_ZN12_GLOBAL__N_14PushIiEEvT_"},
         {"_ZTv", "_ZTv"},
         {"_ZTv0_n", "_ZTv0_n"},
   };
   for (const auto& c : cases) {
      char text[64];
      WriteReadableName(c.linkerName, text, sizeof text);
      EXPECT_STREQ(text, c.readable);
   }
}
