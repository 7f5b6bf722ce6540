#include "tarvex/config/config_backend.h"

#include <utility>

#include "tarvex/config/gzip_file.h"
#include "tarvex/core/constants.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/string_util.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/lib/file/file.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/path.h"
#include "tarvex/system/file_stream.h"

namespace Tarvex::Service {

using Platform::GetLastError;

namespace {

constexpr int32_t kDefaultBufferSize = 32768;

// Writes to an open file that belongs to somebody else.
class FileConfigWriter : public System::FileWriterBase {
public:
   explicit FileConfigWriter(Platform::FileDescriptor file)
         : System::FileWriterBase(std::move(file)) {}

   void Close() override {
      if (!_file.Close()) {
         throw SystemException();
      }
   }
};

[[noreturn]] void ThrowFileError(int32_t error, const char* what, const std::string& path) {
   throw SystemException(error,
                         StringUtil::StrCat(what, " ", path, " : ", Platform::ErrorText(error)));
}

std::string DataPath(const std::string& fileName, const std::string& path, uint32_t flags) {
   if (!(flags & FileConfigBackend::kCompressed)) {
      return path;
   }
   if (fileName.find(kGzipExtension) != std::string::npos) {
      throw InvalidArgumentException("fileName (" + fileName + ") contains .gz extension");
   }
   return path + std::string(kGzipExtension);
}

}  // namespace

FileConfigBackend::FileConfigBackend(const std::string& fileName, int32_t bufferSize,
                                     uint32_t flags)
      : _path(Platform::AbsolutePath(fileName)),
        _dataPath(DataPath(fileName, _path, flags)),
        _bufferSize(bufferSize < 0 ? kDefaultBufferSize : bufferSize),
        _flags(flags) {}

void FileConfigBackend::RequireIdle() const {
   if (_reader || _writer) {
      throw InProgressException();
   }
}

void FileConfigBackend::Open(Ref<Reader>& out) {
   RequireIdle();
   if (!IsCompressed()) {
      try {
         System::GetSystemFactorySafe()->CreateFileReader(_path, _reader);
      } catch (const SystemException& error) {
         ThrowFileError(error.ErrorId(), "Failed to open read file", _path);
      }
   } else {
      const bool isCompressed = File_Exists(_dataPath.c_str());
      if (!isCompressed && !File_Exists(_path.c_str())) {
         throw SystemException(GetLastError(), "Failed to open read file " + _path);
      }
      _reader = new GzippedFileReader(isCompressed ? _dataPath : _path);
      _readPlainFile = !isCompressed;
   }
   out = _reader;
}

void FileConfigBackend::Open(Ref<Writer>& out, const Platform::Deadline& deadline) {
   RequireIdle();
   OpenReplacement(deadline);
   Platform::FileDescriptor copy = Platform::DuplicateFile(_replacement.Get());
   if (!copy) {
      ThrowFileError(GetLastError(), "Failed to open write file", _replacement.GetPath());
   }
   Ref<Writer> file;
   if (IsCompressed()) {
      file = new GzippedFileWriter(std::move(copy), _replacement.GetPath());
   } else {
      file = new FileConfigWriter(std::move(copy));
   }
   Ref<BufferedWriter> buffered;
   CreateBufferedWriter(_bufferSize, file.Get(), buffered);
   _writer = buffered;
   out = _writer;
}

void FileConfigBackend::OpenReplacement(const Platform::Deadline& deadline) {
   // A link stays, and what it names is replaced.
   Platform::FileStatus status;
   _target = _dataPath;
   if (Platform::GetFileStatus(_dataPath, status, false) &&
       status.type == Platform::FileType::kLink && !Platform::ResolveFile(_dataPath, _target)) {
      _target = _dataPath;
   }
   const bool isNew =
         !Platform::GetFileStatus(_target, status) && !Platform::GetFileStatus(_path, status);
   if (!isNew && status.type != Platform::FileType::kRegular) {
      throw InvalidArgumentException(_target + " is not a regular file");
   }
   if (!_replacement.Open(_target, isNew ? 0666 : 0600, deadline)) {
      ThrowFileError(GetLastError(), "Failed to open write file", _replacement.GetPath());
   }
}

// Those that the old file has by now, or the plain one before it is compressed for the first time.
bool FileConfigBackend::TakeOverPermissions() {
   for (const std::string& old : {_target, _path}) {
      if (Platform::CopyPermissions(old, _replacement.Get())) {
         return true;
      }
      if (GetLastError() != Platform::kErrorFileNotFound) {
         return false;
      }
   }
   return true;
}

void FileConfigBackend::Commit() {
   _writer->Close();
   _writer.Reset();
   if (!TakeOverPermissions() || !_replacement.Commit()) {
      throw SystemException(GetLastError(), StringUtil::StrCat("Failed to replace ", _dataPath,
                                                               " with ", _replacement.GetPath()));
   }
   if (_readPlainFile) {
      File_Unlink(_path.c_str());
      _readPlainFile = false;
   }
}

void FileConfigBackend::Close() {
   _reader.Reset();
   _writer.Reset();
   _replacement.Abandon();
}

void StringConfigBackend::RequireIdle() const {
   if (_reader || _writer) {
      throw InProgressException();
   }
}

void StringConfigBackend::Open(Ref<Reader>& out) {
   RequireIdle();
   Ref<StringReader> reader;
   CreateStringReader(*_text, reader);
   _reader = reader;
   out = _reader;
}

void StringConfigBackend::Open(Ref<Writer>& out, const Platform::Deadline&) {
   RequireIdle();
   _writer = CreateStringWriter();
   out = _writer;
}

void StringConfigBackend::Commit() {
   *_text = _writer->GetString();
   _writer.Reset();
}

void StringConfigBackend::Close() {
   _reader.Reset();
   _writer.Reset();
}

}  // namespace Tarvex::Service
