/*
 * Writes and reads the one-line text by which a lock request describes itself, and judges from it
 * whether the writer still lives. The identity and the machine id made here go into the line,
 * ParseFileLockMember turns it back into values, and the two checks at the end take those values.
 * They go by the process id where it means something here, and otherwise by whether the member
 * file itself is locked. Published ids are never freed, so the references handed out stay good in
 * other threads.
 */
#include "tarvex/lib/file/file_lock_member.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <vector>

#include "tarvex/lib/host/host_info.h"
#include "tarvex/lib/host/uuid.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/string/base64.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/process.h"

using namespace Tarvex::Platform;

namespace {

// Marks the newer form of machine id; FileLockMachineIDMatch tells the two forms apart by it.
constexpr std::string_view kUuidPrefix = "uuid=";
constexpr size_t kMostFields = 16;
constexpr size_t kLongestProgramName = 64;

// The cast matters: isspace is undefined for a negative char, as in a program name that is not
// ASCII.
bool IsBlank(char character) {
   return isspace(static_cast<unsigned char>(character));
}

// The whole text must be a number. On "12x" the result is false but 12 has been stored; on "x" the
// number keeps its earlier value.
template <typename Number>
bool ParseNumber(std::string_view text, Number& number) {
   auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
   return error == std::errc() && end == text.data() + text.size();
}

// Packs the hash into bytes 0 to 3 and the hardware id into bytes 4 to 11, lowest byte first.
// Twelve bytes make 16 characters of Base64, which fit into the 20 with their end. The string is
// never destroyed, so it can be used while the process exits.
const std::string& FileLockOldMachineID() {
   static const std::string& id = *new std::string([] {
      uint32_t hostHash = 0;
      uint64_t hardwareId = 0;
      Hostinfo_MachineID(&hostHash, &hardwareId);
      unsigned char bytes[12];
      for (int i = 0; i < 12; ++i) {
         bytes[i] =
               static_cast<unsigned char>(i < 4 ? hostHash >> 8 * i : hardwareId >> 8 * (i - 4));
      }
      char text[20] = "";
      Base64_Encode(bytes, sizeof bytes, text, sizeof text, nullptr);
      std::replace(text, text + strlen(text), '/', '-');
      return std::string(text);
   }());
   return id;
}

// A process keeps its member file locked as long as it holds the lock. Nothing where the file
// system has no such locks.
std::optional<bool> IsMemberFileLocked(const std::string& path) {
   // Some network file systems want the right to write for this test.
   constexpr uint32_t kFlags = kOpenRead | kOpenRegular;
   FileDescriptor member = OpenFile(path, kFlags | kOpenWrite, OpenAction::kOpen);
   if (!member) {
      member = OpenFile(path, kFlags, OpenAction::kOpen);
   }
   // Getting the lock proves that nobody else holds it. A file that cannot be opened, or a refusal
   // for another reason, proves nothing, and the callers then choose the answer with value_or.
   if (member && LockOpenFile(member.Get(), true)) {
      return false;
   }
   return member && GetLastError() == kErrorLockViolation ? std::optional(true) : std::nullopt;
}

}  // namespace

// The entry carries its process id because a forked child inherits the pointer: the child finds
// its parent's id there and makes an entry of its own.
const FileLockIdentity& FileLockGetIdentity() {
   struct Entry {
      int process;
      FileLockIdentity identity;
   };
   static std::atomic<const Entry*> current{nullptr};
   int process = GetProcessId();
   const Entry* entry = current.load(std::memory_order_acquire);
   const bool isOwn = entry && entry->process == process;
   // Without a free descriptor the start is unknown, and asked for again later.
   uint64_t start = isOwn ? entry->identity.processStart : 0;
   if (start == 0) {
      start = GetProcessStart(process);
   }
   // A start that is still 0 equals the kept one, so the entry stays until the start becomes
   // known.
   if (!isOwn || start != entry->identity.processStart) {
      std::string program(PathName(GetProgramPath()).substr(0, kLongestProgramName));
      // Blanks separate the fields of a member, so none may get into the id. Process 12 with start
      // 34 and program "my app" becomes "12-34(my_app)".
      std::replace_if(program.begin(), program.end(), IsBlank, '_');
      std::string id = std::to_string(process) + '-' + std::to_string(start);
      if (!program.empty()) {
         id += '(' + program + ')';
      }
      auto own = std::make_unique<const Entry>(Entry{process, {id, start, GetProcessNamespace()}});
      // An earlier entry is never freed: it may be in use.
      if (current.compare_exchange_strong(entry, own.get(), std::memory_order_acq_rel)) {
         // When another thread was first, the failed exchange has put its entry into `entry`, and
         // ours is freed.
         entry = own.release();
      }
   }
   return entry->identity;
}

const std::string& FileLockGetMachineID() {
   static std::atomic<const std::string*> kept{nullptr};
   const std::string* id = kept.load(std::memory_order_acquire);
   if (id) {
      return *id;
   }
   const Util_Owned<> uuid(UUID_GetHardwareUuidText());
   if (!uuid || !*uuid) {
      // Not kept, so the next call asks for the UUID again.
      return FileLockOldMachineID();  // perhaps only this time
   }
   auto own = std::make_unique<std::string>(std::string(kUuidPrefix) + uuid.get());
   std::replace_if(own->begin(), own->end(), IsBlank, '-');
   return kept.compare_exchange_strong(id, own.get(), std::memory_order_acq_rel) ? *own.release()
                                                                                 : *id;
}

// A writer of the older form is compared with our older id, since one machine may appear under
// both.
bool FileLockMachineIDMatch(const std::string& theirs) {
   const std::string& mine = FileLockGetMachineID();
   bool older = mine.starts_with(kUuidPrefix) && !theirs.starts_with(kUuidPrefix);
   return theirs == (older ? FileLockOldMachineID() : mine);
}

// Ignores the case of ASCII letters and wraps at 32 bits. "A" and "a" both give 5381 * 33 + 97,
// that is "177670".
std::string FileLockLocationChecksum(std::string_view lockDirectory) {
   uint32_t hash = 5381;
   for (char character : lockDirectory) {
      hash = hash * 33 + static_cast<unsigned char>(Ascii_ToLower(character));
   }
   return std::to_string(hash);
}

// Gives for example "uuid=a 12-34(app) 7 X 34 lc=177670 ns=9". Without "ns=" the reader gets 0
// back.
std::string FormatFileLockMember(const FileLockValues& values) {
   std::string line = values.machineId + ' ' + values.executionId + ' ' +
                      std::to_string(values.lamportNumber) + (values.exclusive ? " X " : " S ") +
                      std::to_string(values.processStart) + " lc=" + values.locationChecksum;
   if (values.processNamespace != 0) {
      line += " ns=" + std::to_string(values.processNamespace);
   }
   return line;
}

// Stops at the first zero byte, where the padding of the file begins. The views point into `text`,
// which has to outlive them.
std::vector<std::string_view> SplitFileLockMember(std::string_view text) {
   std::vector<std::string_view> fields;
   text = text.substr(0, text.find('\0'));
   for (size_t at = text.find_first_not_of(' '); at < text.size();) {
      size_t end = std::min(text.find(' ', at), text.size());
      fields.push_back(text.substr(at, end - at));
      at = text.find_first_not_of(' ', end);
   }
   return fields;
}

// Five fields have fixed places, and name=value pairs follow. On false, `values` may be partly
// filled.
bool ParseFileLockMember(std::string_view text, FileLockValues& values) {
   std::vector<std::string_view> fields = SplitFileLockMember(text);
   if (fields.size() < 5 || fields.size() > kMostFields) {
      return false;
   }
   values = {};
   values.machineId = fields[0];
   values.executionId = fields[1];
   // With "12" and start "34" the id becomes "12-34", which FileLockValidExecutionID can read.
   if (fields.size() == 6 && fields[1].find_first_of("-()") == std::string_view::npos) {
      // An older form keeps the start of the process apart.
      values.executionId.append("-").append(fields[4]);
   }
   ParseNumber(fields[4], values.processStart);
   for (size_t i = 5; i < fields.size(); ++i) {
      size_t equals = fields[i].find('=');
      // Refuses "=x", "lc=" and a field without '=', for which `equals` is npos. Unknown names
      // pass, so a writer may add some.
      if (equals == 0 || equals >= fields[i].size() - 1) {
         return false;
      }
      std::string_view name = fields[i].substr(0, equals);
      std::string_view value = fields[i].substr(equals + 1);
      if (name == "lc") {
         values.locationChecksum = value;
      } else if (name == "ns") {
         ParseNumber(value, values.processNamespace);
      }
   }
   values.exclusive = fields[3] == "X";
   return ParseNumber(fields[2], values.lamportNumber) && (fields[3] == "X" || fields[3] == "S");
}

// Doubt counts as alive, because a wrong "ended" would let a second holder in.
bool FileLockValidExecutionID(const std::string& executionId) {
   const char* end = executionId.data() + executionId.size();
   int process = 0;
   uint64_t start = 0;
   auto id = std::from_chars(executionId.data(), end, process);
   if (id.ec != std::errc()) {
      return true;
   }
   if (FindProcess(process) != ProcessExistence::kExists) {
      return FindProcess(process) == ProcessExistence::kUnknown;
   }
   if (id.ptr == end || *id.ptr != '-' ||
       std::from_chars(id.ptr + 1, end, start).ec != std::errc() || start == 0) {
      return true;
   }
   // Another start means that the number now belongs to a later process; 0 means that the start
   // could not be read.
   uint64_t actual = GetProcessStart(process);
   return actual == 0 || actual == start;
}

// Where neither the id nor the file lock gives an answer, a member of another namespace counts as
// alive and one of another boot as dead.
bool IsFileLockMemberAlive(const std::string& path, const FileLockValues& values) {
   const FileLockIdentity& own = FileLockGetIdentity();
   const bool sameNamespace = values.processNamespace == 0 || own.processNamespace == 0 ||
                              values.processNamespace == own.processNamespace;
   // The upper half of a start is compared as the boot.
   const bool sameBoot = values.processStart >> 32 == own.processStart >> 32;
   if (sameNamespace && (sameBoot || values.processNamespace == 0)) {
      return FileLockValidExecutionID(values.executionId);
   }
   // The process's id says nothing here: it is of another container, or this machine has restarted
   // since, or it runs on a clone of this machine.
   return IsMemberFileLocked(path).value_or(!sameNamespace);
}

bool IsFileLockMemberHeld(const std::string& path, const FileLockValues& values) {
   const bool isOwn = values.executionId == FileLockGetIdentity().executionId;
   // Other writers do not lock their files.
   return values.processNamespace == 0 ? !isOwn : IsMemberFileLocked(path).value_or(!isOwn);
}
