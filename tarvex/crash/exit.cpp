#include "tarvex/crash/exit.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <new>
#include <string_view>

#include "tarvex/core/logger.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/crash/core_dump.h"
#include "tarvex/crash/panic_dump.h"
#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/logging/log_output.h"
#include "tarvex/logging/panic_log.h"
#include "tarvex/platform/core_file.h"
#include "tarvex/platform/descriptor_reserve.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/fault.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/platform/symbols.h"
#include "tarvex/platform/thread.h"
#include "tarvex/platform/time_limit.h"
#include "tarvex/system/backtrace_impl.h"
#include "tarvex/system/exit.h"
#include "tarvex/system/fault_report.h"

namespace Tarvex {

namespace {

using Service::Logger;
using namespace std::chrono_literals;

constexpr int32_t kPanicExitCode = 255;
constexpr std::chrono::seconds kExitHandlerTime{10};
constexpr std::chrono::seconds kLongestDumpTime{600};
constexpr std::chrono::seconds kFlushTime{2};

// Never destroyed: the process may end at any time.
std::function<void()>& ExitHandler() {
   static auto* const handler = new std::function<void()>;
   return *handler;
}

void (*pellumExitHandler)() = nullptr;

// The first thread that panicked; 0 while none has.
constinit std::atomic<uint32_t> panicThread{0};

void FlushOutput() {
   std::cout.flush();
   std::clog.flush();
   fflush(stdout);
   fflush(stderr);
}

[[noreturn]] void EndAtOnce() {
   std::_Exit(kPanicExitCode);
}

// Once in the process's life. A handler that ends the process itself passes through.
void RunExitHandler() {
   static constinit std::atomic<uint32_t> runner{0};
   static constinit std::atomic<bool> hasRun{false};
   const uint32_t self = Platform::ThreadId();
   uint32_t other = 0;
   if (!runner.compare_exchange_strong(other, self)) {
      // The other thread comes to its end, or is stuck.
      for (auto left = kExitHandlerTime / 100ms; left > 0 && other != self && !hasRun; --left) {
         Platform::Sleep(100ms);
      }
      return;
   }
   try {
      if (ExitHandler()) {
         ExitHandler()();
      }
   } catch (const std::exception& error) {
      Service::LogDefault(Logger::kError, "The exit handler failed: %1", error.what());
   } catch (...) {
      Service::LogDefault(Logger::kError, "The exit handler failed");
   }
   hasRun = true;
}

// --- The panic ---

struct Report {
   const char* message;         // null for an exception
   const Throwable* exception;  // null for a message
};

void WriteToError(std::string_view text) {
   size_t done;
   Platform::WriteFile(2, text.data(), text.size(), done);
}

// Whoever started the process should see why it ended, even if no log is there to tell.
void Announce(const Report& report) {
   const std::string_view text = report.message ? report.message : report.exception->what();
   WriteToError("Panic: ");
   WriteToError(text);
   if (!text.ends_with('\n')) {
      WriteToError("\n");
   }
}

void Log(const Report& report) {
   if (report.exception) {
      report.exception->Dump();
      FlushOutput();
      return;
   }
   Ref<System::Backtrace> backtrace;
   try {
      System::GetSystemFactorySafe()->CreateBacktrace(backtrace);
   } catch (...) {
      // The message matters more.
   }
   Service::LogDefault(Logger::kPanic, "\n\nPanic: %1\nBacktrace:\n%2", report.message, backtrace);
}

// What a panic does, step by step, on the first thread that panics. Each step may get stuck or
// crash, since the fault may have come inside an allocation, the log or whatever else the step
// needs. Then the next one goes on from there: called by a signal when the step's time is over, or
// by the panic that the step has run into. From the halt of the other threads to their release, no
// step needs the heap or a lock, which one of them may hold.
class PanicSequence {
public:
   [[noreturn]] static void Start(const Report& report) {
      sReport = report;
      GoOn();
   }

   [[noreturn]] static void GoOn() {
      while (sNext < std::size(kSteps)) {
         const Step& step = kSteps[sNext++];
         Platform::SetTimeLimit(step.limit, GoOn);
         try {
            step.run();
         } catch (...) {
            // The next one may succeed.
         }
      }
      EndAtOnce();
   }

   static bool IsDumpOver() { return sDumpIsOver; }

private:
   struct Step {
      void (*run)();
      std::chrono::seconds limit;
   };
   static const Step kSteps[12];

   // The thread may be one that leaves them to the host, and so may others that fail meanwhile.
   static void TakeFaults() {
      Platform::SetFaultHandler(System::ReportFault);
      Platform::HandleFaultsOfAllThreads();
      Platform::HandleFaultsOfThisThread();
   }

   static void Prepare() {
      Platform::ReleaseDescriptorReserve();
      Announce(sReport);
      sFrameCount = Platform::UnwindFault(sFrames, static_cast<int32_t>(std::size(sFrames)));
      std::for_each_n(sFrames, sFrameCount, Platform::NoticeModule);
   }

   static void StopImpersonating() {
      if (!Platform::StopImpersonating()) {
         LogLine(Logger::kPanic, "RevertToSelf failed: ", Platform::GetLastError());
      }
   }

   // A class of the host's may have more to say. If that fails, the usual report follows.
   static void LetExceptionTell() {
      if (sReport.exception) {
         sReport.exception->Dump();
         sHasTold = true;
         FlushOutput();
      }
   }

   // Working on with broken memory, they would save and answer what is wrong.
   static void HaltOthers() {
      System::WaitForOtherDump();
      Service::HoldLogInPanic();
      Platform::StopOtherThreads();
   }

   static void Describe() { DescribeStack(true); }

   // Large programs take long to search for names.
   static void DescribeWithoutNames() {
      if (!sIsDescribed) {
         DescribeStack(false);
      }
   }

   static void DescribeStack(bool withNames) {
      Service::PanicRecord& record = Record();
      char line[1024];
      record.Begin(Logger::kPanic);
      record.Append("\n\nPanic: ");
      record.Append(sReport.message ? sReport.message : sReport.exception->what());
      record.Append("\nBacktrace:\n");
      System::FormatBacktraceBegin(line, sizeof line);
      record.Append(line);
      record.Append("\n");
      for (int32_t i = 0; i < sFrameCount; ++i) {
         System::FormatBacktraceFrame(i, sFrames[i], withNames, line, sizeof line);
         record.Append(line);
         record.Append("\n");
      }
      record.Append(System::kBacktraceEnd);
      sIsDescribed = true;
   }

   // Runs again for each destination that has failed.
   static void Tell() {
      constexpr int32_t kMaxFailures = 10;
      static constinit int32_t failures = 0;
      if (!sHasTold && failures++ < kMaxFailures) {
         --sNext;
         while (Record().WriteToNext()) {
         }
         ++sNext;
      }
   }

   static void Dump() {
      LogLine(Logger::kInfo, "CoreDump: Writing minidump");
      const int32_t error = System::WritePanicDump();
      if (error != 0) {
         LogLine(Logger::kError, "CoreDump: Unable to write minidump");
         LogLine(Logger::kError, "error ", error, " : ", Platform::GetFixedErrorText(error));
      }
   }

   // The exit handler may need them.
   static void ReleaseOthers() {
      sDumpIsOver = true;
      Platform::ReleaseOtherThreads();
      Service::ReleaseLogInPanic();
   }

   static Service::PanicRecord& Record() {
      static auto* const record = new Service::PanicRecord;
      return *record;
   }

   template <typename... Parts>
   static void LogLine(Logger::LogLevel level, const Parts&... parts) {
      Service::PanicRecord& record = Record();
      record.Begin(level);
      (AddPart(record, parts), ...);
      while (record.WriteToNext()) {
      }
   }
   static void AddPart(Service::PanicRecord& record, const char* text) { record.Append(text); }
   static void AddPart(Service::PanicRecord& record, int32_t number) {
      char digits[12];
      record.Append({digits, std::to_chars(digits, std::end(digits), number).ptr});
   }

   // Set aside at load.
   [[maybe_unused]] static const Service::PanicRecord& sRecordAtLoad;

   static constinit Report sReport;
   static constinit size_t sNext;
   static constinit void* sFrames[System::Stacktrace::MAX_FRAMES];
   static constinit int32_t sFrameCount;
   static constinit bool sIsDescribed;
   static constinit bool sHasTold;
   static constinit std::atomic<bool> sDumpIsOver;
};

const Service::PanicRecord& PanicSequence::sRecordAtLoad = Record();
constinit Report PanicSequence::sReport{};
constinit size_t PanicSequence::sNext = 0;
constinit void* PanicSequence::sFrames[System::Stacktrace::MAX_FRAMES] = {};
constinit int32_t PanicSequence::sFrameCount = 0;
constinit bool PanicSequence::sIsDescribed = false;
constinit bool PanicSequence::sHasTold = false;
constinit std::atomic<bool> PanicSequence::sDumpIsOver{false};

constexpr PanicSequence::Step PanicSequence::kSteps[] = {
      {TakeFaults, 1s},
      {Prepare, 2s},
      {StopImpersonating, 1s},
      {FlushOutput, 2s},
      {LetExceptionTell, 2s},
      {HaltOthers, 5s},
      {Describe, 10s},
      {DescribeWithoutNames, 1s},
      {Tell, 4s},
      {Dump, 5s},
      {ReleaseOthers, 1s},
      {System::TerminateAfterExitHook, 1s},
};

// Whoever panics while the process is panicking leaves the rest to the first thread.
[[noreturn]] void PanicAsWell(const Report& report) {
   thread_local constinit bool again __attribute__((tls_model("initial-exec"))) = false;
   if (!again) {
      again = true;
      Announce(report);
      for (auto left = kLongestDumpTime / 10ms; left > 0 && !PanicSequence::IsDumpOver(); --left) {
         Platform::Sleep(10ms);
      }
      Log(report);
   }
   Platform::Sleep(kExitHandlerTime * 3);  // the first thread ends the process
   EndAtOnce();
}

[[noreturn]] void RunPanic(const Report& report) {
   MXUser_SetInPanic();
   const uint32_t self = Platform::ThreadId();
   uint32_t first = 0;
   if (panicThread.compare_exchange_strong(first, self)) {
      PanicSequence::Start(report);
   }
   if (first == self) {
      Announce(report);
      PanicSequence::GoOn();
   }
   PanicAsWell(report);
}

}  // namespace

void PanicExit(const char* message) {
   RunPanic({message ? message : "", nullptr});
}

void PanicExit(const std::string& message) {
   PanicExit(message.c_str());
}

void PanicExit(const Throwable& exception) {
   RunPanic({nullptr, &exception});
}

namespace System {

void SetExitHandler(const std::function<void()>& handler) {
   if (ExitHandler()) {
      throw AlreadyExistsException("SetExitHandler called more than once");
   }
   ExitHandler() = handler;
}

void SetPellumExitHandler(void (*handler)()) {
   if (pellumExitHandler) {
      throw AlreadyExistsException("SetPellumExitHandler called more than once");
   }
   pellumExitHandler = handler;
}

namespace {

// An orderly end must neither hide a panic nor cut its dump short. Returns the code to end with.
int32_t GiveWayToPanic(int32_t code) {
   const uint32_t panics = panicThread;
   if (panics == 0) {
      return code;
   }
   if (panics != Platform::ThreadId()) {
      Platform::Sleep(kLongestDumpTime);  // that thread ends the process
   }
   return kPanicExitCode;
}

constinit std::atomic<int32_t> orderlyExitCode{0};

// The end of the process would cut the line that another thread is writing, and lose those that a
// full disk had no room for.
void CloseLog() {
   Service::LogOutput* const log = Service::GetDefaultLoggerSafe()->GetLogOutput();
   log->Lock();
   if (panicThread == 0) {  // which still has to log
      log->CloseAll();
   }
}

[[noreturn]] void EndInOrder() {
   std::_Exit(GiveWayToPanic(orderlyExitCode));
}

}  // namespace

void QuickExit(int32_t code) {
   code = GiveWayToPanic(code);
   RunExitHandler();
   // The system keeps 8 bits of a code: 256 would read as success.
   orderlyExitCode = code >= 0 && code <= 255 ? code : 255;
   // Another thread may hold the output or the log, stuck because nobody reads it any more.
   Platform::SetTimeLimit(kFlushTime, EndInOrder);
   FlushOutput();
   CloseLog();
   EndInOrder();
}

void TerminateAfterExitHook() {
   Platform::SetTimeLimit(kExitHandlerTime, EndAtOnce);
   RunExitHandler();
   Service::FinishLogInPanic();
   EndAtOnce();
}

namespace {

// Given back when memory runs out, so that this can be logged. Takes addresses only until then.
constexpr size_t kReserveSize = 4 * 1024 * 1024;
std::atomic<void*> reserve{std::malloc(kReserveSize)};

}  // namespace

void OutOfMemoryHandler() {
   static constinit std::atomic<uint32_t> first{0};
   const uint32_t self = Platform::ThreadId();
   uint32_t other = 0;
   if (first.compare_exchange_strong(other, self)) {
      static constexpr char kMessage[] = "Unable to allocate memory";
      std::free(reserve.exchange(nullptr));
      // The log may belong to a thread that waits below.
      Platform::SetTimeLimit(kFlushTime, [] { PanicExit(kMessage); });
      Service::LogDefault(Logger::kError, "%1", kMessage);
      PanicExit(kMessage);
   }
   if (other == self) {
      throw std::bad_alloc();
   }
   for (;;) {
      Platform::Sleep(1s);
   }
}

void* DllMainHookRoot() {
   static constinit void* root[16] = {};
   return root;
}

}  // namespace System
}  // namespace Tarvex
