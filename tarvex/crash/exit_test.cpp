/*
 * Lets child processes end in many ways and checks from outside the exit code, the output and the
 * dumps they leave. A test hands a function to Run, which prepares dump location and log in the
 * child before calling it; Output, Dumps and Debug then examine what remains. The failing
 * functions feed both the parameterized test and several single ones, and isWaiting tells a
 * child's threads when one of them has got where the test needs it. Tests that need dumps are left
 * out under the address and thread sanitizers.
 */
#include "tarvex/crash/exit.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <functional>
#include <thread>
#include <utility>

#include "tarvex/crash/core_dump.h"
#include "tarvex/crash/panic_dump.h"
#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/platform/identity.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/system/exit.h"
#include "tarvex/system/thread_control.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/child_process.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

// Logs are written in the order of their names.
void AddLog(const char* name, Writer* writer) {
   Service::GetDefaultLoggerSafe()->GetLogOutput()->AddLogWriter(
         name, CreateLogWriter(writer, Service::Logger::kTrivia).Get());
}

// Runs functions in processes that write their dumps and log to a folder.
class ExitTest : public ChildProcessTest {
protected:
   // The tests expect 99 from a function that simply returns, which tells that apart from an end
   // by QuickExit or by a panic.
   int Run(const std::function<void()>& function) {
      return ChildProcessTest::Run([&] {
         SetErrorLocation("server", _folder + "/dumps");
         AddLog("output", new OutputWriter);
         function();
      });
   }

   std::vector<std::string> Dumps() const { return List("dumps"); }

   // What a debugger says about the only dump.
   std::string Debug(const std::string& command) const {
      // The child ran the same program as this process, so /proc/<pid>/exe has the right symbols.
      // With -nx no personal gdb settings interfere, and 2>&1 brings in gdb's warnings, among them
      // the one about a truncated dump.
      const std::string line = "gdb -nx -batch -iex 'set debuginfod enabled off' -ex '" + command +
                               "' /proc/" + std::to_string(getpid()) + "/exe " + _folder +
                               "/dumps/server-1.dmp 2>&1";
      std::string text;
      FILE* const gdb = popen(line.c_str(), "r");
      // An int, so that EOF stays distinct from a byte of 255.
      for (int c; (c = fgetc(gdb)) != EOF;) {
         text += static_cast<char>(c);
      }
      pclose(gdb);
      return text;
   }
};

}  // namespace

TEST_F(ExitTest, EndsWithItsCodeAfterTheHandler) {
   // The system keeps only the low eight bits of an exit code: 256 would arrive as 0, which looks
   // like success. So 255 is expected for it.
   const struct {
      int32_t code;
      int expected;
   } cases[] = {{0, 0}, {7, 7}, {255, 255}, {256, 255}, {-1, 255}};
   for (const auto& item : cases) {
      EXPECT_EQ(Run([&] {
                   // A null handler does not use up the one chance to set it, so the next call
                   // still succeeds.
                   SetExitHandler(nullptr);
                   SetExitHandler([] { printf("handled\n"); });
                   EXPECT_THROW(SetExitHandler([] {}), AlreadyExistsException);
                   // Without a line end this may stay in the stdio buffer, and it reaches the
                   // output only if QuickExit flushes.
                   printf("buffered ");
                   QuickExit(item.code);
                }),
                item.expected);
   }
   // The output gathers over the runs, one line for each of the five cases.
   EXPECT_EQ(CountOf(Output(), "buffered handled\n"), 5) << Output();

   // A handler that throws does not change the code, and one that calls QuickExit itself replaces
   // it: 4 instead of 3.
   EXPECT_EQ(Run([] {
                SetExitHandler([] { throw 1; });
                QuickExit(3);
             }),
             3);
   EXPECT_EQ(Run([] {
                SetExitHandler([] { QuickExit(4); });
                QuickExit(3);
             }),
             4);
}

TEST_F(ExitTest, NoEndCutsALogLine) {
   static std::atomic<bool> isWriting{false};
   struct SlowWriter : public OutputWriter {
      void Write(const char* data, int32_t length) override {
         // The last five characters are "end\r\n". An end of the process during the sleep would
         // leave a line that stops after "The ", which the check on the output's last characters
         // would catch.
         OutputWriter::Write(data, length - 5);
         isWriting = true;
         std::this_thread::sleep_for(std::chrono::milliseconds(100));
         OutputWriter::Write(data + length - 5, 5);
      }
   };
   for (const bool panics : {false, true}) {
      EXPECT_EQ(Run([panics] {
                   AddLog("slow", new SlowWriter);
                   if (panics) {
                      MXUser_SetInPanic();
                   }
                   // Logs without a pause, so that the process ends while a line is half written
                   // or another is about to start.
                   std::thread([] {
                      for (;;) {
                         Service::LogDefault(Service::Logger::kInfo, "The end");
                      }
                   }).detach();
                   while (!isWriting) {
                   }
                   panics ? TerminateAfterExitHook() : QuickExit(0);
                }),
                panics ? 255 : 0);
      EXPECT_TRUE(Output().ends_with("] The end\r\n")) << Output();
   }
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

// Not inlined and not left by a jump, so that a debugger finds them by their names.
#define FAILING_FUNCTION(name) __attribute__((noinline, noclone)) void name

namespace {

FAILING_FUNCTION(WriteNowhere)() {
   // Both volatiles matter: the compiler can neither see that the pointer is null nor drop the
   // write.
   volatile int* volatile nowhere = nullptr;
   *nowhere = 1;
}

// Set only inside functions given to Run, so every child starts with false.
std::atomic<bool> isWaiting{false};

FAILING_FUNCTION(WaitForSignal)() {
   isWaiting = true;
   for (volatile bool wait = true; wait;) {
   }
}

// Each call takes at least 4000 bytes, so a stack of 8 MB lasts for about two thousand. The
// addition after the inner call keeps the compiler from turning the recursion into a loop, which
// would never overflow.
int GoDeeper(volatile int* caller) {
   volatile int frame[1000];
   frame[0] = *caller + 1;
   return frame[0] == 0 ? 0 : GoDeeper(frame) + frame[0];
}

void OverflowStack() {
   volatile int start = 0;
   GoDeeper(&start);
}

FAILING_FUNCTION(FindImpossible)() {
   Panic("Found %d of %s", 3, "nothing");
   // Leaves something to do after the call, so that it cannot become a jump that drops this frame.
   asm volatile("");
}

FAILING_FUNCTION(TakeAllMemory)() {
   std::set_new_handler(OutOfMemoryHandler);
   rlimit limit{400'000'000, 400'000'000};
   setrlimit(RLIMIT_AS, &limit);
   // The size stays at 50 MB and nothing is freed. Of the 400 MB of address space the program
   // itself takes a part, so fewer than eight blocks fit before new calls the handler.
   for (size_t size = 50'000'000; size > 0;) {
      volatile char* const memory = new char[size];
      memory[0] = 1;
      size = size > 100 ? size : 100;
   }
}

FAILING_FUNCTION(TakeAllDescriptors)() {
   const rlimit limit{100, 100};
   setrlimit(RLIMIT_NOFILE, &limit);
   // Takes every descriptor up to the limit, so the panic has to write its dump with none left
   // over.
   while (dup(1) >= 0) {
   }
   Panic("Too many files");
   asm volatile("");
}

// Breaks the chain of free blocks, so that an allocation crashes while it holds the lock.
FAILING_FUNCTION(AllocateFromBrokenHeap)() {
   // Between two neighbours in use, a freed block joins no other.
   uintptr_t before = 0, block = 0, behind = 0;
   // A block of 5000 bytes takes 5008 with its header. Addresses 10000, 15008 and 20016 would end
   // the loop: both distances are 5008, so the middle block has a neighbour in use on either side.
   do {
      before = std::exchange(block, behind);
      behind = reinterpret_cast<uintptr_t>(malloc(5000));
   } while (block - before != 5008 || behind - block != 5008);
   free(reinterpret_cast<void*>(block));
   // A freed block holds the links of the free list in its first two words. This replaces the
   // backward one with an address near zero, which a later malloc follows when it searches the
   // list.
   reinterpret_cast<uintptr_t volatile*>(block)[1] = 16;
   for (;;) {
      void* volatile next = malloc(3000);
      static_cast<void>(next);
   }
}

// The C library finds it, says so and aborts.
FAILING_FUNCTION(FreeTwice)() {
   // Volatile, so that the compiler cannot tell that both calls free the same block and drop or
   // change them.
   void* volatile block = malloc(16);
   free(block);
   free(block);
   asm volatile("");
}

class CrashingWriter : public OutputWriter {
public:
   void Write(const char*, int32_t) override { WriteNowhere(); }
};

FAILING_FUNCTION(LogToCrashingWriter)() {
   // The name sorts before "output", so this writer fails before the line gets to the one that Run
   // added.
   AddLog("a", new CrashingWriter);
   Service::LogDefault(Service::Logger::kInfo, "to nowhere");
   asm volatile("");
}

// The panic's own log line never returns from here, yet the dump must be written and the process
// must end.
class StuckWriter : public OutputWriter {
public:
   void Write(const char*, int32_t) override { WaitForSignal(); }
};

FAILING_FUNCTION(PanicWithStuckLog)() {
   AddLog("a", new StuckWriter);
   PanicExit("No log");
}

// A second failure inside the first: the abort comes while the panic is logging, and there must
// still be one dump only.
class AbortingWriter : public OutputWriter {
public:
   void Write(const char*, int32_t) override { abort(); }
};

FAILING_FUNCTION(PanicWithAbortingLog)() {
   AddLog("a", new AbortingWriter);
   PanicExit("No log");
}

// A thread whose faults are the host's until it panics.
void PanicOnPlainThread() {
   std::thread(PanicWithAbortingLog).join();
}

// On a thread of the pool, with another thread beside it.
void RunOnPoolThread(void (*function)()) {
   const auto control = MakeRef<ThreadControlWin32>();
   control->Configure(nullptr);
   std::thread([&] {
      control->InitThread();
      function();
   }).join();
}

}  // namespace

struct FatalEnd {
   const char* function;  // that the debugger must name
   void (*run)();
   const char* output;
   // Whether the log must hold the panic line and the backtrace, each exactly once. False where
   // the log or the heap is what fails.
   bool logs;
};

class FatalEndTest : public ExitTest, public testing::WithParamInterface<FatalEnd> {};

TEST_P(FatalEndTest, LeavesOneDumpThatNamesTheFunction) {
   const FatalEnd& end = GetParam();
   EXPECT_EQ(Run([&] {
                // Uses write because it needs neither the heap nor the stdio lock, which may be
                // broken or taken by now.
                SetExitHandler([] { write(1, "handled\n", 8); });
                RunOnPoolThread(end.run);
             }),
             255);
   const std::string output = Output();
   EXPECT_NE(output.find(end.output), output.npos) << output;
   EXPECT_EQ(CountOf(output, "handled\n"), 1) << output;
   if (end.logs) {
      EXPECT_EQ(CountOf(output, "--> Panic: "), 1) << output;
      EXPECT_EQ(CountOf(output, "[backtrace begin]"), 1) << output;
   }
   EXPECT_EQ(Dumps(), std::vector<std::string>{"server-1.dmp"});
   // Sixty frames are enough to find the function, and they keep the overflown stack with its
   // thousands of frames short.
   const std::string stack = Debug("bt 60");
   EXPECT_NE(stack.find(std::string(" ") + end.function), stack.npos) << stack;
}

// Where run differs from the named function it leads there: OverflowStack starts GoDeeper, and
// PanicOnPlainThread runs PanicWithAbortingLog on a thread without InitThread.
INSTANTIATE_TEST_SUITE_P(
      All, FatalEndTest,
      testing::Values(
            FatalEnd{"WriteNowhere", WriteNowhere, "Access Violation (0xc0000005)", true},
            FatalEnd{"GoDeeper", OverflowStack, "Stack overflow", true},
            FatalEnd{"FindImpossible", FindImpossible, "Found 3 of nothing", true},
            FatalEnd{"TakeAllMemory", TakeAllMemory, "Unable to allocate memory", true},
            FatalEnd{"TakeAllDescriptors", TakeAllDescriptors, "Too many files", true},
            FatalEnd{"AllocateFromBrokenHeap", AllocateFromBrokenHeap, "Access Violation", false},
            FatalEnd{"FreeTwice", FreeTwice, "Abort (0x40000015)", true},
            FatalEnd{"LogToCrashingWriter", LogToCrashingWriter, "Access Violation", false},
            FatalEnd{"PanicWithStuckLog", PanicWithStuckLog, "Panic: No log", false},
            FatalEnd{"PanicWithAbortingLog", PanicOnPlainThread, "Panic: No log", false}),
      [](const auto& info) { return std::string(info.param.function); });

TEST_F(ExitTest, ASignalFromOutsideIsAPanic) {
   EXPECT_EQ(Run([] {
                const auto control = MakeRef<ThreadControlWin32>();
                control->Configure(nullptr);
                control->InitThread();
                std::thread([] {
                   // The signal must not come before WaitForSignal is entered, or the backtrace
                   // would lack its name.
                   while (!isWaiting) {
                   }
                   kill(getpid(), SIGSEGV);
                }).detach();
                WaitForSignal();
             }),
             255);
   const std::string stack = Debug("bt");
   EXPECT_NE(stack.find("WaitForSignal"), stack.npos) << stack;
}

TEST_F(ExitTest, AServerThatGaveUpRootLeavesAUsableDump) {
   constexpr uid_t kNobody = 65534;
   // Lets the unprivileged user create files in the folder. Without root this fails, but then the
   // child keeps its user and needs no change.
   [[maybe_unused]] const int ignored = chown(_folder.c_str(), kNobody, kNobody);
   EXPECT_EQ(Run([] {
                if (geteuid() == 0) {
                   // Sets the real, effective and saved ids together, so the child cannot return
                   // to root for its dump.
                   ASSERT_EQ(setresuid(kNobody, kNobody, kNobody), 0);
                }
                FindImpossible();
             }),
             255);
   const std::string stack = Debug("bt");
   EXPECT_NE(stack.find("FindImpossible"), stack.npos) << stack;
}

TEST_F(ExitTest, ASecondPanicWaitsForTheFirstOnesDump) {
   EXPECT_EQ(Run([this] {
                // Long enough to write that a dump cut short would show.
                std::vector<char> memory(100'000'000, 'x');
                const auto afterTheFirst = [this](void (*function)()) {
                   std::thread([this, function] {
                      // The file's appearance is the sign that the first panic has begun its dump.
                      // Only then do a second panic, an orderly exit and an uncaught exception
                      // compete with it, and none may cut it short or change the code.
                      while (Dumps().empty()) {
                      }
                      function();
                   }).detach();
                };
                afterTheFirst([] { PanicExit("Second"); });
                afterTheFirst([] { QuickExit(0); });
                afterTheFirst([] { throw 1; });
                // A thread that did not panic, to show that the dump holds the stacks of the
                // others too.
                std::thread(WaitForSignal).detach();
                while (!isWaiting) {
                }
                FindImpossible();
             }),
             255);
   EXPECT_EQ(Dumps().size(), 1u);
   const std::string stacks = Debug("thread apply all bt");
   EXPECT_NE(stacks.find("WaitForSignal"), stacks.npos) << stacks;
   EXPECT_NE(stacks.find("FindImpossible"), stacks.npos) << stacks;
   EXPECT_EQ(stacks.find("truncated"), stacks.npos) << stacks;
}

TEST_F(ExitTest, EndsAlthoughNobodyReadsTheOutputAnyMore) {
   EXPECT_EQ(Run([] {
                int ends[2];
                ASSERT_EQ(pipe(ends), 0);
                dup2(ends[1], 1);
                // Nobody reads the pipe. With the usual 64 KB it is full after some 7300 lines of
                // nine bytes, and puts then blocks while it holds the lock of stdout. A flush that
                // waited for that lock would never return.
                std::thread([] {
                   for (;;) {
                      puts("too much");
                   }
                }).detach();
                std::this_thread::sleep_for(std::chrono::milliseconds(200));
                QuickExit(5);
             }),
             5);
}

TEST_F(ExitTest, AnOrderlyEndGivesWayToAPanic) {
   EXPECT_EQ(Run([this] {
                std::vector<char> memory(100'000'000, 'x');
                // Returns as soon as the other thread's dump exists, so QuickExit goes on with
                // code 0 in the middle of a panic. The large vector keeps that dump busy; 255
                // shows that the panic won.
                SetExitHandler([this] {
                   std::thread(FindImpossible).detach();
                   while (Dumps().empty()) {
                   }
                });
                QuickExit(0);
             }),
             255);
   const std::string stack = Debug("bt");
   EXPECT_NE(stack.find("FindImpossible"), stack.npos) << stack;
   EXPECT_EQ(stack.find("truncated"), stack.npos) << stack;
}

TEST_F(ExitTest, RunningOutOfMemoryWhileTheLogIsTakenEndsTheProcess) {
   EXPECT_EQ(Run([] {
                // Holds the log, and waits there for the end of the process.
                struct HungryWriter : public OutputWriter {
                   void Write(const char*, int32_t) override {
                      isWaiting = true;
                      // Stands for a log that is never released: the panic must end the process
                      // without it.
                      std::this_thread::sleep_for(std::chrono::hours(1));
                   }
                };
                AddLog("a", new HungryWriter);
                std::thread([] { Service::LogDefault(Service::Logger::kInfo, "a"); }).detach();
                while (!isWaiting) {
                }
                OutOfMemoryHandler();
             }),
             255);
   EXPECT_EQ(Dumps().size(), 1u);
}

TEST_F(ExitTest, DumpsAreNumberedAlsoWithoutARoller) {
   EXPECT_EQ(Run([this] {
                SetCoreDumpMaxFiles(2);
                // The third dump pushes out the first, and numbers are not used again: 2 and 3
                // remain.
                for (int i = 0; i < 3; ++i) {
                   GenerateCoreDump();
                }
             }),
             99);
   EXPECT_EQ(Dumps(), (std::vector<std::string>{"server-2.dmp", "server-3.dmp"}));

   EXPECT_EQ(Run([this] {
                SetErrorLocation("a+b", _folder + "/dumps");  // a name that the roller refuses
                GenerateCoreDump();
                GenerateCoreDump();
             }),
             99);
   EXPECT_EQ(Dumps(),
             (std::vector<std::string>{"a+b-1.dmp", "a+b-2.dmp", "server-2.dmp", "server-3.dmp"}));
}

TEST_F(ExitTest, DumpsOfPanicsAreCompressedByTheNextStart) {
   // Each panic leaves its dump uncompressed. The next start then packs server-1 and leaves the
   // newest, server-2, as it is.
   for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(Run([] { PanicExit("Again"); }), 255);
   }
   EXPECT_EQ(Run([] {
                SetCoreDumpCompression(CompressionType::kCompressOlder);
                TidyUpDumps();
             }),
             99);
   EXPECT_EQ(Dumps(), (std::vector<std::string>{"server-1.dmp.gz", "server-2.dmp"}));
}

TEST_F(ExitTest, ADumpBelongsToTheProcessWhoeverItsThreadActsAs) {
   if (getuid() != 0) {
      GTEST_SKIP() << "needs root";
   }
   EXPECT_EQ(Run([] {
                Platform::Identity user;
                ASSERT_TRUE(Platform::FindAccount("daemon", user));
                ASSERT_TRUE(Platform::Impersonate(user));
                GenerateCoreDump();
                // Writing the dump must not cost the thread its assumed identity, although the
                // file belongs to root.
                EXPECT_TRUE(Platform::IsImpersonating());
             }),
             99);
   struct stat dump {};
   ASSERT_EQ(stat((_folder + "/dumps/server-1.dmp").c_str(), &dump), 0);
   EXPECT_EQ(dump.st_uid, 0u);
   // A dump holds the memory of the process, so nobody but the owner may read it.
   EXPECT_EQ(dump.st_mode & 0777, 0600u);
   EXPECT_GT(dump.st_size, 100'000);
}

TEST_F(ExitTest, ThreadsThatDumpAtOnceGetOneDump) {
   EXPECT_EQ(Run([] {
                std::vector<char> memory(50'000'000, 'x');
                std::atomic<int> ready{0};
                std::vector<std::thread> threads;
                for (int i = 0; i < 4; ++i) {
                   threads.emplace_back([&ready] {
                      // Each thread counts itself and spins until all four are there, so that the
                      // calls overlap. The 50 MB make the dump last long enough for the late ones.
                      for (++ready; ready < 4;) {
                      }
                      GenerateCoreDump();
                   });
                }
                for (std::thread& thread : threads) {
                   thread.join();
                }
             }),
             99);
   EXPECT_EQ(Dumps(), std::vector<std::string>{"server-1.dmp"});
}

TEST_F(ExitTest, DumpsThatDoNotFitLeaveRoomForTheLogAndKeepTheOlderOne) {
   // This dump is written without a limit and is the older one that must survive.
   EXPECT_EQ(Run(GenerateCoreDump), 99);
   for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(Run([] {
                   SetCoreDumpMaxFiles(2);
                   const rlimit limit{200'000, 200'000};
                   setrlimit(RLIMIT_FSIZE, &limit);
                   GenerateCoreDump();
                   PanicExit("Too large");
                }),
                255);
   }
   const std::string output = Output();
   // Two runs with two attempts each, one by GenerateCoreDump and one by the panic, make four
   // failures but only two panics. A failed dump leaves no file, and it does not count towards the
   // two that push out server-1.
   EXPECT_EQ(CountOf(output, "CoreDump: Unable to write minidump"), 4) << output;
   EXPECT_EQ(CountOf(output, "error 223 : "), 4) << output;
   EXPECT_EQ(CountOf(output, "--> Panic: Too large"), 2) << output;
   EXPECT_EQ(Dumps(), std::vector<std::string>{"server-1.dmp"});
}

#endif
