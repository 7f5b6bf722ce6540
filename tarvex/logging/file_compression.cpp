#include "tarvex/logging/file_compression.h"

#include <zlib.h>

#include <memory>

#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/lib/file/file.h"
#include "tarvex/lib/file/file_io.h"
#include "tarvex/logging/background_jobs.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/unnamed_file.h"
#include "tarvex/system/clock.h"

namespace Tarvex::System {

namespace {

constexpr size_t kBufferSize = 48 * 1024;
constexpr int kGzipFormat = 31;  // window bits: a gzip header and trailer around the stream

using Buffer = std::unique_ptr<unsigned char[]>;

struct Deflater {
   ~Deflater() { deflateEnd(&stream); }
   z_stream stream{};
};

struct Inflater {
   ~Inflater() { inflateEnd(&stream); }
   z_stream stream{};
};

// Each body moves the data and answers what failed, nothing on success.
std::string GzipCompressFileData(FileIODescriptor* source, FileIODescriptor* destination,
                                 int32_t level) {
   if (level == -1) {
      level = 9;
   }
   if (level < 0 || level > 9) {
      return ASPrint("Invalid compression level %1, must be between 0 and 9\n", level);
   }
   Deflater deflater;
   z_stream& stream = deflater.stream;
   if (const int code =
             deflateInit2(&stream, level, Z_DEFLATED, kGzipFormat, 8, Z_DEFAULT_STRATEGY);
       code != Z_OK) {
      return ASPrint("Deflate init failed with error: %1, giving up on compression.", code);
   }
   const Buffer input(new unsigned char[kBufferSize]);
   const Buffer output(new unsigned char[kBufferSize]);
   int flush = Z_NO_FLUSH;
   while (flush != Z_FINISH) {
      if (AreBackgroundJobsStopped()) {
         return "The process ends, giving up on compression.";
      }
      size_t count = 0;
      const FileIOResult read = FileIO_Read(source, input.get(), kBufferSize, &count);
      if (read != FILEIO_SUCCESS && read != FILEIO_EOF) {
         return ASPrint("Failed to read data from file: %1, giving up on compression.",
                        static_cast<int>(read));
      }
      flush = count == 0 ? Z_FINISH : Z_NO_FLUSH;
      stream.next_in = input.get();
      stream.avail_in = static_cast<uInt>(count);
      do {
         stream.next_out = output.get();
         stream.avail_out = kBufferSize;
         deflate(&stream, flush);
         const FileIOResult written =
               FileIO_Write(destination, output.get(), kBufferSize - stream.avail_out, nullptr);
         if (written != FILEIO_SUCCESS) {
            return ASPrint("Failed to write to compressed file: %1, giving up on compression.",
                           static_cast<int>(written));
         }
      } while (stream.avail_out == 0);
   }
   return {};
}

std::string GzipDecompressFileData(FileIODescriptor* source, FileIODescriptor* destination) {
   Inflater inflater;
   z_stream& stream = inflater.stream;
   if (const int code = inflateInit2(&stream, kGzipFormat); code != Z_OK) {
      return ASPrint("Stream init failed: %1.", code);
   }
   const Buffer input(new unsigned char[kBufferSize]);
   const Buffer output(new unsigned char[kBufferSize]);
   int code = Z_OK;
   while (code != Z_STREAM_END) {
      size_t count = 0;
      const FileIOResult read = FileIO_Read(source, input.get(), kBufferSize, &count);
      if ((read != FILEIO_SUCCESS && read != FILEIO_EOF) || count == 0) {
         return ASPrint("Failed to read from file: %1.", static_cast<int>(read));
      }
      stream.next_in = input.get();
      stream.avail_in = static_cast<uInt>(count);
      do {
         stream.next_out = output.get();
         stream.avail_out = kBufferSize;
         code = inflate(&stream, Z_NO_FLUSH);
         // Without input left to go on with, it reports an empty turn; the next read brings more.
         if (code != Z_OK && code != Z_STREAM_END && code != Z_BUF_ERROR) {
            return ASPrint("Failed in zlib: %1.", code);
         }
         const FileIOResult written =
               FileIO_Write(destination, output.get(), kBufferSize - stream.avail_out, nullptr);
         if (written != FILEIO_SUCCESS) {
            return ASPrint("Failed to write to file: %1.", static_cast<int>(written));
         }
      } while (stream.avail_out == 0 && code != Z_STREAM_END);
   }
   return {};
}

template <typename Body>
std::string GzipProcessFile(const std::string& source, const std::string& destination,
                            const char* operation, Body body) {
   const int64_t start = GetMonotonicTime();
   constexpr const char* kCannotOpen = "Couldn't open %1 file %2 for %3: %4, giving up %3.\n";
   FileIODescriptor input;
   FileIODescriptor output;
   FileIO_Invalidate(&input);
   FileIO_Invalidate(&output);
   FileIOResult result = FileIO_Open(&input, source.c_str(), FILEIO_FLAG_READ, FILEIO_ACTION_OPEN);
   if (result != FILEIO_SUCCESS) {
      return ASPrint(kCannotOpen, "source", source, operation, static_cast<int>(result));
   }
   constexpr uint32_t kMode = 0600;  // until it is complete
   // Half a file would stand beside the whole one if the process ended now.
   Platform::FileDescriptor unnamed =
         Platform::CreateUnnamedFile(std::string(Platform::ParentPath(destination)), kMode);
   const bool isUnnamed = static_cast<bool>(unnamed);
   if (isUnnamed) {
      output.handle = unnamed.Release();
   } else {
      result = FileIOCreateRetry(&output, destination.c_str(), FILEIO_FLAG_WRITE,
                                 FILEIO_ACTION_CREATE_OR_TRUNCATE, kMode, 0);
   }
   if (result != FILEIO_SUCCESS) {
      FileIO_Close(&input);
      return ASPrint(kCannotOpen, "destination", destination, operation, static_cast<int>(result));
   }
   std::string text = body(&input, &output);
   FileIO_Close(&input);
   // Whoever may not read the one may not read the other. Some file systems have no permissions.
   Platform::CopyPermissions(source, output.handle);
   // On the disk before the source goes, so that a power cut does not take both.
   const bool synced =
         !text.empty() || (FileIO_Sync(&output) == FILEIO_SUCCESS &&
                           (!isUnnamed || Platform::NameFile(output.handle, destination)));
   if (FileIO_Close(&output) != FILEIO_SUCCESS || !synced) {
      const int32_t error = Platform::GetLastError();
      AppendToString(text, "Failed to cleanly close the destination file: %1 = %2\n", error,
                     SystemException(error).what());
   }
   if (!text.empty()) {
      if (!isUnnamed && File_Unlink(destination.c_str()) != 0) {
         AppendToString(text, "Failed to delete destination file during %1.\n", operation);
      }
   } else if (File_Unlink(source.c_str()) != 0) {
      AppendToString(text, "Failed to delete original file during %1.\n", operation);
   } else {
      AppendToString(text, "%1 of %2 to %3 took %4 ms\n", operation, source, destination,
                     (GetMonotonicTime() - start) / 1000);
   }
   return text;
}

}  // namespace

std::string CompressFile(const std::string& source, const std::string& destination, int32_t level) {
   return GzipProcessFile(source, destination, "compression",
                          [level](FileIODescriptor* input, FileIODescriptor* output) {
                             return GzipCompressFileData(input, output, level);
                          });
}

std::string DecompressFile(const std::string& source, const std::string& destination) {
   return GzipProcessFile(source, destination, "decompression", GzipDecompressFileData);
}

}  // namespace Tarvex::System
