/*
 * Writes whole texts to one open log file and tells whether its path still leads to it. Normal and
 * panic writes share TryWrite, which takes back a partial write; they differ in how they report a
 * failure.
 */
#include "tarvex/logging/rolled_file_writer.h"

#include "tarvex/core/exception.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/lost_file.h"
#include "tarvex/platform/path.h"

namespace Tarvex::System {

RolledFileWriter::RolledFileWriter(const std::string& path, Platform::FileDescriptor file)
      : _path(path), _file(std::move(file)) {
   // Converted ahead of time, so that WriteInPanic needs no memory for it.
   Platform::ToNativePath(path, _nativePath);
}

bool RolledFileWriter::TryWrite(const char* data, int32_t length) {
   size_t done = 0;
   if (length <= 0 || Platform::WriteFile(_file.Get(), data, length, done)) {
      return true;
   }
   // Kept now, since the seek and the truncation could set another error.
   const int32_t error = Platform::GetLastError();
   if (done > 0) {
      // Better no line than half of one.
      const int64_t end = Platform::SeekFile(_file.Get(), 0, 2);
      // If 300 of 1000 bytes went in and the file now ends at 5300, it is cut back to 5000.
      Platform::TruncateFile(_file.Get(), end - static_cast<int64_t>(done));
   }
   return Platform::Fail(error);
}

void RolledFileWriter::Write(const char* data, int32_t length) {
   if (!TryWrite(data, length)) {
      throw SystemException();
   }
}

bool RolledFileWriter::WriteInPanic(const char* data, int32_t length) {
   Platform::ReplaceLostFile(_file.Get(), _nativePath.c_str());
   return TryWrite(data, length);
}

bool RolledFileWriter::IsGone() const {
   Platform::FileStatus named, open;
   if (!Platform::GetFileStatus(_path, named)) {
      // Other errors do not prove that the file is gone.
      const int32_t error = Platform::GetLastError();
      return error == Platform::kErrorFileNotFound || error == Platform::kErrorPathNotFound;
   }
   // A different file may have taken the name since.
   return Platform::GetFileStatus(_file.Get(), open) &&
          (named.device != open.device || named.inode != open.inode);
}

}  // namespace Tarvex::System
