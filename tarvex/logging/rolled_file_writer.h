#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/reader_writer.h"
#include "tarvex/platform/file.h"

namespace Tarvex::System {

// The current file of a series. The lock that its roller holds on it ends with the descriptor.
class RolledFileWriter : public ObjectImpl, public virtual Writer {
public:
   RolledFileWriter(const std::string& path, Platform::FileDescriptor file);

   // All or nothing.
   void Write(const char* data, int32_t length) override;
   void Close() override { _file.Close(); }
   // For a process in a panic, which may have no heap: False in place of an exception, and what is
   // written can be found even if somebody has taken the file away.
   bool WriteInPanic(const char* data, int32_t length);

   const std::string& GetPath() const { return _path; }
   // Whether somebody has removed the file or moved it away: nobody would find what is written now.
   bool IsGone() const;

private:
   bool TryWrite(const char* data, int32_t length);

   const std::string _path;
   std::string _nativePath;
   Platform::FileDescriptor _file;
};

}  // namespace Tarvex::System
