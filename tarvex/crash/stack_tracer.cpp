/*
 * Writes a line when a scope is entered and one when it is left, through one logger for the whole
 * process. Each tracer takes its own reference to that logger on construction and uses it again on
 * destruction, so an exit is still logged after tracing was switched off. The indent comes from a
 * depth kept for each thread.
 */
#include "tarvex/crash/stack_tracer.h"

#include "tarvex/system/clock.h"
#include "tarvex/system/thread.h"

namespace Tarvex::Service {

namespace {

constinit StaticAtomicRef<Logger> tracingLogger;

// The scopes that the thread is in.
constinit thread_local uint64_t ownDepth __attribute__((tls_model("initial-exec"))) = 0;

}  // namespace

void StackTracer::CreateLogger() {
   if (!tracingLogger.Read()) {
      tracingLogger.SetIfEmpty(Service::CreateLogger("StackTracer").Get());
   }
}

void StackTracer::DestroyLogger() {
   tracingLogger.Write(nullptr);
}

void EnableStackTracing() {
   StackTracer::CreateLogger();
}

void DisableStackTracing() {
   StackTracer::DestroyLogger();
}

StackTracer::StackTracer(const char* name) : _logger(tracingLogger.Read()) {
   if (_logger) {
      _threadId = System::GetThreadId();
      _startTime = System::GetMonotonicTime();
      _name = name;
      // The depth goes up after its value is passed and down before the exit uses it, so both
      // lines of a scope get the same indent, 0 for the outermost.
      StartLog(_logger.Get(), ownDepth++);
   }
}

StackTracer::~StackTracer() {
   // At 0 the unsigned depth would wrap round and ask for an indent of enormous length.
   if (_logger) {
      if (ownDepth > 0) {  // copies leave more scopes than were entered
         --ownDepth;
      }
      EndLog(_logger.Get(), ownDepth);
   }
}

void StackTracer::StartLog(Logger* logger, uint64_t depth) const {
   if (logger->IsLevel(Logger::kInfo)) {
      LogTo(logger, Logger::kInfo, "[%1]%2 Enter %3", _threadId, std::string(depth, ' '), _name);
   }
}

void StackTracer::EndLog(Logger* logger, uint64_t depth) const {
   if (logger->IsLevel(Logger::kInfo)) {
      const int64_t milliseconds = (System::GetMonotonicTime() - _startTime) / 1000;
      LogTo(logger, Logger::kInfo, "[%1]%2 Exit %3 (%4 ms)", _threadId, std::string(depth, ' '),
            _name, milliseconds);
   }
}

}  // namespace Tarvex::Service
