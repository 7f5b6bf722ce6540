#pragma once

#include <set>
#include <string>
#include <vector>

#include "tarvex/core/file_roller.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/fork.h"

namespace Tarvex::System {

// A series of files in one folder: base name, separator, number and extension, and ".gz" behind
// those that are compressed. Several processes may use one series: each takes numbers that are
// free, and keeps a lock on the file that it writes, so that the others neither compress nor delete
// it. Rolls happen one at a time; any thread may roll, and does so as the process itself, whoever
// it impersonates. A forked child may go on with the series, but compresses nothing.
class FileRollerImpl : public LockableObjectImpl,
                       public virtual FileRoller,
                       private Platform::ForkAware {
public:
   enum Flags : uint32_t {
      kCompress = 1,       // every file but the current one
      kKeepPlainName = 2,  // the name without a number is a link to the current file
      kCompressNow = 4,    // in the thread that rolls, not in the background
   };

   // `fileMode` is octal text, 0640 when empty. A maximum of -1 keeps every file.
   FileRollerImpl(const std::string& directory, const std::string& name,
                  const std::string& separator, const std::string& extension,
                  const std::string& fileMode, int32_t maxFileNum, int32_t compressionLevel,
                  uint32_t flags);

   void RollWriter(Ref<Writer>& out) override;
   void RollFileIO(FileIODescriptor* out) override;
   // Does for a series to which others have added files what a roll does, without a new file.
   void TidyUp();

private:
   struct Member {
      std::string path;
      int32_t number;
      bool compressed;
   };

   void ResetInForkedChild(bool) override;

   // A file name's number in the series, 0 when it is no member.
   int32_t ParseNumber(const std::string& fileName, bool& compressed) const;
   // Moves the last number up to the highest: other processes may have gone on.
   std::vector<Member> FindMembers() TARVEX_REQUIRES(this);
   std::string GetPath(int32_t number) const;

   // Makes the next file with the function, which answers its descriptor, or -1 when the name is
   // taken, and holds the lock on it.
   template <typename Create>
   void CreateNext(Create create) TARVEX_REQUIRES(this);
   void TidyUp(const std::vector<Member>& members) TARVEX_REQUIRES(this);
   void Compress(const Member& member, int64_t retryDelay);
   void LinkPlainName() TARVEX_REQUIRES(this);

   const std::string _directory;
   const std::string _prefix;  // of the file names, up to the number
   const std::string _extension;
   const std::string _plainName;
   const uint32_t _fileMode;
   const int32_t _maxFileNum;
   const int32_t _compressionLevel;
   const uint32_t _flags;
   bool _isChild = false;  // this process has forked off the one that made the roller
   int32_t _lastNumber TARVEX_GUARDED_BY(this) = 0;
   int32_t _firstKept TARVEX_GUARDED_BY(this) = 0;
   std::set<std::string> _compressing TARVEX_GUARDED_BY(this);  // paths given to the background
};

}  // namespace Tarvex::System
