#include "tarvex/system/file_handle_impl.h"

namespace Tarvex::System {

int32_t ThrowFileIOException(int32_t result, const std::string& path) {
   switch (result) {
      case FILEIO_SUCCESS:
      case FILEIO_EOF:
         return result;
      case FILEIO_ERROR:
         throw SystemException();
      case FILEIO_EXISTS:
         throw FileIOAlreadyExistsException(path);
      case FILEIO_LOCK_FAILED:
         throw FileIOLockFailedException(path);
      case FILEIO_NOT_FOUND:
         throw FileIONotFoundException(path);
      case FILEIO_NO_PERMISSION:
         throw FileIOPermissionDeniedException(path);
      case FILEIO_NO_SPACE:
         throw FileIONoSpaceException(path);
      default:
         throw FileIOException(path, "Unkown file io error");
   }
}

FileHandleImpl::FileHandleImpl(const std::string& path) : _path(path) {
   FileIO_Invalidate(&_descriptor);
}

void FileHandleImpl::Open(int32_t action, int32_t flags) {
   constexpr FileIOOpenAction kActions[] = {
         FILEIO_ACTION_OPEN,       FILEIO_ACTION_OPEN_TRUNCATE,      FILEIO_ACTION_OPEN_OR_CREATE,
         FILEIO_ACTION_CREATE_NEW, FILEIO_ACTION_CREATE_OR_TRUNCATE, FILEIO_ACTION_OPEN};
   if (action < 0 || action >= static_cast<int32_t>(std::size(kActions))) {
      throw InvalidArgumentException();
   }
   if (IsOpen()) {
      throw InvalidStateException();  // the open file would be lost
   }
   ThrowFileIOException(FileIO_Open(&_descriptor, _path.c_str(), flags, kActions[action]), _path);
}

int32_t FileHandleImpl::Close() {
   return FileIO_Close(&_descriptor) == FILEIO_SUCCESS ? 0 : 1;
}

bool FileHandleImpl::IsOpen() {
   return FileIO_IsValid(&_descriptor);
}

int64_t FileHandleImpl::Read(void* buffer, uint64_t length) {
   size_t done = 0;
   ThrowFileIOException(FileIO_Read(&_descriptor, buffer, length, &done), _path);
   return static_cast<int64_t>(done);
}

int64_t FileHandleImpl::Write(const void* data, uint64_t length) {
   size_t done = 0;
   ThrowFileIOException(FileIO_Write(&_descriptor, data, length, &done), _path);
   return static_cast<int64_t>(done);
}

bool FileHandleImpl::Sync() {
   return FileIO_Sync(&_descriptor) == FILEIO_SUCCESS;
}

int64_t FileHandleImpl::Seek(int64_t offset, int32_t whence) {
   const int64_t position = FileIO_Seek(&_descriptor, offset, whence == 3 ? 0 : whence);
   if (position < 0) {
      throw SystemException();
   }
   return position;
}

int64_t FileHandleImpl::GetSize() {
   const int64_t size = FileIO_GetSize(&_descriptor);
   if (size < 0) {
      throw SystemException();
   }
   return size;
}

bool FileHandleImpl::Truncate(int64_t length) {
   return FileIO_Truncate(&_descriptor, length);
}

}  // namespace Tarvex::System
