/*
 * Ties a File to one path, which may name something that does not exist. The path getters answer
 * straight from _fullPath. ListDirectory and Find create a new FileImpl for each entry they
 * return, joining its name to the folder's path, so results stay usable on their own.
 */
#pragma once

#include "tarvex/system/file.h"

namespace Tarvex::System {

class FileImpl : public ObjectImpl, public virtual File {
public:
   using File::Find;
   using File::ListDirectory;

   explicit FileImpl(const std::string& path);

   std::string ToString() const override { return _fullPath; }

   bool Exists() override;
   bool IsDirectory() override;
   bool IsLink() override;
   int64_t GetSize() override;
   void GetModificationTime(DateTime& out) override;
   void ReservedOperation() override { throw NotSupportedException(); }
   bool RemoveFile() override;
   std::string GetPath() override { return _fullPath; }
   bool IsAbsolute() override;
   std::string GetLongPath() override { return _fullPath; }
   std::string GetName() override;
   std::string GetBaseName() override;
   std::string GetExtension() override;
   void ListDirectory(int64_t maxEntries, std::deque<Ref<File>>& out,
                      std::unique_ptr<Exception>& error) override;
   bool MakeDirectory(bool withParents) override;
   bool MakeSafeDirectory() override;
   bool RemoveDirectory() override;
   bool RemoveDirectoryRecursive() override;
   std::string GetParentPath() override;
   Ref<File> GetParent() override;
   void GetChild(const std::string& name, Ref<File>& out) override;
   Ref<File> GetSibling(const std::string& name, const std::string& extension) override;
   void CreateTempFile(Ref<File>& out) override;
   // On success this object follows the file and has the new path. On failure it keeps the old
   // one.
   bool Rename(const std::string& newPath) override;
   // Leaves this object at its old path and returns another for the new path, or a null Ref when
   // nothing was renamed.
   Ref<File> RenameTo(const std::string& newPath) override;
   bool MakeLink(const std::string& linkPath, bool replace) override;
   uint64_t GetTotalSpace() override;
   uint64_t GetFreeSpace() override;
   void Find(const std::vector<std::string>& patterns, int32_t flags, int64_t maxCount,
             std::vector<Ref<File>>& results) override;

private:
   std::pair<uint64_t, uint64_t> GetSpace();

   std::string _fullPath;  // absolute; ends in a separator if it was given with one
   // Fixed at construction, while Rename changes _fullPath. A path given as a/b is absolute in
   // _fullPath, which therefore cannot answer IsAbsolute.
   const std::string _givenPath;
};

}  // namespace Tarvex::System
