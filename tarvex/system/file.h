#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "tarvex/core/exception.h"
#include "tarvex/core/object.h"

namespace Tarvex::System {

class DateTime;

enum class ListDirectoryAction : int32_t { kStop = 0, kContinue = 1 };

// One file or folder, named by its absolute path: answers questions about it and changes it. Asks
// the file system anew each time. Questions answer false, -1 or an empty text when the system
// refuses.
class TARVEX_API File : public virtual Object {
public:
   enum FindFlags : int32_t {
      FindRecursive = 2,
      FindCaseSensitive = 4,
      FindSortFolders = 8,
      FindOnlyFolders = 16,
   };

   virtual bool Exists() = 0;
   virtual bool IsDirectory() = 0;
   virtual bool IsLink() = 0;
   virtual int64_t GetSize() = 0;
   virtual void GetModificationTime(DateTime& out) = 0;
   virtual void ReservedOperation() = 0;  // NotSupportedException
   virtual bool RemoveFile() = 0;
   virtual std::string GetPath() = 0;
   virtual bool IsAbsolute() = 0;
   virtual std::string GetLongPath() = 0;
   virtual std::string GetName() = 0;
   virtual std::string GetBaseName() = 0;
   virtual std::string GetExtension() = 0;
   // At most `maxEntries` entries, -1 for all. `error` receives what went wrong.
   virtual void ListDirectory(int64_t maxEntries, std::deque<Ref<File>>& out,
                              std::unique_ptr<Exception>& error) = 0;
   virtual bool MakeDirectory(bool withParents) = 0;
   // A folder that only this user can use.
   virtual bool MakeSafeDirectory() = 0;
   virtual bool RemoveDirectory() = 0;
   // Removes all that is in it, and never follows a link.
   virtual bool RemoveDirectoryRecursive() = 0;
   virtual std::string GetParentPath() = 0;
   virtual Ref<File> GetParent() = 0;
   virtual void GetChild(const std::string& name, Ref<File>& out) = 0;
   virtual Ref<File> GetSibling(const std::string& name, const std::string& extension) = 0;
   virtual void CreateTempFile(Ref<File>& out) = 0;
   // Fails when the new path exists. On success this object names the new path.
   virtual bool Rename(const std::string& newPath) = 0;
   // The same, but this object keeps its path; null on failure.
   virtual Ref<File> RenameTo(const std::string& newPath) = 0;
   // Makes `linkPath` a symbolic link to this file; `replace` allows one that is there already.
   virtual bool MakeLink(const std::string& linkPath, bool replace) = 0;
   virtual uint64_t GetTotalSpace() = 0;
   virtual uint64_t GetFreeSpace() = 0;
   // Entries whose names match one of the glob patterns.
   virtual void Find(const std::vector<std::string>& patterns, int32_t flags, int64_t maxCount,
                     std::vector<Ref<File>>& results) = 0;

   void Find(const std::vector<std::string>& patterns, int32_t flags,
             std::vector<Ref<File>>& results) {
      Find(patterns, flags, -1, results);
   }
   // These two drop errors.
   void ListDirectory(int64_t maxEntries, std::deque<Ref<File>>& out) {
      std::unique_ptr<Exception> error;
      ListDirectory(maxEntries, out, error);
   }
   void ListDirectory(std::deque<Ref<File>>& out) { ListDirectory(-1, out); }

   // Calls back with each entry's name until it answers kStop. Returns how many were accepted, -1
   // when the folder cannot be read.
   static int32_t ListDirectory(const std::string& path,
                                const std::function<ListDirectoryAction(const char*)>& callback);
   static int32_t ListDirectory(const std::string& path, int64_t maxCount,
                                std::vector<std::string>& names);
   static int32_t ListDirectory(const std::string& path, std::vector<std::string>& names);
};

// One open file, read and written at explicit positions. One thread at a time. Close it yourself to
// learn whether all that was written has arrived. Other programs cannot lock the whole file
// exclusively (fcntl) meanwhile.
class TARVEX_API FileHandle : public virtual Object {
public:
   enum OpenFlags : int32_t {
      OpenAccessRead = 0x1,
      OpenAccessWrite = 0x2,
      OpenSync = 0x4,
      OpenDeleteAsap = 0x8,
      OpenUnbuffered = 0x10,
      OpenLocked = 0x20,
      OpenAsynchronous = 0x40,
      OpenNonblock = 0x80,
      OpenPrivileged = 0x100,
      OpenExclusiveRead = 0x200,
      OpenExclusiveWrite = 0x400,
   };

   // action: 0 an existing file, 1 the same and empty it, 2 create when missing, 3 a new file only,
   // 4 create or empty.
   virtual void Open(int32_t action, int32_t flags) = 0;
   // 0 when closed, 1 when closing failed; the handle is not open either way.
   virtual int32_t Close() = 0;
   virtual bool IsOpen() = 0;
   virtual int64_t Read(void* buffer, uint64_t length) = 0;
   virtual int64_t Write(const void* data, uint64_t length) = 0;
   virtual bool Sync() = 0;
   // whence: 0 the start, 1 the current position, 2 the end.
   virtual int64_t Seek(int64_t offset, int32_t whence) = 0;
   virtual int64_t GetSize() = 0;
   virtual bool Truncate(int64_t length) = 0;
};

// Throws the exception for a result of the FileIO functions; returns it when it is no error.
// In file_handle_impl.cpp.
TARVEX_API int32_t ThrowFileIOException(int32_t result, const std::string& path);

}  // namespace Tarvex::System
