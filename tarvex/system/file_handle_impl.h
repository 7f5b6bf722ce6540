#pragma once

#include "tarvex/lib/file/file_io.h"
#include "tarvex/system/file.h"

namespace Tarvex::System {

class FileHandleImpl : public ObjectImpl, public virtual FileHandle {
public:
   explicit FileHandleImpl(const std::string& path);
   // Nobody can close the file any more: without this it and its lock would stay for ever.
   ~FileHandleImpl() override { FileIO_Close(&_descriptor); }

   void Open(int32_t action, int32_t flags) override;
   int32_t Close() override;
   bool IsOpen() override;
   int64_t Read(void* buffer, uint64_t length) override;
   int64_t Write(const void* data, uint64_t length) override;
   bool Sync() override;
   int64_t Seek(int64_t offset, int32_t whence) override;
   int64_t GetSize() override;
   bool Truncate(int64_t length) override;

private:
   FileIODescriptor _descriptor;
   const std::string _path;
};

}  // namespace Tarvex::System
