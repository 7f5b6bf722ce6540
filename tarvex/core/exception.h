#pragma once

#include <cstdint>
#include <exception>
#include <string>
#include <typeinfo>

#include "tarvex/core/backtrace.h"

namespace Tarvex {

// The root of all errors that the library throws: a message and the call stack of the place where
// the error was made. Copies share the stack.
class TARVEX_API Throwable : public std::exception {
public:
   explicit Throwable(const char* message);
   explicit Throwable(const std::string& message);
   explicit Throwable(std::string&& message);
   ~Throwable() override;

   const char* what() const noexcept override;
   // Null when the stack could not be captured. No reference is added.
   virtual System::Backtrace* GetBacktrace() const;
   // Logs the message, the type and the stack at level error.
   virtual void Dump() const;
   virtual std::string Where() const;

protected:
   Throwable(const Throwable& other);
   Throwable& operator=(const Throwable& other);

private:
   void CaptureBacktrace();

   std::string _message;
   Ref<System::Backtrace> _backtrace;
};

// What can be handed from one thread to another: Clone makes a copy of the same class that the
// caller owns, Throw throws one, so that handlers of the concrete class catch it.
class TARVEX_API Exception : public Throwable {
public:
   explicit Exception(const char* message) : Throwable(message) {}
   explicit Exception(const std::string& message) : Throwable(message) {}
   Exception(const Exception&) = default;

   virtual Exception* Clone() const { return new Exception(*this); }
   [[noreturn]] virtual void Throw() const { throw Exception(*this); }
};

// The part that every class of the family repeats.
#define TARVEX_EXCEPTION_COPIES(Name)         \
   Name* Clone() const override {             \
      return new Name(*this);                 \
   }                                          \
   [[noreturn]] void Throw() const override { \
      throw Name(*this);                      \
   }

// A member of the family that only carries a message; made without one, it uses the default text.
#define TARVEX_EXCEPTION(Name, Base, defaultMessage)                         \
   class TARVEX_API Name : public Base {                                     \
   public:                                                                   \
      explicit Name(const char* message = defaultMessage) : Base(message) {} \
      explicit Name(const std::string& message) : Base(message) {}           \
      Name(const Name&) = default;                                           \
      TARVEX_EXCEPTION_COPIES(Name)                                          \
   }

TARVEX_EXCEPTION(InvalidArgumentException, Exception, "Invalid argument");
TARVEX_EXCEPTION(InvalidStateException, Exception, "Invalid state");
TARVEX_EXCEPTION(NotFoundException, Exception, "Not Found");
TARVEX_EXCEPTION(AlreadyExistsException, Exception, "Already Exists");
TARVEX_EXCEPTION(AlreadyInitializedException, Exception, "Already initialized");
TARVEX_EXCEPTION(NotInitializedException, Exception, "Not initialized");
TARVEX_EXCEPTION(NotSupportedException, Exception, "Not Supported");
TARVEX_EXCEPTION(NotAvailableException, Exception,
                 "The object/data is not available at the moment");
TARVEX_EXCEPTION(InProgressException, Exception, "Operation is already in progress");
TARVEX_EXCEPTION(CanceledException, Exception, "Operation was canceled");
TARVEX_EXCEPTION(IOException, Exception, "IO error");
TARVEX_EXCEPTION(ResourceInUseException, Exception, "Resource in use");
TARVEX_EXCEPTION(InternalErrorException, Exception, "Internal error");
TARVEX_EXCEPTION(WrongThreadException, Exception, "Wrong Thread");
TARVEX_EXCEPTION(TicketExpiredException, Exception, "");
TARVEX_EXCEPTION(NumberFormatException, Exception, "Error formatting number");
TARVEX_EXCEPTION(NumberRangeException, NumberFormatException, "Number range exception");
TARVEX_EXCEPTION(Base64FormatException, Exception, "Invalid base64-encoded string");
TARVEX_EXCEPTION(DateTimeFormatException, Exception, "Error formatting DateTime");
TARVEX_EXCEPTION(FileFormatException, Exception, "File Format Exception");

// Reads "Operation timed out", or that and a detail.
class TARVEX_API TimeoutException : public Exception {
public:
   struct CompleteMessage {
      std::string text;
   };

   TimeoutException() : Exception("Operation timed out") {}
   explicit TimeoutException(const std::string& detail)
         : Exception("Operation timed out: " + detail) {}
   explicit TimeoutException(const CompleteMessage& message) : Exception(message.text) {}
   TimeoutException(const TimeoutException&) = default;
   TARVEX_EXCEPTION_COPIES(TimeoutException)
};

class TARVEX_API TypeMismatchException : public Exception {
public:
   TypeMismatchException(const std::type_info& expected, const std::type_info& found);
   TypeMismatchException(const TypeMismatchException&) = default;
   TARVEX_EXCEPTION_COPIES(TypeMismatchException)
};

[[noreturn]] TARVEX_API void ThrowTypeMismatchException(const std::type_info& expected,
                                                        const std::type_info& found);

// A system error number. Made without one, it takes the calling thread's last system error.
class TARVEX_API SystemErrorCode {
public:
   SystemErrorCode();
   explicit SystemErrorCode(int32_t value) : _value(value) {}
   int32_t Value() const { return _value; }

private:
   int32_t _value;
};

// An error of the operating system, by its number in the service model (platform/error.h).
class TARVEX_API SystemException : public Exception {
public:
   explicit SystemException(SystemErrorCode code = SystemErrorCode());
   explicit SystemException(int32_t code);
   // Uses the given text in place of the system's.
   SystemException(int32_t code, const std::string& message);
   SystemException(const SystemException&) = default;
   TARVEX_EXCEPTION_COPIES(SystemException)

   int32_t ErrorId() const { return _errorId; }

private:
   int32_t _errorId;
};

// Out of memory in a library that reports it by a result.
[[noreturn]] TARVEX_API void ThrowOutOfMemorySystemError();

// An error with one file: reads "path : reason".
class TARVEX_API FileIOException : public Exception {
public:
   FileIOException(const std::string& path, const std::string& reason)
         : Exception(path + " : " + reason), _path(path), _reason(reason) {}
   FileIOException(const FileIOException&) = default;
   TARVEX_EXCEPTION_COPIES(FileIOException)

   const std::string& GetPath() const { return _path; }
   const std::string& GetReason() const { return _reason; }

private:
   std::string _path;
   std::string _reason;
};

#define TARVEX_FILE_EXCEPTION(Name, reasonText)                                     \
   class TARVEX_API Name : public FileIOException {                                 \
   public:                                                                          \
      explicit Name(const std::string& path) : FileIOException(path, reasonText) {} \
      Name(const Name&) = default;                                                  \
      TARVEX_EXCEPTION_COPIES(Name)                                                 \
   }

TARVEX_FILE_EXCEPTION(FileIOAlreadyExistsException, "File already exists ");
TARVEX_FILE_EXCEPTION(FileIOLockFailedException, "Failed to lock file ");
TARVEX_FILE_EXCEPTION(FileIONotFoundException, "Could not find file ");
TARVEX_FILE_EXCEPTION(FileIOPermissionDeniedException, "Permission denied for file ");
TARVEX_FILE_EXCEPTION(FileIONoSpaceException, "No space left ");

namespace StringUtil {

// What an error number of a connection usually means, as a suffix for its message; empty for
// others.
TARVEX_API const char* GetDetailedMessageFromAsioErrorCode(int32_t code);

}  // namespace StringUtil

namespace System {

// Keeps the calling thread's last system error as it is while the scope logs or formats.
class TARVEX_API SystemErrorProtector {
public:
   SystemErrorProtector();
   ~SystemErrorProtector();
   SystemErrorProtector(const SystemErrorProtector&) = delete;
   SystemErrorProtector& operator=(const SystemErrorProtector&) = delete;

private:
   int32_t _error;
};

// Asks for a timer period from 1 to 15 ms; 0 or another value gives up the one asked for before.
// Timers of this system are precise without it, so it only remembers the period. Returns whether
// one is active.
TARVEX_API bool SetTimerResolution(int32_t periodMs);

}  // namespace System

namespace System {

// Throws SystemException for the calling thread's last system error.
[[noreturn]] TARVEX_API void ThrowLastSystemError();

}  // namespace System

}  // namespace Tarvex
