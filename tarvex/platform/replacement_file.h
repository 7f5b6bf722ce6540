#pragma once

#include <cstdint>
#include <string>

#include "tarvex/platform/file.h"

namespace Tarvex::Platform {

// New contents for a file. They are written beside it and then take its place: whatever happens,
// the old file or the new one is there, whole. Everybody writes under the same name, locked
// meanwhile, so the next one removes what a killed process has left, and no copies pile up.
class ReplacementFile {
public:
   ReplacementFile() = default;
   ReplacementFile(const ReplacementFile&) = delete;
   ReplacementFile& operator=(const ReplacementFile&) = delete;
   ~ReplacementFile() { Abandon(); }

   // An empty file for the target's new contents. Whoever may read it may lock it, so that the next
   // one waits; rights for others are best given just before Commit. While somebody else writes
   // for this target, it waits or fails with 33.
   bool Open(const std::string& target, uint32_t mode, bool wait);
   int Get() const { return _file.Get(); }
   const std::string& GetPath() const { return _path; }

   // Returns when the new contents are on the disk, in the target's place.
   bool Commit();
   // Removes what was not committed.
   void Abandon();

private:
   bool HasName() const;

   std::string _target;
   std::string _path;
   FileDescriptor _file;
};

}  // namespace Tarvex::Platform
