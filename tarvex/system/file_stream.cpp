/*
 * Opens files and the standard streams, and moves bytes between them and the caller's buffers. The
 * constructors open or check a descriptor before handing it to the base class, so a reader or
 * writer that exists started with an open one. Failures of the system are thrown as
 * SystemException; those from opening a path carry the path and the error text.
 */
#include "tarvex/system/file_stream.h"

#include <charconv>

#include "tarvex/core/exception.h"
#include "tarvex/platform/error.h"

namespace Tarvex::System {

namespace {

Platform::FileDescriptor StandardStream(int descriptor) {
   Platform::FileStatus status;
   // Asking for the status shows whether the descriptor is open at all; a process can be started
   // without it.
   if (!Platform::GetFileStatus(descriptor, status)) {
      throw SystemException();
   }
   return Platform::FileDescriptor(descriptor);
}

[[noreturn]] void ThrowOpenError(const std::string& path) {
   // Read first, before building the message can change it.
   const int32_t error = Platform::GetLastError();
   throw SystemException(error, path + " : " + Platform::ErrorText(error));
}

Platform::FileDescriptor OpenForReading(const std::string& path) {
   Platform::FileDescriptor file =
         Platform::OpenFile(path, Platform::kOpenRead, Platform::OpenAction::kOpen);
   if (!file) {
      if (Platform::GetLastError() == Platform::kErrorFileNotFound) {
         throw FileIONotFoundException(path);
      }
      ThrowOpenError(path);
   }
   return file;
}

Platform::FileDescriptor OpenForWriting(const std::string& path, uint32_t mode, bool append) {
   const uint32_t flags =
         Platform::kOpenShared | Platform::kOpenWrite | (append ? Platform::kOpenAppend : 0u);
   Platform::FileDescriptor file = Platform::OpenFile(
         path, flags,
         append ? Platform::OpenAction::kOpenOrCreate : Platform::OpenAction::kCreateOrTruncate,
         mode);
   if (!file) {
      ThrowOpenError(path);
   }
   return file;
}

}  // namespace

uint32_t ParseFileMode(const std::string& text, uint32_t defaultMode) {
   uint32_t mode = defaultMode;
   const char* end = text.data() + text.size();
   if (!text.empty()) {
      const auto result = std::from_chars(text.data(), end, mode, 8);
      // The whole text must be octal digits and at most 0777: 644 gives 420 in decimal, while 64x
      // stops early, 8 has no octal digit and 1777 is too large.
      if (result.ec != std::errc() || result.ptr != end || mode > 0777) {
         throw InvalidArgumentException("Invalid file mode: " + text);
      }
   }
   return mode;
}

int32_t FileReaderBase::Read(char* buffer, int32_t length) {
   size_t done = 0;
   if (!Platform::ReadSome(_file.Get(), buffer, length < 0 ? 0 : length, done)) {
      throw SystemException();
   }
   // May be less than length. No bytes means the end and becomes -1, so 0 is never returned.
   return done == 0 ? -1 : static_cast<int32_t>(done);
}

void FileWriterBase::Write(const char* data, int32_t length) {
   size_t done = 0;
   // A length of zero or less writes nothing and is no error.
   if (length > 0 && !Platform::WriteFile(_file.Get(), data, length, done)) {
      throw SystemException();
   }
}

ConsoleReaderWin32::ConsoleReaderWin32() : FileReaderBase(StandardStream(0)) {}
ConsoleWriterWin32::ConsoleWriterWin32() : ConsoleWriterWin32(1) {}
ConsoleWriterWin32::ConsoleWriterWin32(int descriptor)
      : FileWriterBase(StandardStream(descriptor)) {}
ErrorWriterWin32::ErrorWriterWin32() : ConsoleWriterWin32(2) {}

FileReaderWin32::FileReaderWin32(const std::string& path) : FileReaderBase(OpenForReading(path)) {}

// The mode is parsed before the file is opened, so a bad one throws without emptying an existing
// file.
FileWriterWin32::FileWriterWin32(const std::string& path, const std::string& mode, bool append)
      : FileWriterBase(OpenForWriting(path, ParseFileMode(mode, 0666), append)) {}

void FileWriterWin32::Close() {
   if (_file && !_file.Close()) {
      throw SystemException();
   }
}

}  // namespace Tarvex::System
