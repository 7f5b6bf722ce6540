#include "tarvex/lib/file/file_lock.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "tarvex/lib/file/file.h"
#include "tarvex/lib/file/file_internal.h"
#include "tarvex/lib/file/file_lock_member.h"
#include "tarvex/lib/file/temp.h"
#include "tarvex/lib/log/error_text.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/message/message.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/unicode/unicode.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/platform/path.h"

using namespace Tarvex::Platform;

// The protocol is Lamport's bakery, played with names in the lock directory. Each request draws
// five digits and uses three names that end in them:
//
//   D12345.lck  directory: this request is choosing its number
//   E12345.lck  file: its member while it is being written
//   M12345.lck  file: its member, with a number above all that it saw
//
// The request whose member has the smallest number holds the lock. Every name is made so that it
// fails when it exists, and members appear whole, by renaming. Nothing else in the directory is
// touched.

struct FileLockToken {
   std::string directory;
   std::string member;    // empty for an implicit lock, which has no file
   FileDescriptor alive;  // locked on the member file as long as this process lives
};

namespace {

constexpr std::string_view kSuffix = ".lck";
constexpr uint32_t kRetryTime = 2000;
constexpr uint32_t kAbandonedAfter = 8000;
constexpr uint32_t kChoosingPoll = 200;
constexpr int kStartAgain = -1;

uint64_t NowMilliseconds() {
   using namespace std::chrono;
   return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

struct Request {
   std::string path;
   std::string directory;
   FileStatus folder{};  // around the lock directory
   FileLockValues values;
   uint64_t start = NowMilliseconds();
   uint32_t maximumWait;
   std::string digits;     // of its three names
   bool choosing = false;  // its entry directory exists
   uint64_t choosingSince = 0;
   bool published = false;  // its member file exists
   FileDescriptor alive;
   DirectoryReader reader;

   void DrawDigits() {
      digits = std::to_string(FileSimpleRandom() >> 8 & 0xFFFF);
      digits.insert(0, 5 - digits.size(), '0');
   }
   std::string Name(char kind) const { return kind + digits + std::string(kSuffix); }
   std::string Path(char kind) const { return In(Name(kind)); }
   std::string In(const std::string& name) const { return JoinPath(directory, name); }
   // What the lock directory is called while TakeFreeLock prepares it.
   std::string Prepared() const { return directory + ".new"; }
   // False when others took this request for dead.
   bool HasMember() const {
      FileStatus status;
      return GetFileStatus(alive.Get(), status) && status.links > 0;
   }
};

// Whether what the last operation needed is not there, or no longer.
bool WasMissing() {
   return GetLastError() == kErrorFileNotFound || GetLastError() == kErrorPathNotFound;
}

// Logs a failed step with the last error, and gives its number.
int Report(const char* function, const char* step, const std::string& path, const char* end = "") {
   int32_t error = GetLastError();
   Warning("FILE: %s %s '%s'%s: %s\n", function, step, path.c_str(), end, Err_CodeToString(error));
   return FileMapErrorToErrno(function, error);
}

// Creates something that the folder's owner must be able to read and to clear away, as if root's
// requests were that user's own. Where the owner may not create it, it is root's.
template <typename Create>
bool CreateForOwner(const Request& request, Create create) {
   {
      const FileOwnerScope owner(request.folder.owner, request.folder.group);
      if (owner.IsActive()) {
         const bool created = create();
         if (created || GetLastError() == kErrorAlreadyExists) {
            return created;
         }
      }
   }
   return create();
}

bool IsProtocolName(const std::string& name) {
   return name.size() >= 6 + kSuffix.size() && strchr("DEM", name[0]) && name.ends_with(kSuffix) &&
          std::all_of(name.begin() + 1, name.begin() + 6, Ascii_IsDigit);
}

int FileLockRemoveLockingFile(const std::string& path) {
   int number = FileDeletionRetry(path.c_str(), false, kRetryTime);
   if (number == kFileErrnoNotFound) {
      return kFileErrnoNone;
   }
   if (number != kFileErrnoNone) {
      Warning("FILE: %s of '%s' failed: %s\n", __func__, path.c_str(), FileErrnoText(number));
   }
   return number;
}

// Empties a member whose removal may have failed, as on a disturbed network file system or after
// its folder has moved. Whoever meets an empty member clears it away.
void Invalidate(const FileDescriptor& member) {
   int32_t error = GetLastError();
   TruncateFile(member.Get(), 0);
   SetLastError(error);
}

// Takes back all that a request has put on disk. The entry directory goes last: until then nobody
// else can use the same digits. The lock directory goes with its last user.
void Withdraw(Request& request) {
   int32_t error = GetLastError();
   if (request.published) {
      RemoveFile(request.Path('M'));
   }
   if (request.choosing) {
      RemoveFile(request.Path('E'));
      RemoveDirectory(request.Path('D'));
   }
   RemoveDirectory(request.directory);
   Invalidate(request.alive);
   SetLastError(error);
}

int EnsureLockDirectory(const Request& request) {
   const std::string& directory = request.directory;
   if (CreateForOwner(request, [&] { return CreateSharedDirectory(directory); })) {
      return kFileErrnoNone;
   }
   if (GetLastError() != kErrorAlreadyExists) {
      return Report("FileLockCreateEntryDirectory", "creation failure on", directory);
   }
   FileStatus status;
   if (GetFileStatus(directory, status, false) && status.type != FileType::kDirectory) {
      Log("FILE: %s: '%s' exists; an old style lock file?\n", "FileLockCreateEntryDirectory",
          directory.c_str());
      return kFileErrnoBusy;
   }
   return kFileErrnoNone;
}

// Draws the digits of a request and makes its entry directory.
int FileLockCreateEntryDirectory(Request& request) {
   uint64_t start = NowMilliseconds();
   int patience = 5;
   while (NowMilliseconds() - start <= kAbandonedAfter) {
      int number = EnsureLockDirectory(request);
      if (number != kFileErrnoNone) {
         return number;
      }
      request.DrawDigits();
      request.choosingSince = NowMilliseconds();
      if (CreateDirectory(request.Path('D'))) {
         request.choosing = true;
         request.published = false;
         return kFileErrnoNone;
      }
      if (GetLastError() == kErrorAccessDenied && patience > 0 &&
          CheckAccess(std::string(ParentPath(request.directory)), kAccessWrite)) {
         --patience;  // another user has made the lock directory, and is about to share it
         FileSleeper(1, 10);
      } else if (GetLastError() != kErrorAlreadyExists && !WasMissing()) {
         return Report(__func__, "creation failure on", request.Path('D'));
      }
   }
   Warning("FILE: %s lack of progress on '%s'\n", __func__, request.directory.c_str());
   return kFileErrnoBusy;
}

// Writes the request's member into a new file, which stays open in `alive`.
bool WriteMember(Request& request, const std::string& path) {
   std::string text = FormatFileLockMember(request.values);
   if (text.size() > kFileLockMemberSize) {
      return Fail(kErrorInvalidParameter);
   }
   text.resize(kFileLockMemberSize);
   const bool created = CreateForOwner(request, [&] {
      constexpr uint32_t kFlags = kOpenRead | kOpenWrite;
      request.alive = OpenFile(path, kFlags, OpenAction::kCreateNew);
      return static_cast<bool>(request.alive);
   });
   const int file = request.alive.Get();
   // Whoever wants the lock must be able to read it, whatever the umask says.
   const Permissions readable{request.folder.owner, request.folder.group, 0644, ""};
   size_t written = 0;
   return created && (SetPermissions(file, readable), true) &&
          WriteFile(file, text.data(), text.size(), written) && FlushFile(file) &&
          (LockOpenFile(file, false) || GetLastError() == kErrorNotSupported);
}

int FileLockCreateMemberFile(Request& request) {
   std::string entry = request.Path('E');
   if (!WriteMember(request, entry)) {
      return WasMissing() ? kStartAgain : Report(__func__, "write of", entry, " failed");
   }
   if (!RenameFile(entry, request.Path('M'), false)) {
      return WasMissing() ? kStartAgain : Report(__func__, "FileRename of", entry, " failed");
   }
   request.published = true;
   return kFileErrnoNone;
}

// Always "not found": in a shared folder only the owner of a damaged member can remove it, and
// until then it keeps nobody out.
int RemoveProblematicMember(const std::string& path, std::string_view text) {
   constexpr char kFunction[] = "FileLockMemberValues";
   if (!RemoveFile(path)) {
      return kFileErrnoNotFound;
   }
   if (text.size() != kFileLockMemberSize) {
      Warning("FILE: %s file '%s': size %I64u, required size %I64d\n", kFunction, path.c_str(),
              static_cast<uint64_t>(text.size()), static_cast<int64_t>(kFileLockMemberSize));
   }
   Warning("FILE: %s removing problematic lock file '%s'\n", kFunction, path.c_str());
   const std::vector<std::string_view> fields = SplitFileLockMember(text);
   if (!fields.empty()) {
      Log("FILE: %s '%s' contents are:\n", kFunction, path.c_str());
   }
   for (size_t i = 0; i < fields.size(); ++i) {
      // Anybody may have written this.
      const Util_Owned<> shown(
            Unicode_EscapeBuffer(fields[i].data(), fields[i].size(), kEncodingUtf8));
      Log("FILE: %s %s argv[%u]: '%s'\n", kFunction, path.c_str(), static_cast<uint32_t>(i),
          shown.get());
   }
   return kFileErrnoNotFound;
}

// Reads a member. One that is gone, or that no writer of members can have left, is "not found".
int FileLockMemberValues(const std::string& path, FileLockValues& values) {
   char buffer[kFileLockMemberSize + 1];
   size_t length = 0;
   FileDescriptor file = OpenFile(path, kOpenRead | kOpenRegular, OpenAction::kOpen);
   if (!file) {
      return WasMissing() ? int{kFileErrnoNotFound} : Report(__func__, "open failure on", path);
   }
   if (!ReadFile(file.Get(), buffer, sizeof buffer, length)) {
      return Report(__func__, "read failure on", path);
   }
   const std::string_view text(buffer, length);
   return length == kFileLockMemberSize && ParseFileLockMember(text, values)
                ? int{kFileErrnoNone}
                : RemoveProblematicMember(path, text);
}

// Reads a member. One whose writer has ended, or that was left in a directory that has been moved,
// is "not found", and is cleared away by whoever may do that.
int ReadLivingMember(const Request& request, const std::string& name, FileLockValues& values) {
   std::string path = request.In(name);
   int number = FileLockMemberValues(path, values);
   if (number != kFileErrnoNone || !FileLockMachineIDMatch(values.machineId)) {
      return number;
   }
   std::string reason;
   if (!IsFileLockMemberAlive(path, values)) {
      reason = "invalid executionID " + values.executionId + '.';
   } else if (!values.locationChecksum.empty() &&
              values.locationChecksum != request.values.locationChecksum &&
              !IsFileLockMemberHeld(path, values)) {
      reason = "lock file has been moved.";
   } else {
      return kFileErrnoNone;
   }
   if (RemoveFile(path)) {
      Log("FILE: %s discarding %s from %s': %s\n", "FileLockScanDirectory", name.c_str(),
          request.directory.c_str(), reason.c_str());
   }
   return kFileErrnoNotFound;
}

int ReportUnreadable(const Request& request) {
   Log("FILE: %s: Could not read the directory '%s': %d\n", "FileLockScanDirectory",
       request.directory.c_str(), GetLastError());
   return kErrorLockViolation;
}

int ListLockDirectory(Request& request, char kind, std::vector<std::string>& names) {
   DirectoryEntry entry;
   names.clear();
   while (request.reader.Next(entry)) {
      if (entry.name[0] == kind && IsProtocolName(entry.name)) {
         names.push_back(std::move(entry.name));
      }
   }
   return GetLastError() == kErrorNoMoreFiles ? int{kFileErrnoNone} : ReportUnreadable(request);
}

// Raises the request's number above those of all members.
int FileLockNumberScan(Request& request) {
   std::vector<std::string> names;
   if (!request.reader.Open(request.directory)) {
      return WasMissing() ? kStartAgain : ReportUnreadable(request);
   }
   int number = ListLockDirectory(request, 'M', names);
   if (std::find(names.begin(), names.end(), request.Name('M')) != names.end()) {
      // Another request drew the same digits earlier, and is past its choosing.
      RemoveDirectory(request.Path('D'));
      request.choosing = false;
      return kStartAgain;
   }
   for (size_t i = 0; i < names.size() && number == kFileErrnoNone; ++i) {
      FileLockValues values;
      number = ReadLivingMember(request, names[i], values);
      if (number == kFileErrnoNotFound) {
         number = kFileErrnoNone;
      } else {
         request.values.lamportNumber =
               std::max(request.values.lamportNumber, values.lamportNumber);
      }
   }
   // Only a damaged member has the last number.
   const bool wraps = ++request.values.lamportNumber == 0;
   return number == kFileErrnoNone && wraps ? int{kFileErrnoBusy} : number;
}

// The entry directory of a request that is choosing its number. Names are used again.
struct Chooser {
   std::string name;
   uint64_t device = 0;
   uint64_t inode = 0;
   std::chrono::system_clock::time_point created{};

   bool IsSameDirectory(const Chooser& other) const {
      return device == other.device && inode == other.inode && created == other.created;
   }
};

Chooser GetChooser(const Request& request, const std::string& name) {
   FileStatus status;
   return GetFileStatus(request.In(name), status, false)
                ? Chooser{name, status.device, status.inode, status.created}
                : Chooser{name};
}

// Those that this process has watched for so long that they are dead, and could not remove: another
// user's, in a shared folder. It does not wait for them again.
class GivenUpChoosers {
public:
   static bool Has(const Chooser& chooser) {
      const MutexLock lock(sMutex);
      return std::ranges::any_of(
            List(), [&](const Chooser& other) { return other.IsSameDirectory(chooser); });
   }
   static void Add(const Chooser& chooser) {
      constexpr size_t kMost = 1000;
      const MutexLock lock(sMutex);
      if (List().size() == kMost) {
         List().erase(List().begin());
      }
      List().push_back(chooser);
   }

private:
   static std::vector<Chooser>& List() TARVEX_REQUIRES(sMutex) {
      static auto& list = *new std::vector<Chooser>;
      return list;
   }
   static Mutex sMutex;
};

constinit Mutex GivenUpChoosers::sMutex;

void DiscardChooser(const Request& request, const Chooser& chooser) {
   Log("FILE: %s discarding %s data from '%s'.\n", "FileLockScanner", chooser.name.c_str(),
       request.directory.c_str());
   // If it is gone after all, the member is that of a living request.
   if (RemoveDirectory(request.In(chooser.name))) {
      for (char kind : {'M', 'E'}) {
         FileLockRemoveLockingFile(request.In(kind + chooser.name.substr(1)));
      }
   } else if (!WasMissing()) {
      GivenUpChoosers::Add(chooser);
   }
}

// Waits for those who were choosing when this request had published its number: who comes later
// gets a higher one. An entry that stays for 8 s belongs to a request that died.
int WaitForChoosers(Request& request) {
   std::vector<std::string> names;
   std::vector<Chooser> choosers;
   request.reader.Rewind();
   int number = ListLockDirectory(request, 'D', names);
   for (const std::string& name : names) {
      const Chooser chooser = GetChooser(request, name);
      if (!GivenUpChoosers::Has(chooser)) {
         choosers.push_back(chooser);
      }
   }
   uint32_t pause = 5;
   for (uint32_t waited = 0; number == kFileErrnoNone && !choosers.empty(); waited += pause) {
      if (waited > kAbandonedAfter) {
         for (const Chooser& chooser : choosers) {
            DiscardChooser(request, chooser);
         }
         break;
      }
      pause = std::min(2 * pause, kChoosingPoll);
      FileSleeper(pause, pause);
      request.reader.Rewind();
      number = ListLockDirectory(request, 'D', names);
      std::erase_if(choosers, [&](const Chooser& chooser) {
         return std::ranges::count(names, chooser.name) == 0 ||
                !chooser.IsSameDirectory(GetChooser(request, chooser.name));
      });
   }
   return number;
}

// One sleep of a wait: short at first, later a tenth of the time waited.
int FileLockSleeper(const Request& request) {
   uint64_t elapsed = NowMilliseconds() - request.start;
   if (request.maximumWait == 0 ||
       (request.maximumWait != kFileLockWaitForever && elapsed >= request.maximumWait)) {
      return kFileErrnoTimedOut;
   }
   uint64_t longest = elapsed <= 2000 ? 100 : std::min<uint64_t>(elapsed / 10, 2000);
   FileSleeper(static_cast<uint32_t>(longest / 2), static_cast<uint32_t>(longest));
   return kFileErrnoNone;
}

void LogTimeout(const std::string& path, const FileLockValues& values) {
   bool local = FileLockMachineIDMatch(values.machineId);
   Log(local ? "FILE: %s timeout on '%s' due to a local process '%s'\n"
             : "FILE: %s timeout on '%s' due to another machine '%s'\n",
       "FileLockWaitForPossession", path.c_str(),
       (local ? values.executionId : values.machineId).c_str());
}

// Waits until a member has gone, if it comes before the request and keeps it out. The member is
// read each time: its name may pass to a later request, which waits for this one.
int FileLockWaitForPossession(const Request& request, const std::string& name) {
   for (;;) {
      FileLockValues values;
      int number = ReadLivingMember(request, name, values);
      if (number != kFileErrnoNone) {
         return number == kFileErrnoNotFound ? kFileErrnoNone : number;
      }
      uint32_t mine = request.values.lamportNumber;
      bool ahead = values.lamportNumber < mine ||
                   (values.lamportNumber == mine && name < request.Name('M'));
      if (!ahead || !(values.exclusive || request.values.exclusive)) {
         return kFileErrnoNone;
      }
      number = FileLockSleeper(request);
      if (number != kFileErrnoNone) {
         if (request.maximumWait != 0) {
            LogTimeout(request.In(name), values);
         }
         return number;
      }
   }
}

int WaitForMembers(Request& request) {
   // Two listings: one that runs while a member is renamed and its entry removed may miss both. Who
   // was choosing when this request published its number is in the first as an entry, or in the
   // second as a member; who came later has a higher number.
   const Tarvex::WaitScope wait;
   std::vector<std::string> names;
   int number = WaitForChoosers(request);
   if (number == kFileErrnoNone) {
      request.reader.Rewind();
      number = ListLockDirectory(request, 'M', names);
   }
   for (size_t i = 0; i < names.size() && number == kFileErrnoNone; ++i) {
      if (names[i] != request.Name('M')) {
         number = FileLockWaitForPossession(request, names[i]);
      }
   }
   return number;
}

int PublishMember(Request& request) {
   int number = FileLockNumberScan(request);
   if (number == kFileErrnoNone) {
      number = FileLockCreateMemberFile(request);
   }
   if (number != kFileErrnoNone) {
      return number;
   }
   // Others may have given this one up without being able to remove its entry.
   if (NowMilliseconds() - request.choosingSince > kAbandonedAfter) {
      return kStartAgain;
   }
   if (RemoveDirectory(request.Path('D'))) {
      request.choosing = false;
      return kFileErrnoNone;
   }
   return WasMissing() ? kStartAgain : Report(__func__, "unable to remove", request.Path('D'));
}

// Takes the lock. Unless that succeeds nothing of the request is left. kStartAgain means that its
// digits were in use, or that it stood still for so long, with its machine perhaps, that others
// took it for dead.
int FileLockIntrinsicPortable(Request& request) {
   int number = PublishMember(request);
   if (number == kFileErrnoNone) {
      number = WaitForMembers(request);
   }
   if (number == kFileErrnoNone && !request.HasMember()) {
      request.published = false;
      number = kStartAgain;
   }
   if (number != kFileErrnoNone) {
      Withdraw(request);
   }
   return number;
}

// Takes a lock that nobody else wants, in fewer steps: the lock directory is prepared under another
// name and appears with the member in it. It can only replace an empty one, in which nobody holds
// the lock or is choosing, and who comes later sees the member. Every failure leaves the request to
// the full protocol.
bool TakeFreeLock(Request& request) {
   FileStatus status;
   const std::string prepared = request.Prepared();
   if (GetFileStatus(request.directory, status, false) ||
       !CreateForOwner(request, [&] { return CreateSharedDirectory(prepared); })) {
      return false;
   }
   request.DrawDigits();
   request.values.lamportNumber = 1;
   const std::string member = JoinPath(prepared, request.Name('M'));
   if (WriteMember(request, member) && RenameFile(prepared, request.directory, true) &&
       request.HasMember()) {
      return true;
   }
   RemoveFile(member);
   RemoveDirectory(prepared);
   Invalidate(request.alive);
   request.values.lamportNumber = 0;
   return false;
}

// Removes what a request has left that died in there. A living one that loses its member by this
// does not get the lock: until this request releases it, its renaming fails.
void ClearPrepared(const Request& request) {
   std::vector<DirectoryEntry> entries;
   const std::string prepared = request.Prepared();
   if (ListDirectory(prepared, entries)) {
      for (const DirectoryEntry& entry : entries) {
         if (IsProtocolName(entry.name)) {
            RemoveFile(JoinPath(prepared, entry.name));
         }
      }
      RemoveDirectory(prepared);
   }
}

FileLockToken* FileLockIntrinsic(Request& request, int& number) {
   number = TakeFreeLock(request) ? int{kFileErrnoNone} : kStartAgain;
   while (number == kStartAgain) {
      number = FileLockCreateEntryDirectory(request);
      if (number != kFileErrnoNone) {
         int32_t error = GetLastError();
         RemoveDirectory(request.directory);
         SetLastError(error);
         bool mayNotWrite = number == kFileErrnoAccessDenied || number == kFileErrnoReadOnly;
         if (!mayNotWrite || request.values.exclusive) {
            return nullptr;
         }
         Warning("FILE: %s implicit %s lock succeeded on '%s'.\n", "FileLockIntrinsicPortable", "S",
                 request.path.c_str());
         number = kFileErrnoNone;
         return new FileLockToken{request.directory, "", {}};
      }
      number = FileLockIntrinsicPortable(request);
      if (number == kFileErrnoNone) {
         ClearPrepared(request);
      }
   }
   if (number != kFileErrnoNone) {
      return nullptr;
   }
   return new FileLockToken{request.directory, request.Path('M'), std::move(request.alive)};
}

int FileLockNormalizePath(const char* path, std::string& normalised) {
   constexpr std::string_view kDrive = R"(\\.\PhysicalDrive)";
   if (!path) {
      return kFileErrnoInvalidArgument;
   }
   std::string_view text = path;
   bool isDrive = Ascii_EqualIgnoringCase(text.substr(0, kDrive.size()), kDrive);
   if (!isDrive) {
      // A lock taken through one spelling must be found through every other.
      return ResolveFile(path, normalised) ? kFileErrnoNone
                                           : FileMapErrorToErrno(__func__, GetLastError());
   }
   std::string_view number = text.substr(kDrive.size());
   const Util_Owned<> directory(File_GetSafeTmpDir(true));
   if (!directory || number.find_first_not_of("0123456789") != number.npos) {
      return kFileErrnoInvalidArgument;
   }
   normalised = JoinPath(directory.get(), "pd" + std::string(number));
   return kFileErrnoNone;
}

int FileUnlockIntrinsic(const FileLockToken& token) {
   if (token.member.empty()) {
      return kFileErrnoNone;
   }
   int number = FileDeletionRetry(token.member.c_str(), false, kRetryTime);
   int32_t error = GetLastError();
   if (number != kFileErrnoNone) {
      Invalidate(token.alive);
   }
   RemoveDirectory(token.directory);  // stays while others have members in it
   SetLastError(error);
   return number;
}

void AppendMessage(MsgList** messages, int number) {
   int32_t error = GetLastError();
   MsgList_Append(
         messages,
         "@&!*@*@(msg.fileLock.win32)A file locking error (%d [errno %d]) has occurred: %s", error,
         number, Err_CodeToString(error));
   SetLastError(error);
}

}  // namespace

FileLockToken* FileLock_Lock(const char* path, bool readOnly, uint32_t maximumWait, int* error,
                             MsgList** messages) {
   Request request;
   FileLockToken* token = nullptr;
   int number = FileLockNormalizePath(path, request.path);
   if (number == kFileErrnoNone) {
      const FileLockIdentity& identity = FileLockGetIdentity();
      request.directory = request.path + std::string(kSuffix);
      GetFileStatus(std::string(ParentPath(request.path)), request.folder);
      request.values.machineId = FileLockGetMachineID();
      request.values.executionId = identity.executionId;
      request.values.exclusive = !readOnly;
      request.values.processStart = identity.processStart;
      request.values.processNamespace = identity.processNamespace;
      request.values.locationChecksum = FileLockLocationChecksum(request.directory);
      request.maximumWait = maximumWait;
      token = FileLockIntrinsic(request, number);
   }
   if (!token) {
      if (number == kFileErrnoTimedOut) {
         SetLastError(kErrorLockViolation);
      }
      AppendMessage(messages, number);
   }
   *error = number == kFileErrnoTimedOut ? kFileErrnoNone : number;
   return token;
}

bool FileLock_Unlock(FileLockToken* token, int* error, MsgList** messages) {
   std::unique_ptr<FileLockToken> owned(token);
   *error = FileUnlockIntrinsic(*token);
   if (*error != kFileErrnoNone) {
      AppendMessage(messages, *error);
   }
   return *error == kFileErrnoNone;
}
