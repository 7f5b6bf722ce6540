// Hosts that end in every way in which servers do, on their main thread and on a worker.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <thread>

#include "tarvex/app/init_app.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/thread_pool.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/testing/child_process.h"
#include "tarvex/testing/wait_until.h"

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

using namespace Tarvex;
using namespace Tarvex::Service;

// Not inlined and not left by a jump, so that back traces show them by their names.
#define FAILING_FUNCTION(name) __attribute__((noinline, noclone)) void name()
// Placed after the last call, it leaves something to do on return, so that call cannot become a
// tail jump that drops the frame.
#define STAY() asm volatile("")

namespace {

struct Item {
   __attribute__((noinline, noclone)) int64_t GetPrice() const { return price; }
   int64_t name;
   int64_t price;
};
// Volatile, so that the compiler can neither see the null and drop the access nor leave out the
// store to result.
const Item* volatile noItem = nullptr;
volatile int64_t result;

FAILING_FUNCTION(ReadNullItem) {
   result = noItem->GetPrice();
}

FAILING_FUNCTION(WriteWildPointer) {
   *reinterpret_cast<volatile int*>(0x1234567890123450) = 1;
}

FAILING_FUNCTION(WriteConstant) {
   const_cast<volatile char*>("constant")[0] = 'C';
}

// The C library notices the second free itself and aborts, hence "Abort" as the expected reason.
// The volatile pointer keeps the compiler from removing the pair.
FAILING_FUNCTION(FreeTwice) {
   void* volatile block = malloc(16);
   free(block);
   free(block);
   STAY();
}

__attribute__((noinline, noclone)) void Fill(volatile uintptr_t* from, size_t count,
                                             uintptr_t value) {
   for (size_t i = 0; i < count; ++i) {
      from[i] = value;
   }
}

// As by writing behind the end of the block before.
FAILING_FUNCTION(DamageHeap) {
   void* volatile block = malloc(3000);
   // The two words before a block are glibc's header, with its size in the second. Overwriting
   // them makes free find an impossible size and abort. 3000 bytes is too large for the per-thread
   // cache of small blocks.
   Fill(static_cast<uintptr_t*>(block) - 2, 2, 0x4141414141414141);
   free(block);
   STAY();
}

int GoDeeper(volatile int* caller) {
   volatile int frame[1000];
   frame[0] = *caller + 1;
   // The addition after the call prevents a tail call, so each level keeps its 4000 bytes; 8 MB of
   // stack last for about 2000 levels. The test for 0 gives the recursion a formal end: frame[0]
   // counts 1, 2, 3 and does not get back to 0 before the stack is used up.
   return frame[0] == 0 ? 0 : GoDeeper(frame) + frame[0];
}

FAILING_FUNCTION(OverflowStack) {
   volatile int start = 0;
   GoDeeper(&start);
}

FAILING_FUNCTION(ThrowUncaught) {
   throw NotFoundException("Nobody catches this");
}

FAILING_FUNCTION(TakeAllMemory) {
   // Limits the address space of the whole process, which is bearable only in a child process.
   // Blocks of 10 MB reach the limit in fewer than 200 rounds.
   rlimit limit{2'000'000'000, 2'000'000'000};
   setrlimit(RLIMIT_AS, &limit);
   for (;;) {
      volatile char* const memory = new char[10'000'000];
      memory[0] = 1;
   }
}

using Function = void (*)();
const volatile Function noFunction = nullptr;
const volatile Function wildFunction = reinterpret_cast<Function>(0x7000);

FAILING_FUNCTION(CallNullPointer) {
   noFunction();
   STAY();
}

FAILING_FUNCTION(CallWildPointer) {
   wildFunction();
   STAY();
}

// As by a text that is too long for its place.
FAILING_FUNCTION(OverwriteStackWithText) {
   volatile uintptr_t place[2];
   // Writes 12 words into a place for 2, so 80 bytes go over the saved registers and the return
   // address. The failure comes not here but when the function returns.
   Fill(place, 12, 0x4141414141414141);
   STAY();
}

FAILING_FUNCTION(OverwriteStackWithNumbers) {
   volatile uintptr_t place[2];
   // The same overrun, but the return now leads to address 42. That is reported as a failed
   // execution, while the repeated 0x41 bytes count as an access violation.
   Fill(place, 12, 42);
   STAY();
}

FAILING_FUNCTION(GiveUp) {
   abort();
}

FAILING_FUNCTION(DivideByZero) {
   const volatile int zero = 0;
   result = 7 / zero;
}

FAILING_FUNCTION(RunIntoTrap) {
   __builtin_trap();
}

FAILING_FUNCTION(ReadCutFile) {
   const int file = fileno(tmpfile());
   ftruncate(file, 4096);
   const auto* const content =
         static_cast<volatile char*>(mmap(nullptr, 4096, PROT_READ, MAP_SHARED, file, 0));
   // The mapping stays while its file shrinks to nothing, so the read below finds no page behind
   // the address and raises SIGBUS.
   ftruncate(file, 0);
   result = content[0];
}

FAILING_FUNCTION(ForgetThread) {
   // The thread is still joinable when its object is destroyed at the end of the function, and the
   // standard then calls std::terminate.
   std::thread thread([] { pause(); });
}

FAILING_FUNCTION(FindImpossible) {
   Panic("Found %d of %s", 3, "nothing");
   STAY();
}

// An exception on main must find nobody who catches it. The test library reads this when it is
// initialised, which is after the program's own objects.
[[maybe_unused]] const int catchesNothing = setenv("GTEST_CATCH_EXCEPTIONS", "0", 1);

struct FatalEnd {
   const char* name;
   void (*run)();
   // Looked for in the log with "::" before it, so it is the innermost function to be named, which
   // need not be run: OverflowStack is blamed on GoDeeper, ReadNullItem on Item::GetPrice.
   const char* function;  // that is to blame
   const char* reason;
};

// GoogleTest finds this by its argument type and shows the name instead of the bytes of the
// struct.
void PrintTo(const FatalEnd& end, std::ostream* stream) {
   *stream << end.name;
}

}  // namespace

class HostEndTest : public ChildProcessTest, public testing::WithParamInterface<FatalEnd> {
protected:
   int RunHost(void (*fail)(), bool onWorker) {
      const std::string config = _folder + "/config.xml";
      std::ofstream(config) << "<config><log><directory>" << _folder
                            << "/logs</directory><name>server</name><outputToConsole>false"
                               "</outputToConsole></log></config>";
      return Run([&] {
         InitApp(config);
         // The C library aborts on a thread that starts when memory has run out.
         constexpr int kThreads = 6;  // 2 for I/O, 4 workers
         // TakeAllMemory needs all threads to be running, so the log is watched until six have
         // reported their loop. If they do not, the child returns without failing and the checks
         // of its exit code and log fail instead.
         if (!WaitUntil([&] {
                return CountOf(Read("logs/server-1.log"), " thread loop") == kThreads;
             })) {
            return;
         }
         if (onWorker) {
            GetApp()->GetThreadPool()->PostLongTask(fail);
            // Returning would end the process, perhaps before the worker has failed. The loop is
            // needed because pause comes back after a handled signal.
            for (;;) {
               pause();
            }
         } else {
            fail();
         }
      });
   }

   std::string Debug(const std::string& dump) const {
      const std::string output = _folder + "/stack";
      // The child runs the same program as this test, so /proc/<pid>/exe of the test process gives
      // gdb the matching symbols.
      const std::string line =
            "gdb -nx -batch -iex 'set debuginfod enabled off' -ex 'bt 40' "
            "/proc/" +
            std::to_string(getpid()) + "/exe " + dump + " > " + output + " 2>&1";
      EXPECT_EQ(system(line.c_str()), 0);
      return Read("stack");
   }
};

TEST_P(HostEndTest, IsExplainedByItsLogAndItsDump) {
   const FatalEnd& end = GetParam();
   for (const bool onWorker : {false, true}) {
      SCOPED_TRACE(onWorker ? "on a worker" : "on main");
      EXPECT_EQ(RunHost(end.run, onWorker), 255);

      const std::string log = Read("logs/server-1.log");
      const size_t panic = log.find("--> Panic: ");
      // An assertion, since the searches below start at this position and would mean nothing
      // without it.
      ASSERT_NE(panic, log.npos) << log << Output();
      EXPECT_NE(log.find(end.reason, panic), log.npos) << log;
      EXPECT_NE(log.find(std::string("::") + end.function, panic), log.npos) << log;
      // A second panic would mean that reporting the first one failed in turn.
      EXPECT_EQ(CountOf(log, "--> Panic: "), 1) << log;

      EXPECT_EQ(List("logs"),
                (std::vector<std::string>{"server-1.dmp", "server-1.log", "server.log"}));
      const std::string stack = Debug(_folder + "/logs/server-1.dmp");
      // Frame 1 is the caller of the innermost frame, so the dump holds enough of the stack to be
      // unwound at least once.
      EXPECT_NE(stack.find("#1 "), stack.npos) << stack;
      // The second round uses the same folder and would otherwise find the files of the first in
      // its list.
      std::filesystem::remove_all(_folder + "/logs");
   }
}

INSTANTIATE_TEST_SUITE_P(
      All, HostEndTest,
      testing::Values(
            FatalEnd{"NullObject", ReadNullItem, "Item::GetPrice", "Access Violation"},
            FatalEnd{"WildPointer", WriteWildPointer, "WriteWildPointer", "Access Violation"},
            FatalEnd{"Constant", WriteConstant, "WriteConstant", "Access Violation"},
            FatalEnd{"DoubleFree", FreeTwice, "FreeTwice", "Abort"},
            FatalEnd{"DamagedHeap", DamageHeap, "DamageHeap", "Abort"},
            FatalEnd{"EndlessRecursion", OverflowStack, "GoDeeper", "Stack overflow"},
            FatalEnd{"Exception", ThrowUncaught, "ThrowUncaught", "Nobody catches this"},
            FatalEnd{"OutOfMemory", TakeAllMemory, "TakeAllMemory", "Unable to allocate memory"},
            FatalEnd{"NullFunction", CallNullPointer, "CallNullPointer", "Data execution"},
            FatalEnd{"WildFunction", CallWildPointer, "CallWildPointer", "Data execution"},
            FatalEnd{"StackOfText", OverwriteStackWithText, "OverwriteStackWithText",
                     "Access Violation"},
            FatalEnd{"StackOfNumbers", OverwriteStackWithNumbers, "OverwriteStackWithNumbers",
                     "Data execution"},
            FatalEnd{"Abort", GiveUp, "GiveUp", "Abort"},
            FatalEnd{"Division", DivideByZero, "DivideByZero", "Divide by zero"},
            FatalEnd{"Trap", RunIntoTrap, "RunIntoTrap", "Unknown exception (0xc000001d)"},
            FatalEnd{"CutFile", ReadCutFile, "ReadCutFile", "Page error"},
            FatalEnd{"ForgottenThread", ForgetThread, "ForgetThread", "TerminateHandler called"},
            FatalEnd{"Panic", FindImpossible, "FindImpossible", "Found 3 of nothing"}),
      [](const auto& info) { return std::string(info.param.name); });

#endif
