#include "tarvex/logging/file_roller_impl.h"

#include <algorithm>
#include <charconv>
#include <functional>
#include <iterator>
#include <limits>
#include <set>

#include "tarvex/core/constants.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/core/process_pool.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/lib/file/file_io.h"
#include "tarvex/logging/background_jobs.h"
#include "tarvex/logging/file_compression.h"
#include "tarvex/logging/rolled_file_writer.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/platform/path.h"
#include "tarvex/system/file_stream.h"

namespace Tarvex::System {

namespace {

// A file that cannot be compressed yet is tried again, each time after twice as long: its writer
// may be about to close it, and a full disk or a folder that is read-only takes longer to mend.
constexpr int64_t kFirstRetryDelay = 250'000;
constexpr int64_t kLastRetryDelay = 256 * kFirstRetryDelay;

// Names with these characters have always been refused; programs that read the series rely on it.
void RequirePlainText(const std::string& text) {
   if (text.find_first_of("|()^$?*+{}[]\\") != std::string::npos) {
      throw InvalidArgumentException(
            ASPrint("'%1' contains unexpected regex meta characters (it matches '%2')", text,
                    "[|()^$?*+{}[\\]\\\\]"));
   }
}

// Takes the lock on a file of a series, which its writer holds while it is open. False when another
// has it, or had it and has removed the file.
bool TryLock(int descriptor) {
   Platform::FileStatus status;
   return (Platform::LockOpenFile(descriptor, true) ||
           Platform::GetLastError() != Platform::kErrorLockViolation) &&  // there may be no locks
          Platform::GetFileStatus(descriptor, status) &&
          status.links > 0;
}

std::string GetCompressedPath(const std::string& path) {
   return path + std::string(kGzipExtension);
}

bool IsCompressed(const std::string& path) {
   Platform::FileStatus status;
   return Platform::GetFileStatus(GetCompressedPath(path), status);
}

// Empty when the file is in use or cannot be locked.
Platform::FileDescriptor LockOldFile(const std::string& path) {
   using namespace Platform;
   // Network file systems lock only what is open for writing.
   FileDescriptor file = OpenFile(path, kOpenRead | kOpenWrite, OpenAction::kOpen);
   if (!file) {
      file = OpenFile(path, kOpenRead, OpenAction::kOpen);
   }
   return file && TryLock(file.Get()) ? std::move(file) : FileDescriptor();
}

// False when the file is in use or cannot be compressed now.
bool TryCompress(const std::string& path, int32_t level) {
   const Platform::FileDescriptor lock = LockOldFile(path);
   Platform::FileStatus status;
   if (!lock || !Platform::GetFileStatus(lock.Get(), status)) {
      return false;
   }
   if (status.size == 0 && IsCompressed(path)) {
      return Platform::RemoveFile(path);  // two processes had taken one number
   }
   return CompressFile(path, GetCompressedPath(path), level).starts_with(kCompressed);
}

}  // namespace

FileRollerImpl::FileRollerImpl(const std::string& directory, const std::string& name,
                               const std::string& separator, const std::string& extension,
                               const std::string& fileMode, int32_t maxFileNum,
                               int32_t compressionLevel, uint32_t flags)
      : _directory(directory),
        _prefix(name + separator),
        _extension(extension),
        _plainName(name + extension),
        _fileMode(ParseFileMode(fileMode, 0640)),
        _maxFileNum(maxFileNum),
        _compressionLevel(compressionLevel),
        _flags(flags) {
   for (const std::string& text : {name, separator, extension}) {
      RequirePlainText(text);
   }
   if (maxFileNum != -1 && maxFileNum < 1) {
      throw InvalidArgumentException(
            ASPrint("Invalid value for the maximum number of files: %1", maxFileNum));
   }
   const Platform::ProcessIdentityScope asProcess;  // the files are never a user's
   Platform::FileStatus status;
   if (!Platform::GetFileStatus(directory, status) ||
       status.type != Platform::FileType::kDirectory) {
      throw InvalidArgumentException("'" + directory + "' is not a directory");
   }
   FindMembers();
}

// Another thread may have held the lock. What is compressed is not known here, and there are no
// threads to do it.
void FileRollerImpl::ResetInForkedChild(bool) {
   GetSystemFactorySafe()->CreateSimpleMutex(_mutex);
   _isChild = true;
}

int32_t FileRollerImpl::ParseNumber(const std::string& fileName, bool& compressed) const {
   std::string_view rest = fileName;
   compressed = rest.ends_with(kGzipExtension);
   if (compressed) {
      rest.remove_suffix(kGzipExtension.size());
   }
   if (rest.size() <= _prefix.size() + _extension.size() || !rest.starts_with(_prefix) ||
       !rest.ends_with(_extension)) {
      return 0;
   }
   rest = rest.substr(_prefix.size(), rest.size() - _prefix.size() - _extension.size());
   int32_t number = 0;
   const auto result = std::from_chars(rest.data(), rest.data() + rest.size(), number);
   const bool isNumber = rest[0] >= '1' && rest[0] <= '9' && result.ec == std::errc() &&
                         result.ptr == rest.data() + rest.size();
   // The highest number leaves no room for a next file.
   return isNumber && number < std::numeric_limits<int32_t>::max() ? number : 0;
}

std::vector<FileRollerImpl::Member> FileRollerImpl::FindMembers() {
   std::vector<Platform::DirectoryEntry> entries;
   if (!Platform::ListDirectory(_directory, entries)) {
      throw SystemException();
   }
   std::vector<Member> members;
   for (const auto& entry : entries) {
      bool compressed = false;
      const int32_t number =
            entry.type == Platform::FileType::kRegular ? ParseNumber(entry.name, compressed) : 0;
      if (number > 0) {
         members.push_back({Platform::JoinPath(_directory, entry.name), number, compressed});
         _lastNumber = std::max(_lastNumber, number);
      }
   }
   return members;
}

std::string FileRollerImpl::GetPath(int32_t number) const {
   return Platform::JoinPath(_directory, _prefix + std::to_string(number) + _extension);
}

template <typename Create>
void FileRollerImpl::CreateNext(Create create) {
   int32_t number = _lastNumber;
   while (true) {
      const std::string path = GetPath(++number);
      const int descriptor = create(path);
      if (descriptor < 0 || !TryLock(descriptor)) {
         continue;  // another process was first
      }
      if (!IsCompressed(path)) {
         break;
      }
      Platform::RemoveFile(path);  // others have written and compressed that file meanwhile
   }
   _lastNumber = number;
}

void FileRollerImpl::RollWriter(Ref<Writer>& out) {
   const Synchronized lock(this);
   const Platform::ProcessIdentityScope asProcess;
   Platform::CreateDirectories(_directory);  // somebody may have removed it
   const std::vector<Member> members = FindMembers();
   Platform::FileDescriptor file;
   CreateNext([&](const std::string& path) {
      file = Platform::OpenFile(path, Platform::kOpenWrite | Platform::kOpenAppend,
                                Platform::OpenAction::kCreateNew, _fileMode);
      if (!file && Platform::GetLastError() != Platform::kErrorFileExists) {
         throw SystemException(
               Platform::GetLastError(),
               "Failed to create " + path + ": " + Platform::ErrorText(Platform::GetLastError()));
      }
      return file.Get();
   });
   out = new RolledFileWriter(GetPath(_lastNumber), std::move(file));
   TidyUp(members);
   if (_flags & kKeepPlainName) {
      LinkPlainName();
   }
}

void FileRollerImpl::RollFileIO(FileIODescriptor* out) {
   const Synchronized lock(this);
   const Platform::ProcessIdentityScope asProcess;
   const std::vector<Member> members = FindMembers();
   FileIO_Invalidate(out);
   CreateNext([&](const std::string& path) {
      if (FileIO_IsValid(out)) {
         FileIO_Close(out);
      }
      const FileIOResult result = FileIOCreateRetry(out, path.c_str(), FILEIO_FLAG_WRITE,
                                                    FILEIO_ACTION_CREATE_NEW, _fileMode, 0);
      if (result != FILEIO_SUCCESS && result != FILEIO_EXISTS) {
         throw FileIOException(path, FileIO_MsgErrorText(result));
      }
      return static_cast<int>(out->handle);
   });
   TidyUp(members);
}

void FileRollerImpl::TidyUp() {
   const Synchronized lock(this);
   const Platform::ProcessIdentityScope asProcess;
   std::vector<Member> members = FindMembers();
   const int32_t newest = _lastNumber;
   std::erase_if(members, [newest](const Member& member) { return member.number == newest; });
   TidyUp(members);
}

// Deletes what has left the series and compresses what is no longer written. What fails here is
// left to the next roll.
void FileRollerImpl::TidyUp(const std::vector<Member>& members) {
   // The newest that exist stay; a copy named by a date may have the highest number of all.
   std::set<int32_t, std::greater<>> numbers{_lastNumber};
   for (const Member& member : members) {
      numbers.insert(member.number);
   }
   if (_maxFileNum != -1 && numbers.size() >= static_cast<size_t>(_maxFileNum)) {
      _firstKept = *std::next(numbers.begin(), _maxFileNum - 1);
   }
   for (const Member& member : members) {
      if (member.number < _firstKept) {
         if (const Platform::FileDescriptor lock = LockOldFile(member.path)) {
            Platform::RemoveFile(member.path);
         }
      } else if ((_flags & kCompress) && !_isChild && !member.compressed &&
                 _compressing.insert(member.path).second) {
         const auto compress = [roller = Ref<FileRollerImpl>(this), member] {
            roller->Compress(member, kFirstRetryDelay);
         };
         if (_flags & kCompressNow) {
            compress();
         } else {
            RunInBackground(compress);
         }
      }
   }
}

void FileRollerImpl::Compress(const Member& member, int64_t retryDelay) {
   const Platform::ProcessIdentityScope asProcess;
   const bool done = TryCompress(member.path, _compressionLevel);
   if (ThreadPool* const pool = GetProcessPool(); !done && pool && retryDelay <= kLastRetryDelay) {
      Ref<ScheduledItem> timer;
      pool->ScheduleLongTaskAfter(
            [roller = Ref<FileRollerImpl>(this), member, retryDelay](ScheduledItem*) {
               RunInBackground([=] { roller->Compress(member, 2 * retryDelay); });
            },
            retryDelay, timer);
      return;
   }
   const Synchronized lock(this);
   _compressing.erase(member.path);
   if (member.number < _firstKept) {
      Platform::RemoveFile(GetCompressedPath(member.path));
   }
}

// A file of the user's that has the name stays.
void FileRollerImpl::LinkPlainName() {
   Platform::ReplaceLink(_prefix + std::to_string(_lastNumber) + _extension,
                         Platform::JoinPath(_directory, _plainName));
}

}  // namespace Tarvex::System
