#include "tarvex/config/config_backend.h"

#include "tarvex/config/gzip_file.h"
#include "tarvex/core/constants.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/string_util.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/lib/file/file.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/path.h"

namespace Tarvex::Service {

using Platform::GetLastError;

namespace {

constexpr int32_t kDefaultBufferSize = 32768;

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

void FileConfigBackend::Open(Ref<Writer>& out) {
   RequireIdle();
   OpenReplacement();
   Ref<Writer> file;
   if (IsCompressed()) {
      file = new GzippedFileWriter(_replacement.GetPath());
   } else {
      System::GetSystemFactorySafe()->CreateFileWriter(_replacement.GetPath(), false, file);
   }
   Ref<BufferedWriter> buffered;
   CreateBufferedWriter(_bufferSize, file.Get(), buffered);
   _writer = buffered;
   out = _writer;
}

void FileConfigBackend::OpenReplacement() {
   // A link stays, and what it names is replaced.
   Platform::FileStatus status;
   std::string target = _dataPath;
   if (Platform::GetFileStatus(_dataPath, status, false) &&
       status.type == Platform::FileType::kLink && !Platform::ResolveFile(_dataPath, target)) {
      target = _dataPath;
   }
   _replaced.reset();
   if (Platform::GetFileStatus(target, status) || Platform::GetFileStatus(_path, status)) {
      if (status.type != Platform::FileType::kRegular) {
         throw InvalidArgumentException(target + " is not a regular file");
      }
      _replaced = status;
   }
   if (!_replacement.Open(target, _replaced ? 0600 : 0666, false)) {
      ThrowFileError(GetLastError(), "Failed to open write file", _replacement.GetPath());
   }
}

void FileConfigBackend::Commit() {
   _writer->Close();
   _writer.Reset();
   if ((_replaced && !Platform::CopyPermissions(*_replaced, _replacement.Get())) ||
       !_replacement.Commit()) {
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

void StringConfigBackend::Open(Ref<Writer>& out) {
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
