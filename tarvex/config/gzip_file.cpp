/*
 * Streams bytes to and from gzip files through zlib's gzFile. Both classes get their stream from
 * OpenGzip, which takes over an open descriptor, and both turn a failed zlib call into an
 * exception that names the path. An interrupted read or write is not an error: Read answers 0 and
 * Write tries again. Close clears _file before it calls gzclose, so a second Close or the
 * destructor finds nothing left to close.
 */
#include "tarvex/config/gzip_file.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "tarvex/core/exception.h"
#include "tarvex/core/string_util.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"

namespace Tarvex::Service {

namespace {

const char* ZlibErrorText(int code) {
   switch (code) {
      case Z_STREAM_END:
         return "Stream end";
      case Z_NEED_DICT:
         return "Need dict";
      case Z_STREAM_ERROR:
         return "Stream error";
      case Z_DATA_ERROR:
         return "Data error";
      case Z_MEM_ERROR:
         return "Memory error";
      case Z_BUF_ERROR:
         return "Buffer error";
      case Z_VERSION_ERROR:
         return "Version error";
      default:
         return "Unknown error";
   }
}

// Z_ERRNO means that a system call failed and errno has the reason, so the system's error is
// thrown. Other codes end up in the text, as in "Failed to read file a.gz Zlib error Data error".
[[noreturn]] void ThrowZlibError(const char* what, const std::string& path, int code) {
   const std::string message = StringUtil::StrCat(what, " ", path);
   if (code == Z_ERRNO) {
      throw SystemException(Platform::ErrorFromErrno(Platform::Errno::Last()), message);
   }
   throw FileIOException(path, StringUtil::StrCat(message, " Zlib error ", ZlibErrorText(code)));
}

int LastZlibError(gzFile file) {
   int code = Z_OK;
   gzerror(file, &code);
   return code;
}

bool IsInterrupted(int code) {
   return code == Z_ERRNO && (errno == EINTR || errno == EAGAIN);
}

gzFile OpenGzip(Platform::FileDescriptor file, const std::string& path, const char* mode,
                const char* failure) {
   if (!file) {
      throw SystemException(Platform::GetLastError(), StringUtil::StrCat(failure, " ", path));
   }
   const gzFile stream = gzdopen(file.Get(), mode);
   if (!stream) {
      // Without a stream there is nothing to ask for a code, so lack of memory is reported.
      ThrowZlibError(failure, path, Z_MEM_ERROR);
   }
   // From here on gzclose closes the descriptor, so it must have no second owner.
   file.Release();
   return stream;
}

}  // namespace

GzippedFileReader::GzippedFileReader(const std::string& path)
      : _path(path),
        _file(OpenGzip(Platform::OpenFile(path, Platform::kOpenRead, Platform::OpenAction::kOpen),
                       path, "rb", "Failed to open read file")) {}

int32_t GzippedFileReader::Read(char* buffer, int32_t length) {
   const int count = gzread(_file, buffer, std::max(length, 0));
   if (count > 0) {
      return count;
   }
   const int code = LastZlibError(_file);
   // A file that was cut off ends like a whole one, but for this code.
   if (count == 0 && code != Z_BUF_ERROR) {
      // -1 marks the end, while the 0 below only means that nothing came this time.
      return -1;
   }
   if (IsInterrupted(code)) {
      return 0;
   }
   ThrowZlibError("Failed to read file", _path, code);
}

void GzippedFileReader::Close() {
   if (const gzFile file = std::exchange(_file, nullptr)) {
      gzclose(file);
   }
}

GzippedFileWriter::GzippedFileWriter(Platform::FileDescriptor file, const std::string& path)
      : _path(path), _file(OpenGzip(std::move(file), path, "wb1", "Failed to open write file")) {}

GzippedFileWriter::~GzippedFileWriter() {
   if (_file) {
      gzclose(_file);
   }
}

void GzippedFileWriter::Write(const char* data, int32_t length) {
   while (length > 0) {
      const int count = gzwrite(_file, data, length);
      if (count > 0) {
         data += count;
         length -= count;
      } else if (const int code = LastZlibError(_file); !IsInterrupted(code)) {
         ThrowZlibError("Failed to write file", _path, code);
      }
   }
}

void GzippedFileWriter::Close() {
   if (const gzFile file = std::exchange(_file, nullptr)) {
      // gzclose writes what is still buffered and the gzip trailer, so a full disk may show up
      // only here.
      const int code = gzclose(file);
      if (code != Z_OK) {
         ThrowZlibError("Failed to close file", _path, code);
      }
   }
}

}  // namespace Tarvex::Service
