/*
 * Builds errors that carry a message and the stack of the place where they were made, and turns
 * system error numbers into such errors. The Throwable constructors that take a message capture
 * the stack, so derived classes need not; copying takes over the stack already there. The last
 * system error belongs to the calling thread and later calls may replace it, so it is read first
 * or protected by a scope.
 */
#include "tarvex/core/exception.h"

#include <atomic>

#include "tarvex/core/logger.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/core/type_name.h"
#include "tarvex/platform/error.h"

namespace Tarvex {

Throwable::Throwable(const char* message) : _message(message ? message : "") {
   CaptureBacktrace();
}

Throwable::Throwable(const std::string& message) : _message(message) {
   CaptureBacktrace();
}

Throwable::Throwable(std::string&& message) : _message(std::move(message)) {
   CaptureBacktrace();
}

Throwable::Throwable(const Throwable&) = default;
Throwable& Throwable::operator=(const Throwable&) = default;
Throwable::~Throwable() = default;

void Throwable::CaptureBacktrace() {
   // An exception that escaped from here would replace the error being made, so after a failed
   // capture that error goes on without a stack.
   try {
      System::GetSystemFactorySafe()->CreateQuickBacktrace(_backtrace);
   } catch (...) {  // no memory, say: the error itself matters more
   }
}

const char* Throwable::what() const noexcept {
   return _message.c_str();
}

System::Backtrace* Throwable::GetBacktrace() const {
   return _backtrace.Get();
}

void Throwable::Dump() const {
   // typeid on the dereferenced object names the concrete class, even when the call comes through
   // a Throwable reference.
   Service::LogDefault(Service::Logger::kError, "\n\nException: %1\nType: %2\nBacktrace:\n%3",
                       _message, GetTypeName(typeid(*this)), _backtrace);
}

std::string Throwable::Where() const {
   std::string text;
   if (_backtrace) {
      _backtrace->Format(text, 1, 0, _backtrace->GetStacktrace().GetNumStackFrames(), 0);
   }
   return text;
}

TypeMismatchException::TypeMismatchException(const std::type_info& expected,
                                             const std::type_info& found)
      : Exception("Type Mismatch: expected: " + GetTypeName(expected) +
                  ", found: " + GetTypeName(found)) {}

void ThrowTypeMismatchException(const std::type_info& expected, const std::type_info& found) {
   throw TypeMismatchException(expected, found);
}

SystemErrorCode::SystemErrorCode() : _value(Platform::GetLastError()) {}

namespace {

std::string SystemText(int32_t code) {
   std::string text = Platform::ErrorText(code);
   if (text.empty()) {
      // Stands in when the platform has no text for the number: 300 reads "Unknown error 300
      // (0x12c)".
      text = ASPrint("Unknown error %1 (0x%2)\n", code, PrintFormatter(code, "%x"));
   }
   return text;
}

}  // namespace

SystemException::SystemException(SystemErrorCode code) : SystemException(code.Value()) {}

SystemException::SystemException(int32_t code) : SystemException(code, SystemText(code)) {}

// The other constructors end here, so the hint for connection errors is added in one place, after
// a caller's own text, too.
SystemException::SystemException(int32_t code, const std::string& message)
      : Exception(message + StringUtil::GetDetailedMessageFromAsioErrorCode(code)),
        _errorId(code) {}

void ThrowOutOfMemorySystemError() {
   throw SystemException(Platform::kErrorOutOfMemory);
}

const char* StringUtil::GetDetailedMessageFromAsioErrorCode(int32_t code) {
   // Library 20 (TLS), reason 219: the stream ended without a closing notification.
   constexpr int32_t kTlsShortRead = 335544539;
   // The TLS number is the library times 2^24 plus the reason: 20 * 16777216 + 219 = 335544539.
   switch (code) {
      case Platform::kErrorBrokenPipe:
         return ": The communication pipe/socket is explicitly closed by the remote service.";
      case Platform::kErrorConnectionReset:
         return ": The connection is terminated by the remote end with a reset packet. Usually, "
                "this is "
                "a sign of a network problem,  timeout, or service overload.";
      case Platform::kErrorConnectionRefused:
         return ": The remote service is not running, OR is overloaded, OR a firewall is rejecting "
                "connections.";
      case kTlsShortRead:
         return ": The connection was closed by the remote end during handshake.";
      default:
         return "";
   }
}

namespace System {

SystemErrorProtector::SystemErrorProtector() : _error(Platform::GetLastError()) {}

// Runs also when an exception leaves the scope, so the saved error is restored on that way out,
// too.
SystemErrorProtector::~SystemErrorProtector() {
   Platform::SetLastError(_error);
}

bool SetTimerResolution(int32_t periodMs) {
   static std::atomic<int32_t> period{0};
   // A period outside the range counts as giving up: 15 is stored and returns true, 16 stores 0
   // and returns false.
   period = periodMs >= 1 && periodMs <= 15 ? periodMs : 0;
   return period != 0;
}

}  // namespace System

void System::ThrowLastSystemError() {
   // The number is read while the argument is made, before the exception builds its text and
   // captures its stack.
   throw SystemException(SystemErrorCode());
}

}  // namespace Tarvex
