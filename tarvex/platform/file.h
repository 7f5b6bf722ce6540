#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

// Files and directories. Paths are taken in either form (path.h). Every function that fails sets
// the last error (error.h); a missing path is error 2, or 3 when the directory that should hold it
// is missing. None of them retries: a conflict between openers is error 32 at once. Bodies are in
// file.cpp unless a section names another source.
namespace Tarvex::Platform {

// Owns an open descriptor, of a file or of anything else that is one, and closes it.
class FileDescriptor {
public:
   FileDescriptor() = default;
   explicit FileDescriptor(int descriptor) : _descriptor(descriptor) {}
   FileDescriptor(FileDescriptor&& other) noexcept : _descriptor(other.Release()) {}
   FileDescriptor& operator=(FileDescriptor&& other) noexcept;
   ~FileDescriptor() { Close(); }

   explicit operator bool() const { return _descriptor >= 0; }
   int Get() const { return _descriptor; }
   int Release();
   // False when the system reported that earlier writes were lost. Closed either way.
   bool Close();

private:
   int _descriptor = -1;
};

// Opening, and who may open at the same time: open_file.cpp.

enum OpenFlags : uint32_t {
   kOpenRead = 0x1,
   kOpenWrite = 0x2,
   kOpenAppend = 0x4,        // with kOpenWrite: every write goes to the end
   kOpenWriteThrough = 0x8,  // a write returns when the data has reached the disk
   kOpenSequential = 0x10,
   // Others may not read (write) while this is open, and opening fails with 32 while others do.
   // Holds between those who open regular files with kOpenShared or one of these, in any process.
   kOpenDenyRead = 0x20,
   kOpenDenyWrite = 0x40,
   // Fails with all but a regular file, also with a symbolic link to one, and never waits for the
   // other end of a pipe: for places where somebody else may have left something.
   kOpenRegular = 0x80,
   // For the files of hosts: heeds what others deny, and is seen by who wants to deny. It takes
   // locks far behind the data, so while the file is open, another program's exclusive lock on the
   // whole of it fails. Such a lock denies nothing here, but while it is held nobody can deny.
   kOpenShared = 0x100,
   kOpenAnything = 0x200,  // also a directory: the caller looks at its status himself
};

enum class OpenAction {
   kOpen,              // fails with 2 when missing
   kTruncate,          // the same, and empties it
   kOpenOrCreate,      //
   kCreateNew,         // fails with 80 when anything has the name, a dangling link included
   kCreateOrTruncate,  //
};

// Opens a file, close-on-exec. A directory is refused with 5. A file is emptied only after the
// conflict check has passed.
FileDescriptor OpenFile(const std::string& path, uint32_t flags, OpenAction action,
                        uint32_t mode = 0666);

// Open files.

// Reads until the length is filled or the file ends; writes until all is written. `done` is what
// was moved, also on failure. True with a short `done` means the end of the file. With a place in
// the file it is there, and the position stays.
bool ReadFile(int descriptor, void* buffer, size_t length, size_t& done, int64_t place = -1);
// One read: returns with what is there, and waits only while there is nothing. 0 bytes are the end.
bool ReadSome(int descriptor, void* buffer, size_t length, size_t& done);
bool WriteFile(int descriptor, const void* buffer, size_t length, size_t& done, int64_t place = -1);
// Takes the disk's room for a part of the file, so that no write there finds it full; where the
// file system can't, that is no failure.
bool ReserveFile(int descriptor, int64_t place, int64_t length);

// Origin 0 start, 1 current, 2 end. The new position, or -1.
int64_t SeekFile(int descriptor, int64_t distance, int origin);
bool TruncateFile(int descriptor, int64_t length);

// Another descriptor of the same open file: they share position and locks, which end with the last.
FileDescriptor DuplicateFile(int descriptor);

// Fails with what closing the file would report: on some file systems a full disk shows only then.
bool FlushFile(int descriptor);
// Returns when data and metadata have reached the disk.
bool SyncFile(int descriptor);
// The same for what it takes to read the data back: its times may be lost. Somewhat faster.
bool SyncFileData(int descriptor);
// The same for the names in a directory: a new or renamed file may otherwise vanish in a power cut.
bool SyncDirectory(const std::string& path);

// A whole-file advisory lock that belongs to the open file and ends with it. A lock that another
// opening holds is error 33, at once. Independent of kOpenDenyRead and kOpenDenyWrite.
bool LockOpenFile(int descriptor, bool exclusive);

// Files by their names, and what is known of them.

enum class FileType { kRegular, kDirectory, kLink, kSocket, kPipe, kDevice };

struct FileStatus {
   FileType type;
   uint32_t mode;  // permission bits
   uint32_t owner;
   uint32_t group;
   uint64_t size;
   // Which file this is, whatever its names: equal for two paths to one file.
   uint64_t device;
   uint64_t inode;
   uint64_t links;
   std::chrono::system_clock::time_point accessed;
   std::chrono::system_clock::time_point modified;
   // That of the last change where a file system keeps no creation time.
   std::chrono::system_clock::time_point created;
};

bool GetFileStatus(const std::string& path, FileStatus& status, bool followLink = true);
bool GetFileStatus(int descriptor, FileStatus& status);

// Permissions: permissions.cpp.

struct Permissions {
   uint32_t owner;
   uint32_t group;
   uint32_t mode;
   std::string accessList;  // as the system keeps it; empty for a file without one
};

bool GetPermissions(const std::string& path, Permissions& permissions);
// Gives them to an open file; owner and group as far as the caller may. What cannot follow opens
// the file to nobody: a group gets no right that others lack then, and in place of an access list
// only the owner's rights stay. No moment is more open than the end.
bool SetPermissions(int descriptor, const Permissions& permissions);
// Those of the file with this name.
bool CopyPermissions(const std::string& from, int descriptor);

enum AccessMode : int { kAccessExists = 0, kAccessExecute = 1, kAccessWrite = 2, kAccessRead = 4 };

// Whether the calling thread, as who it is now, may do this with the path.
bool CheckAccess(const std::string& path, int mode);

// Removes a name that is not a directory's. A link is removed, not its target.
bool RemoveFile(const std::string& path);

// Moves a file or directory. With `replace` a target file, or an empty target directory, is
// replaced in one step; without it an existing target is error 183.
bool RenameFile(const std::string& from, const std::string& to, bool replace);

// Puts the new file in place of the old one so that after any crash one of them is there, whole.
// On failure the old file is untouched and the new one keeps its name.
bool ReplaceFile(const std::string& oldFile, const std::string& newFile);

// Making and removing directories: directory.cpp, remove_tree.cpp.

// An existing path is error 183.
bool CreateDirectory(const std::string& path, uint32_t mode = 0777);
// For all who may write to the folder that is to hold it, whatever the umask says.
bool CreateSharedDirectory(const std::string& path);
// The same with its parents. True when the directory is there afterwards, whoever made it.
bool CreateDirectories(const std::string& path, uint32_t mode = 0777);
bool RemoveDirectory(const std::string& path);
// Removes a directory and all that is in it. Links are removed, never followed, the path itself
// included. Goes on after a failure, and fails with the first one.
bool RemoveTree(const std::string& path);

// Links, and paths without them: links.cpp.

bool ReadLink(const std::string& path, std::string& target);
bool CreateLink(const std::string& target, const std::string& path);
// The same where a link may be already: it serves until the new one does. Anything else stays,
// which is error 183.
bool ReplaceLink(const std::string& target, const std::string& path);

// The path without links, "." and "..", in native form. The path must exist.
bool GetRealPath(const std::string& path, std::string& real);
// The same for a file that may be missing, be it the target of a link; its directory must exist.
bool ResolveFile(const std::string& path, std::string& real);

// What is in a directory: directory.cpp.

struct DirectoryEntry {
   std::string name;
   FileType type;
};

// Reads the names in a directory one after another, "." and ".." left out, in no order.
class DirectoryReader {
public:
   DirectoryReader();
   ~DirectoryReader();

   bool Open(const std::string& path);
   // False at the end with the last error 18, or after a failure with another.
   bool Next(DirectoryEntry& entry);
   // Starts again with what the directory holds now.
   void Rewind();

private:
   struct State;
   std::unique_ptr<State> _state;
};

// All entries at once, in no order.
bool ListDirectory(const std::string& path, std::vector<DirectoryEntry>& entries);

// Volumes.

// Bytes on the volume that holds the path, and those free for the calling user.
bool GetVolumeSpace(const std::string& path, uint64_t& total, uint64_t& free);

// Whether the path lies on another machine: a network path, or a mounted network file system.
bool IsRemoteFile(const std::string& path);

// Whether what is written there takes memory.
bool IsInMemory(const std::string& path);

// Whether the volume of the path keeps owners and permissions of its own for each file.
bool KeepsPermissions(const std::string& path);

}  // namespace Tarvex::Platform
