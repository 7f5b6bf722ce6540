#include "tarvex/platform/core_image.h"

#include <elf.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace Tarvex::Platform {

namespace {

constexpr uint64_t kPage = 4096;  // the unit in which segments are laid out; a divisor of the page

#if defined(__x86_64__)
constexpr uint16_t kMachine = EM_X86_64;
#elif defined(__aarch64__)
constexpr uint16_t kMachine = EM_AARCH64;
#else
#error "Which machine do core files name here?"
#endif

struct Region {
   uint64_t start;
   uint64_t end;
   uint64_t dumpSize;    // how much of it, from the start, the file holds
   uint64_t fileOffset;  // where a mapped file's part begins
   uint32_t name;        // the mapped file's place in `names`; 0 for none
   uint8_t rights;       // PF_R and the like
   bool sparse;          // pages that were never used can be left out
};

// All of this stands in memory that costs nothing until a dump is written. The format counts
// segments in 16 bits, which is also about as many regions as the system allows.
constexpr size_t kMaxRegions = 65500;
Region regions[kMaxRegions];
size_t regionCount;
char names[256 * 1024];
size_t namesUsed;
uint32_t lastName;

class File {
public:
   explicit File(const char* path) : _descriptor(open(path, O_RDONLY | O_CLOEXEC)) {}
   File(const File&) = delete;
   File& operator=(const File&) = delete;
   ~File() {
      if (_descriptor >= 0) {
         close(_descriptor);
      }
   }
   int Get() const { return _descriptor; }

private:
   const int _descriptor;
};

class LineReader {
public:
   explicit LineReader(const char* path) : _file(path) {}

   // The next line without its end; null after the last.
   char* Next() {
      for (;;) {
         char* const start = _buffer + _start;
         if (void* const end = memchr(start, '\n', _end - _start)) {
            *static_cast<char*>(end) = 0;
            _start = static_cast<char*>(end) - _buffer + 1;
            return start;
         }
         memmove(_buffer, start, _end - _start);
         _end -= _start;
         _start = 0;
         const ssize_t length = read(_file.Get(), _buffer + _end, sizeof _buffer - _end);
         if (length <= 0) {
            return nullptr;
         }
         _end += length;
      }
   }

private:
   File _file;
   char _buffer[16 * 1024];  // paths have 4096 bytes at most
   size_t _start = 0;
   size_t _end = 0;
};

uint32_t KeepName(const char* name) {
   // The parts of one file follow each other.
   if (lastName != 0 && strcmp(names + lastName, name) == 0) {
      return lastName;
   }
   const size_t size = strlen(name) + 1;
   if (size > sizeof names - namesUsed) {
      return 0;
   }
   memcpy(names + namesUsed, name, size);
   lastName = static_cast<uint32_t>(namesUsed);
   namesUsed += size;
   return lastName;
}

// What is known of a region while its lines are read.
struct Mapping {
   bool shared;
   bool mapsFile;
   bool isKernels;          // code that the kernel lends the process
   uint64_t residentSize;   // of which some may be the file's
   uint64_t anonymousSize;  // pages that differ from the file
   uint64_t swappedSize;
};

void DecideWhatToDump(Region& region, const Mapping& mapping) {
   const uint64_t size = region.end - region.start;
   if (!(region.rights & PF_R)) {
      region.dumpSize = 0;
   } else if (mapping.isKernels) {
      region.dumpSize = size;
   } else if (!mapping.mapsFile) {
      region.sparse = !mapping.shared;
      region.dumpSize = mapping.shared || mapping.residentSize + mapping.swappedSize > 0 ? size : 0;
   } else if (mapping.shared) {
      region.dumpSize = 0;  // the file has it
   } else if (mapping.anonymousSize + mapping.swappedSize > 0) {
      region.dumpSize = size;
   } else {
      // The first page of a program or library tells which build it was.
      region.dumpSize = region.fileOffset == 0 ? std::min(size, kPage) : 0;
   }
}

// "start-end rights offset device inode   name"
void ReadRegion(const char* line, Region& region, Mapping& mapping) {
   char* at;
   region = {};
   mapping = {};
   region.start = strtoull(line, &at, 16);
   region.end = strtoull(at + 1, &at, 16);
   const char* const rights = at + 1;
   region.rights = (rights[0] == 'r' ? PF_R : 0) | (rights[1] == 'w' ? PF_W : 0) |
                   (rights[2] == 'x' ? PF_X : 0);
   mapping.shared = rights[3] == 's';
   region.fileOffset = strtoull(rights + 4, &at, 16);
   strtoull(at, &at, 16);  // device: major and
   strtoull(at + 1, &at, 16);
   const uint64_t inode = strtoull(at, &at, 10);
   const std::string_view name = at + strspn(at, " ");
   // Shared memory without a name is a deleted file to the system.
   mapping.mapsFile = inode != 0 && !(mapping.shared && name.ends_with(" (deleted)"));
   mapping.isKernels = name == "[vdso]";
   if (mapping.mapsFile) {
      region.name = KeepName(name.data());
   }
}

void ReadRegions() {
   LineReader reader("/proc/self/smaps");
   Mapping mapping{};
   while (char* const line = reader.Next()) {
      const std::string_view text = line;
      if (line[0] < 'A' || line[0] > 'Z') {
         if (regionCount == kMaxRegions) {
            return;
         }
         ReadRegion(line, regions[regionCount++], mapping);
      } else if (regionCount == 0) {
         continue;
      } else if (text.starts_with("Rss:")) {
         mapping.residentSize = strtoull(line + 4, nullptr, 10);
      } else if (text.starts_with("Anonymous:")) {
         mapping.anonymousSize = strtoull(line + 10, nullptr, 10);
      } else if (text.starts_with("Swap:")) {
         mapping.swappedSize = strtoull(line + 5, nullptr, 10);
      } else if (text.starts_with("VmFlags:")) {  // the last line of each
         Region& region = regions[regionCount - 1];
         DecideWhatToDump(region, mapping);
         // Marked as not to be dumped, or the memory of a device.
         if (text.find(" dd") != text.npos || text.find(" io") != text.npos) {
            region.dumpSize = 0;
         }
      }
   }
}

// Writes small pieces one after another.
class Output {
public:
   Output(int descriptor, uint64_t position) : _descriptor(descriptor), _position(position) {}

   void Add(const void* data, size_t size) {
      const char* from = static_cast<const char*>(data);
      while (size > 0) {
         const size_t part = std::min(size, sizeof _buffer - _used);
         memcpy(_buffer + _used, from, part);
         _used += part;
         from += part;
         size -= part;
         if (_used == sizeof _buffer) {
            Flush();
         }
      }
   }

   void Flush() {
      for (size_t done = 0; done < _used && !_error;) {
         const ssize_t length = pwrite(_descriptor, _buffer + done, _used - done, _position);
         if (length > 0) {
            done += length;
            _position += length;
         } else if (errno != EINTR) {
            _error = Errno::Last();
         }
      }
      _used = 0;
   }

   uint64_t GetPosition() const { return _position + _used; }
   Errno GetError() const { return _error; }

private:
   const int _descriptor;
   uint64_t _position;
   Errno _error;
   size_t _used = 0;
   char _buffer[8 * 1024];
};

constexpr size_t Aligned(size_t size) {
   return (size + 3) & ~size_t{3};
}

void AddPadding(Output& output, size_t size) {
   output.Add("\0\0\0", Aligned(size) - size);
}

void AddNoteHeader(Output& output, uint32_t type, size_t size) {
   constexpr char kOwner[8] = "CORE";
   const Elf64_Nhdr header{5, static_cast<uint32_t>(size), type};
   output.Add(&header, sizeof header);
   output.Add(kOwner, sizeof kOwner);
}

void AddNote(Output& output, uint32_t type, const void* data, size_t size) {
   AddNoteHeader(output, type, size);
   output.Add(data, size);
   AddPadding(output, size);
}

size_t ReadWhole(const char* path, char* buffer, size_t size) {
   const File file(path);
   size_t used = 0;
   ssize_t length;
   while (used < size && (length = read(file.Get(), buffer + used, size - used)) > 0) {
      used += length;
   }
   return used;
}

// Tells a debugger where the program lies. Read at load: a process that has changed its user may
// not any more.
char auxiliaryVector[4096];
const size_t auxiliaryVectorSize =
      ReadWhole("/proc/self/auxv", auxiliaryVector, sizeof auxiliaryVector);

void AddThread(Output& output, const ThreadRegisters& thread) {
   prstatus_t status{};
   status.pr_pid = thread.id;
   memcpy(&status.pr_reg, &thread.values, sizeof status.pr_reg);
   AddNote(output, NT_PRSTATUS, &status, sizeof status);
}

void AddProcess(Output& output, int32_t processId) {
   prpsinfo_t process{};
   process.pr_sname = 'R';
   process.pr_pid = processId;
   char path[4096];
   const ssize_t length = readlink("/proc/self/exe", path, sizeof path - 1);
   path[std::max<ssize_t>(length, 0)] = 0;
   const char* const slash = strrchr(path, '/');
   const std::string_view name = slash ? slash + 1 : path;
   memcpy(process.pr_fname, name.data(), std::min(name.size(), sizeof process.pr_fname - 1));
   const size_t size =
         ReadWhole("/proc/self/cmdline", process.pr_psargs, sizeof process.pr_psargs - 1);
   std::replace(process.pr_psargs, process.pr_psargs + std::max<size_t>(size, 1) - 1, '\0', ' ');
   AddNote(output, NT_PRPSINFO, &process, sizeof process);
}

// Which files were mapped where.
void AddFiles(Output& output) {
   uint64_t count = 0;
   size_t size = 2 * sizeof(uint64_t);
   for (size_t i = 0; i < regionCount; ++i) {
      if (regions[i].name != 0) {
         ++count;
         size += 3 * sizeof(uint64_t) + strlen(names + regions[i].name) + 1;
      }
   }
   AddNoteHeader(output, NT_FILE, size);
   const uint64_t head[] = {count, kPage};
   output.Add(head, sizeof head);
   for (size_t i = 0; i < regionCount; ++i) {
      const Region& region = regions[i];
      if (region.name != 0) {
         const uint64_t place[] = {region.start, region.end, region.fileOffset / kPage};
         output.Add(place, sizeof place);
      }
   }
   for (size_t i = 0; i < regionCount; ++i) {
      if (regions[i].name != 0) {
         output.Add(names + regions[i].name, strlen(names + regions[i].name) + 1);
      }
   }
   AddPadding(output, size);
}

void AddHeaders(Output& output, uint64_t notesStart, uint64_t notesEnd, uint64_t dataStart) {
   Elf64_Ehdr header{};
   memcpy(header.e_ident, ELFMAG, SELFMAG);
   header.e_ident[EI_CLASS] = ELFCLASS64;
   header.e_ident[EI_DATA] = ELFDATA2LSB;
   header.e_ident[EI_VERSION] = EV_CURRENT;
   header.e_type = ET_CORE;
   header.e_machine = kMachine;
   header.e_version = EV_CURRENT;
   header.e_phoff = sizeof header;
   header.e_ehsize = sizeof header;
   header.e_phentsize = sizeof(Elf64_Phdr);
   header.e_phnum = static_cast<uint16_t>(regionCount + 1);
   output.Add(&header, sizeof header);

   Elf64_Phdr notes{};
   notes.p_type = PT_NOTE;
   notes.p_offset = notesStart;
   notes.p_filesz = notesEnd - notesStart;
   output.Add(&notes, sizeof notes);
   for (size_t i = 0; i < regionCount; ++i) {
      const Region& region = regions[i];
      Elf64_Phdr segment{};
      segment.p_type = PT_LOAD;
      segment.p_flags = region.rights;
      segment.p_offset = dataStart;
      segment.p_vaddr = region.start;
      segment.p_filesz = region.dumpSize;
      segment.p_memsz = region.end - region.start;
      segment.p_align = kPage;
      output.Add(&segment, sizeof segment);
      dataStart += region.dumpSize;
   }
}

// Leaves a gap in the file where memory cannot be read, as past the end of a mapped file.
Errno WriteMemory(int descriptor, uint64_t position, uint64_t address, uint64_t size) {
   constexpr uint64_t kPart = 16 * 1024 * 1024;  // whoever waits sees progress
   while (size > 0) {
      const void* const memory = reinterpret_cast<const void*>(address);
      ssize_t length = pwrite(descriptor, memory, std::min(size, kPart), position);
      if (length < 0 && errno == EINTR) {
         continue;
      }
      if (length < 0 && errno == EFAULT) {
         length = std::min(size, kPage - address % kPage);
      }
      if (length <= 0) {
         return length < 0 ? Errno::Last() : Errno{EIO};
      }
      position += length;
      address += length;
      size -= length;
   }
   return {};
}

bool IsZero(const uint64_t* page, uint64_t size) {
   return std::all_of(page, page + size / sizeof *page, [](uint64_t word) { return word == 0; });
}

// Finds out which of these pages have ever been used.
void FindUsedPages(int pageMap, uint64_t address, uint64_t count, uint64_t pageSize,
                   uint64_t* used) {
   constexpr uint64_t kPresent = uint64_t{3} << 62;  // in memory or swapped out
   const auto wanted = static_cast<ssize_t>(count * sizeof *used);
   const bool known = pread(pageMap, used, wanted, address / pageSize * sizeof *used) == wanted;
   for (uint64_t i = 0; i < count; ++i) {
      // A process that has changed its user may not read its page map.
      used[i] =
            known ? used[i] & kPresent
                  : !IsZero(reinterpret_cast<const uint64_t*>(address + i * pageSize), pageSize);
   }
}

// Lets a region begin and end with pages that were used: most of a thread's stack never is.
void Trim(Region& region, int pageMap) {
   const uint64_t pageSize = sysconf(_SC_PAGESIZE);
   uint64_t first = region.end, last = region.end;
   uint64_t used[512];
   for (uint64_t address = region.start; address < region.end;) {
      const uint64_t count = std::min<uint64_t>(std::size(used), (region.end - address) / pageSize);
      FindUsedPages(pageMap, address, count, pageSize, used);
      for (uint64_t i = 0; i < count; ++i, address += pageSize) {
         if (used[i]) {
            first = std::min(first, address);
            last = address + pageSize;
         }
      }
   }
   if (first < region.end) {
      region.start = first;
      region.dumpSize = last - first;
   }
}

Errno WriteUsedPages(int descriptor, int pageMap, uint64_t position, const Region& region) {
   const uint64_t pageSize = sysconf(_SC_PAGESIZE);
   uint64_t used[512];
   const uint64_t end = region.start + region.dumpSize;
   for (uint64_t address = region.start; address < end;) {
      const uint64_t count = std::min<uint64_t>(std::size(used), (end - address) / pageSize);
      FindUsedPages(pageMap, address, count, pageSize, used);
      for (uint64_t first = 0; first < count; ++first) {
         uint64_t last = first;
         while (last < count && used[last]) {
            ++last;
         }
         const uint64_t start = address + first * pageSize;
         const Errno error = WriteMemory(descriptor, position + (start - region.start), start,
                                         (last - first) * pageSize);
         if (error) {
            return error;
         }
         first = last;
      }
      address += count * pageSize;
   }
   return {};
}

Errno WriteRegions(int descriptor, int pageMap, uint64_t position) {
   for (size_t i = 0; i < regionCount; ++i) {
      const Region& region = regions[i];
      const Errno error = region.sparse && region.dumpSize > 0
                                ? WriteUsedPages(descriptor, pageMap, position, region)
                                : WriteMemory(descriptor, position, region.start, region.dumpSize);
      if (error) {
         return error;
      }
      position += region.dumpSize;
   }
   // What ends in a gap needs its length.
   return ftruncate(descriptor, position) == 0 ? Errno{} : Errno::Last();
}

Errno Write(int descriptor, int32_t processId, const ThreadRegisters* threads,
            int32_t threadCount) {
   ReadRegions();
   if (regionCount == 0) {
      return {ENODATA};
   }
   const File pageMap("/proc/self/pagemap");
   for (size_t i = 0; i < regionCount; ++i) {
      if (regions[i].sparse && regions[i].dumpSize > 0) {
         Trim(regions[i], pageMap.Get());
      }
   }
   const uint64_t notesStart = sizeof(Elf64_Ehdr) + (regionCount + 1) * sizeof(Elf64_Phdr);
   Output notes(descriptor, notesStart);
   for (int32_t i = 0; i < threadCount; ++i) {
      AddThread(notes, threads[i]);
      if (i == 0) {
         AddProcess(notes, processId);
         AddNote(notes, NT_AUXV, auxiliaryVector, auxiliaryVectorSize);
         AddFiles(notes);
      }
   }
   const uint64_t notesEnd = notes.GetPosition();
   notes.Flush();
   const uint64_t dataStart = (notesEnd + kPage - 1) & ~(kPage - 1);
   Output headers(descriptor, 0);
   AddHeaders(headers, notesStart, notesEnd, dataStart);
   headers.Flush();
   const Errno error = notes.GetError() ? notes.GetError() : headers.GetError();
   return error ? error : WriteRegions(descriptor, pageMap.Get(), dataStart);
}

}  // namespace

Errno WriteCoreImage(int descriptor, int32_t processId, const ThreadRegisters* threads,
                     int32_t threadCount) {
   regionCount = 0;
   namesUsed = 1;
   lastName = 0;
   return Write(descriptor, processId, threads, threadCount);
}

}  // namespace Tarvex::Platform
