#include "tarvex/logging/rolled_file_writer.h"

#include "tarvex/core/exception.h"
#include "tarvex/platform/error.h"

namespace Tarvex::System {

void RolledFileWriter::Write(const char* data, int32_t length) {
   size_t done = 0;
   if (length <= 0 || Platform::WriteFile(_file.Get(), data, length, done)) {
      return;
   }
   const SystemErrorCode error;
   if (done > 0) {
      // Better no line than half of one.
      const int64_t end = Platform::SeekFile(_file.Get(), 0, 2);
      Platform::TruncateFile(_file.Get(), end - static_cast<int64_t>(done));
   }
   throw SystemException(error);
}

bool RolledFileWriter::IsGone() const {
   Platform::FileStatus named, open;
   if (!Platform::GetFileStatus(_path, named)) {
      const int32_t error = Platform::GetLastError();
      return error == Platform::kErrorFileNotFound || error == Platform::kErrorPathNotFound;
   }
   return Platform::GetFileStatus(_file.Get(), open) &&
          (named.device != open.device || named.inode != open.inode);
}

}  // namespace Tarvex::System
