#pragma once

#include <zlib.h>

#include <string>

#include "tarvex/core/reader_writer.h"
#include "tarvex/platform/file.h"

namespace Tarvex::Service {

// Reads a gzip file; passes a plain one through.
class GzippedFileReader : public ObjectImpl, public virtual Reader {
public:
   explicit GzippedFileReader(const std::string& path);

   int32_t Read(char* buffer, int32_t length) override;
   void Close() override;

protected:
   ~GzippedFileReader() override { Close(); }

private:
   const std::string _path;
   gzFile _file;
};

// Writes an empty file, of which errors tell the name. Close completes it; one that is only
// destroyed may lack its end.
class GzippedFileWriter : public ObjectImpl, public virtual Writer {
public:
   GzippedFileWriter(Platform::FileDescriptor file, const std::string& path);

   void Write(const char* data, int32_t length) override;
   void Close() override;

protected:
   ~GzippedFileWriter() override;

private:
   const std::string _path;
   gzFile _file;
};

}  // namespace Tarvex::Service
