/*
 * Starts and prepares the threads of the pool, and lets them wait for several handles and be woken
 * by an event. Configure sets up fault handling for the process, and InitThread then opts the
 * calling thread in, so Configure has to come first. CreateThread only attaches the Thread object
 * and runs the function; the function's side must call InitThread itself. Calls that the system
 * refuses throw.
 */
#include "tarvex/system/thread_control.h"

#include <algorithm>
#include <exception>
#include <mutex>

#include "tarvex/core/logger.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/platform/stack.h"
#include "tarvex/platform/thread.h"
#include "tarvex/platform/wait.h"
#include "tarvex/system/clock.h"
#include "tarvex/system/exit.h"
#include "tarvex/system/fault_report.h"
#include "tarvex/system/thread_impl.h"

namespace Tarvex::System {

namespace {

// The terminate handler serves the whole process and learns from this whether the thread is the
// pool's. It stays false when faults are not translated.
thread_local constinit bool isPoolThread = false;
std::terminate_handler previousTerminate = nullptr;

// With the exception that nobody has caught, if that is why.
std::string DescribeTermination() {
   std::string text = "TerminateHandler called";
   try {
      // Throwing again lets the handlers below sort out the type. Without a current exception, a
      // bare throw would itself call std::terminate, hence the check.
      if (std::current_exception()) {
         throw;
      }
   } catch (const std::exception& error) {
      AppendToString(text, ": %1", &error);
   } catch (...) {
      text += ": unknown exception";
   }
   return text;
}

// Hands a thread outside the pool to the handler that was there before. Should there be none, or
// should it return, the panic still ends the process.
[[noreturn]] void OnTerminate() {
   if (!isPoolThread && previousTerminate) {
      previousTerminate();
   }
   PanicExit(DescribeTermination());
}

void InstallHandlers() {
   Platform::SetFaultHandler(ReportFault);
   static std::once_flag installed;
   // Once only: a second call would get OnTerminate back as the previous handler, which would then
   // call itself without end on a thread outside the pool.
   std::call_once(installed, [] { previousTerminate = std::set_terminate(OnTerminate); });
}

FaultTermination ToTermination(const std::string& name) {
   if (name == "UnhandledExceptionFilter") {
      return FaultTermination::kUnhandledExceptionFilter;
   }
   if (name == "DebugBreak") {
      return FaultTermination::kDebugBreak;
   }
   if (name != "PanicExit") {
      Service::LogDefault(Service::Logger::kWarning,
                          "Unrecognized SE termination value '%1' specified", name);
   }
   return FaultTermination::kPanicExit;
}

}  // namespace

ThreadControlWin32::ThreadControlWin32()
      : _identity([] {
           // Must still be in scope when the identity is read; the return value is made before
           // this object is destroyed.
           const Platform::ProcessIdentityScope asProcess;
           return Platform::GetThreadIdentity();
        }()) {}

void ThreadControlWin32::Configure(Service::Config::View* view) {
   // Starts from the settings in force, so that fields not read here keep their values and
   // panicOnUnknown has its fallback.
   FaultSettings settings = GetFaultSettings();
   _translatesFaults = Service::ReadSetting(view, "UseSETranslator", true);
   settings.panicOnUnknown = Service::ReadSetting(view, "PanicUnknownSE", settings.panicOnUnknown);
   settings.termination = ToTermination(Service::ReadSetting(view, "SETermination", "PanicExit"));
   SetFaultSettings(settings);
   if (_translatesFaults) {
      InstallHandlers();
   }
}

void ThreadControlWin32::CreateThread(const std::function<void()>& function, int32_t stackSizeKb,
                                      Ref<Thread>& out) {
   const auto thread = MakeRef<ThreadWin32>();
   // Holds the thread object and a copy of the function, so both outlive this call. Attaching
   // comes first: otherwise GetThisThread inside the function would make a second object,
   // different from the one in `out`.
   const auto run = [thread, function] {
      AttachThread(thread.Get());
      Platform::PrepareStackCapture();
      function();
   };
   // Kilobytes become bytes, and a negative size counts as 0: 64 gives 65536, -1 gives 0.
   if (!Platform::StartThread(run, static_cast<size_t>(std::max(stackSizeKb, 0)) * 1024)) {
      ThrowLastSystemError();
   }
   out = thread;
}

void ThreadControlWin32::InitThread() {
   Platform::AssumeIdentity(_identity);
   if (_translatesFaults) {
      isPoolThread = true;
      Platform::HandleFaultsOfThisThread();
   }
}

void ThreadControlWin32::SetThreadName(const std::string& name) {
   Platform::SetThreadName(name);
}

void ThreadControlWin32::CreateWakeEvent(int32_t& readHandle, int32_t& writeHandle) {
   const int32_t event = Platform::CreateEventDescriptor();
   if (event < 0) {
      ThrowLastSystemError();
   }
   readHandle = writeHandle = event;
}

void ThreadControlWin32::SignalWakeEvent(int32_t handle) {
   if (!Platform::SignalEventDescriptor(handle)) {
      ThrowLastSystemError();
   }
}

void ThreadControlWin32::ClearWakeEvent(int32_t handle) {
   if (!Platform::ClearEventDescriptor(handle)) {
      ThrowLastSystemError();
   }
}

void ThreadControlWin32::WaitForHandles(const std::vector<WaitEntry>& entries,
                                        std::vector<int32_t>& signalled) {
   std::vector<Platform::Watched> watched;
   watched.reserve(entries.size());
   for (const WaitEntry& entry : entries) {
      // Only kind 2 asks for writing; any other value waits for reading.
      watched.push_back({entry.handle, entry.kind == 2, false});
   }
   if (Platform::WaitForDescriptors(watched.data(), static_cast<int32_t>(watched.size()),
                                    std::chrono::microseconds(-1)) < 0) {
      ThrowLastSystemError();
   }
   signalled.clear();
   for (size_t i = 0; i < watched.size(); ++i) {
      if (watched[i].ready) {
         // Positions, not handles: if the first and third of three entries are ready, the result
         // is 0 and 2.
         signalled.push_back(static_cast<int32_t>(i));
      }
   }
}

}  // namespace Tarvex::System
