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
   OpenTemporaryFile();
   Ref<Writer> file;
   if (IsCompressed()) {
      file = new GzippedFileWriter(_temporaryPath);
   } else {
      System::GetSystemFactorySafe()->CreateFileWriter(_temporaryPath, false, file);
   }
   Ref<BufferedWriter> buffered;
   CreateBufferedWriter(_bufferSize, file.Get(), buffered);
   _writer = buffered;
   out = _writer;
}

void FileConfigBackend::OpenTemporaryFile() {
   // A link stays, and what it names is replaced.
   Platform::FileStatus status;
   _target = _dataPath;
   if (Platform::GetFileStatus(_dataPath, status, false) &&
       status.type == Platform::FileType::kLink && !Platform::ResolveFile(_dataPath, _target)) {
      _target = _dataPath;
   }
   _temporaryPath = _target + ".tmp";
   const bool replaces =
         Platform::GetFileStatus(_target, status) || Platform::GetFileStatus(_path, status);
   if (replaces && status.type != Platform::FileType::kRegular) {
      throw InvalidArgumentException(_target + " is not a regular file");
   }
   const auto check = [this](bool succeeded) {
      if (!succeeded) {
         ThrowFileError(GetLastError(), "Failed to open write file", _temporaryPath);
      }
   };
   Platform::FileStatus opened, named;
   do {
      _temporary = Platform::OpenFile(_temporaryPath, Platform::kOpenWrite | Platform::kOpenRegular,
                                      Platform::OpenAction::kOpenOrCreate, replaces ? 0600 : 0666);
      check(bool(_temporary));
      // Some file systems have no locks.
      check(Platform::LockOpenFile(_temporary.Get(), true, false) ||
            GetLastError() != Platform::kErrorLockViolation);
      check(Platform::GetFileStatus(_temporary.Get(), opened));
      // Whoever held the lock until now may have put this very file in place.
   } while (!Platform::GetFileStatus(_temporaryPath, named, false) || named.inode != opened.inode ||
            named.device != opened.device);
   check(Platform::TruncateFile(_temporary.Get(), 0));
   check(!replaces || Platform::CopyPermissions(status, _temporary.Get()));
}

void FileConfigBackend::Commit() {
   _writer->Close();
   _writer.Reset();
   if (!File_Replace(_target.c_str(), _temporaryPath.c_str())) {
      throw SystemException(GetLastError(), StringUtil::StrCat("Failed to replace ", _target,
                                                               " with ", _temporaryPath));
   }
   _temporary.Close();
   if (_readPlainFile) {
      File_Unlink(_path.c_str());
      _readPlainFile = false;
   }
}

void FileConfigBackend::Close() {
   _reader.Reset();
   if (_writer) {
      _writer.Reset();
      // The file stays, but a full disk needs its room.
      Platform::TruncateFile(_temporary.Get(), 0);
   }
   _temporary.Close();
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
