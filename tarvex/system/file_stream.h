#pragma once

#include <string>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/reader_writer.h"
#include "tarvex/platform/file.h"

// Readers and writers over open files. Nothing is kept here: what Write has returned from is with
// the system. Callers that share one take its lock; the calls themselves don't.
namespace Tarvex::System {

class FileReaderBase : public LockableObjectImpl, public virtual Reader {
public:
   int32_t Read(char* buffer, int32_t length) override;

protected:
   explicit FileReaderBase(Platform::FileDescriptor file) : _file(std::move(file)) {}

   Platform::FileDescriptor _file;
};

class FileWriterBase : public LockableObjectImpl, public virtual Writer {
public:
   void Write(const char* data, int32_t length) override;

protected:
   explicit FileWriterBase(Platform::FileDescriptor file) : _file(std::move(file)) {}

   Platform::FileDescriptor _file;
};

// The standard streams belong to the process: these never close them.
class ConsoleReaderWin32 : public FileReaderBase {
public:
   ConsoleReaderWin32();
   void Close() override {}

protected:
   ~ConsoleReaderWin32() override { _file.Release(); }
};

class ConsoleWriterWin32 : public FileWriterBase {
public:
   ConsoleWriterWin32();
   void Close() override {}

protected:
   explicit ConsoleWriterWin32(int descriptor);
   ~ConsoleWriterWin32() override { _file.Release(); }
};

// The standard error stream.
class ErrorWriterWin32 : public ConsoleWriterWin32 {
public:
   ErrorWriterWin32();
};

// An existing file. FileIONotFoundException when there is none.
class FileReaderWin32 : public FileReaderBase {
public:
   explicit FileReaderWin32(const std::string& path);
   void Close() override { _file.Close(); }
};

// A file that is made when missing, and emptied unless appended to. The mode of a new file is octal
// text, empty for the usual one.
class FileWriterWin32 : public FileWriterBase {
public:
   FileWriterWin32(const std::string& path, const std::string& mode, bool append);
   // Throws when the system reports that earlier writes were lost.
   void Close() override;
};

// Permission bits from octal text; the default for an empty one. InvalidArgumentException for
// others.
uint32_t ParseFileMode(const std::string& text, uint32_t defaultMode);

}  // namespace Tarvex::System
