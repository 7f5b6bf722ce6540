#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "tarvex/platform/deadline.h"
#include "tarvex/platform/file.h"

namespace Tarvex::Platform {

// New contents for a file. They are written beside it and then take its place: whatever happens,
// the old file or the new one is there, whole. Each user writes under a name of their own, locked
// meanwhile: so savers of one user take turns, the next one removes what a killed process has left,
// and no copies pile up. Savers of several users never meet; the last one counts.
class ReplacementFile {
public:
   // How long a saver waits for others, be they stopped.
   static constexpr std::chrono::seconds kPatience{10};
   static constexpr std::chrono::milliseconds kRetryPause{5};  // until it asks again

   ReplacementFile() = default;
   ReplacementFile(const ReplacementFile&) = delete;
   ReplacementFile& operator=(const ReplacementFile&) = delete;
   ~ReplacementFile() { Abandon(); }

   // An empty file for the target's new contents, to be written by its descriptor alone: others may
   // lay something else under the name at any time. Whoever may read it may lock it, so that the
   // next one waits; rights for others are best given just before Commit. While the same user's
   // other savers write for this target it waits, and fails with 33 when the time is over.
   bool Open(const std::string& target, uint32_t mode, const Deadline& deadline);
   int Get() const { return _file.Get(); }
   const std::string& GetPath() const { return _path; }

   // Returns when the new contents are on the disk, in the target's place.
   bool Commit();
   // Removes what was not committed.
   void Abandon();

private:
   bool Create(uint32_t mode);
   bool ClearName(bool isLast) const;
   bool IsStranger(uint32_t owner) const;

   std::string _target;
   std::string _path;
   FileDescriptor _file;
};

}  // namespace Tarvex::Platform
