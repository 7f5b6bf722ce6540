#include "tarvex/system/file_impl.h"

#include <algorithm>

#include "tarvex/core/system_factory.h"
#include "tarvex/lib/file/path.h"
#include "tarvex/lib/file/safe_directory.h"
#include "tarvex/lib/file/temp.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"
#include "tarvex/system/clock.h"

namespace Tarvex::System {

namespace {

// "X:" means the drive's root, not its current folder.
std::string WithRoot(const std::string& path) {
   const bool isDrive = path.size() == 2 && path[1] == ':' && Ascii_IsLetter(path[0]);
   return isDrive ? path + '\\' : path;
}

bool EndsInSeparator(const std::string& path) {
   return !path.empty() && Platform::IsPathSeparator(Platform::GetPathForm(path), path.back());
}

std::string MakeAbsolute(const std::string& path) {
   std::string full = Platform::AbsolutePath(path);
   if (full.empty()) {
      return path;
   }
   if (EndsInSeparator(path) && !EndsInSeparator(full)) {
      full += Platform::PathSeparator(full);
   }
   return full;
}

Ref<File> MakeFile(const std::string& path) {
   Ref<File> file;
   GetSystemFactorySafe()->GetFile(path, file);
   return file;
}

}  // namespace

FileImpl::FileImpl(const std::string& path)
      : _fullPath(MakeAbsolute(WithRoot(path))), _givenPath(WithRoot(path)) {}

bool FileImpl::Exists() {
   Platform::FileStatus status;
   return Platform::GetFileStatus(_fullPath, status);
}

bool FileImpl::IsDirectory() {
   Platform::FileStatus status;
   return Platform::GetFileStatus(_fullPath, status) &&
          status.type == Platform::FileType::kDirectory;
}

bool FileImpl::IsLink() {
   Platform::FileStatus status;
   return Platform::GetFileStatus(_fullPath, status, false) &&
          status.type == Platform::FileType::kLink;
}

int64_t FileImpl::GetSize() {
   Platform::FileStatus status;
   const bool isFile = Platform::GetFileStatus(_fullPath, status) &&
                       status.type != Platform::FileType::kDirectory;
   return isFile ? static_cast<int64_t>(status.size) : -1;
}

void FileImpl::GetModificationTime(DateTime& out) {
   Platform::FileStatus status;
   std::chrono::seconds modified{0};
   if (Platform::GetFileStatus(_fullPath, status)) {
      // A DateTime knows none before 1970, and questions do not throw.
      modified = std::max(modified,
                          duration_cast<std::chrono::seconds>(status.modified.time_since_epoch()));
   }
   out = DateTimeFromUtc(std::chrono::microseconds(modified).count(), true);
}

bool FileImpl::RemoveFile() {
   Platform::FileStatus status;
   if (!Platform::GetFileStatus(_fullPath, status, false)) {
      return false;
   }
   if (status.type != Platform::FileType::kRegular && status.type != Platform::FileType::kLink) {
      throw InvalidArgumentException();
   }
   return Platform::RemoveFile(_fullPath);
}

bool FileImpl::IsAbsolute() {
   return Platform::IsAbsolutePath(_givenPath);
}

std::string FileImpl::GetName() {
   return EndsInSeparator(_fullPath) ? std::string() : std::string(Platform::PathName(_fullPath));
}

std::string FileImpl::GetBaseName() {
   const std::string name = GetName();
   return name.substr(0, name.rfind('.'));
}

std::string FileImpl::GetExtension() {
   const std::string name = GetName();
   const size_t dot = name.rfind('.');
   return dot == std::string::npos || IsDirectory() ? std::string() : name.substr(dot + 1);
}

bool FileImpl::MakeDirectory(bool withParents) {
   if (Exists()) {
      return IsDirectory();
   }
   if (!withParents) {
      // Another process may have made it meanwhile.
      return Platform::CreateDirectory(_fullPath) || IsDirectory();
   }
   if (!FileImpl(_fullPath.substr(0, Platform::PathRootLength(_fullPath))).Exists()) {
      throw InvalidArgumentException();
   }
   return Platform::CreateDirectories(_fullPath);
}

bool FileImpl::MakeSafeDirectory() {
   return W32Util_MakeSafeDirectory(_fullPath.c_str());
}

bool FileImpl::RemoveDirectory() {
   if (!IsDirectory()) {
      throw InvalidArgumentException();
   }
   return Platform::RemoveDirectory(_fullPath);
}

bool FileImpl::RemoveDirectoryRecursive() {
   if (!IsDirectory()) {
      throw InvalidArgumentException();
   }
   return Platform::RemoveTree(_fullPath);
}

std::string FileImpl::GetParentPath() {
   const std::string parent(Platform::ParentPath(_fullPath));
   return EndsInSeparator(parent) || parent.empty() ? parent
                                                    : parent + Platform::PathSeparator(parent);
}

Ref<File> FileImpl::GetParent() {
   return MakeFile(GetParentPath());
}

void FileImpl::GetChild(const std::string& name, Ref<File>& out) {
   out = new FileImpl(Platform::JoinPath(_fullPath, name));
}

Ref<File> FileImpl::GetSibling(const std::string& name, const std::string& extension) {
   if (name.empty() && extension.empty()) {
      throw InvalidArgumentException();
   }
   return MakeFile(TakeText(
         Util_ComposeSiblingFileName(_fullPath.c_str(), name.empty() ? nullptr : name.c_str(),
                                     extension.empty() ? nullptr : extension.c_str())));
}

void FileImpl::CreateTempFile(Ref<File>& out) {
   char* path = nullptr;
   const Platform::FileDescriptor file(File_MakeSafeTempFile(_fullPath.c_str(), &path));
   const std::string taken = TakeText(path);
   if (!file) {
      throw SystemException();
   }
   out = MakeFile(taken);
}

bool FileImpl::Rename(const std::string& newPath) {
   if (!Platform::RenameFile(_fullPath, newPath, false)) {
      return false;
   }
   _fullPath = MakeAbsolute(newPath);
   return true;
}

Ref<File> FileImpl::RenameTo(const std::string& newPath) {
   return Platform::RenameFile(_fullPath, newPath, false) ? MakeFile(newPath) : nullptr;
}

bool FileImpl::MakeLink(const std::string& linkPath, bool replace) {
   return replace ? Platform::ReplaceLink(_fullPath, linkPath)
                  : Platform::CreateLink(_fullPath, linkPath);
}

std::pair<uint64_t, uint64_t> FileImpl::GetSpace() {
   uint64_t total = 0;
   uint64_t free = 0;
   if (!Platform::GetVolumeSpace(IsDirectory() ? _fullPath : GetParentPath(), total, free)) {
      throw SystemException();
   }
   return {total, free};
}

uint64_t FileImpl::GetTotalSpace() {
   return GetSpace().first;
}

uint64_t FileImpl::GetFreeSpace() {
   return GetSpace().second;
}

}  // namespace Tarvex::System
