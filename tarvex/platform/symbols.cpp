#include "tarvex/platform/symbols.h"

#include <backtrace.h>
#include <cxxabi.h>
#include <link.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>

#include "tarvex/platform/module.h"

namespace Tarvex::Platform {

namespace {

// Room for reading the program, so that a panic can name its functions although memory has run out.
// Not the heap's, which would take whatever is given back to it. Takes addresses only.
constexpr size_t kRoomSize = 64 * 1024 * 1024;

void* TakeRoom() {
   void* const room =
         mmap(nullptr, kRoomSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
   return room == MAP_FAILED ? nullptr : room;
}

std::atomic<void*> room{TakeRoom()};

void MakeRoom() {
   if (void* const taken = room.exchange(nullptr)) {
      munmap(taken, kRoomSize);
   }
}

void IgnoreError(void*, const char*, int) {}

// It reads the list of modules once, and is never freed, by the library's design.
constinit std::atomic<backtrace_state*> latestState{nullptr};

void MakeState() {
   if (backtrace_state* const made = backtrace_create_state(nullptr, 1, IgnoreError, nullptr)) {
      latestState = made;
   }
}

// Those that were loaded when a state was made, by their bases.
constinit std::atomic<uintptr_t> knownModules[1024];

// False for one that was known, and when there is no more room.
bool IsNewModule(const void* address) {
   Module module;
   if (!FindModule(address, module)) {
      return false;
   }
   for (std::atomic<uintptr_t>& known : knownModules) {
      uintptr_t other = 0;
      if (known.compare_exchange_strong(other, module.base)) {
         return true;
      }
      if (other == module.base) {
         return false;
      }
   }
   return false;
}

int AddModule(dl_phdr_info* info, size_t, void*) {
   const auto* const end = info->dlpi_phdr + info->dlpi_phnum;
   const auto* const segment = std::find_if(
         info->dlpi_phdr, end, [](const ElfW(Phdr) & header) { return header.p_type == PT_LOAD; });
   if (segment != end) {
      IsNewModule(reinterpret_cast<const void*>(info->dlpi_addr + segment->p_vaddr));
   }
   return 0;
}

std::string Demangle(const char* name) {
   int status;
   const std::unique_ptr<char, decltype(&std::free)> text(
         abi::__cxa_demangle(name, nullptr, nullptr, &status), &std::free);
   return text ? text.get() : name;
}

// Called for each function that was inlined at the address, innermost first; the first one has the
// line that ran.
int TakeLine(void* data, uintptr_t, const char* file, int line, const char* function) {
   auto& symbol = *static_cast<RawSymbol*>(data);
   if (file && line > 0) {
      symbol.file = file;
      symbol.line = line;
   }
   if (function) {
      symbol.function = function;
   }
   return 0;
}

void TakeFunction(void* data, uintptr_t, const char* name, uintptr_t, uintptr_t) {
   if (name) {
      static_cast<RawSymbol*>(data)->function = name;
   }
}

}  // namespace

void NoticeModule(const void* address) {
   if (IsNewModule(address)) {
      MakeState();
      dl_iterate_phdr(AddModule, nullptr);
   }
}

bool LoadSymbols() {
   Symbol symbol;
   return FindSymbol(reinterpret_cast<const char*>(&LoadSymbols) + 1, symbol) && symbol.line > 0;
}

bool FindRawSymbol(const void* returnAddress, RawSymbol& symbol) {
   symbol = RawSymbol();
   MakeRoom();
   if (!latestState) {
      MakeState();
   }
   if (backtrace_state* const state = latestState) {
      // The return address may belong to the next line already, or to the next function.
      const uintptr_t call = reinterpret_cast<uintptr_t>(returnAddress) - 1;
      backtrace_pcinfo(state, call, TakeLine, IgnoreError, &symbol);
      // The symbol table has the full name of the function that really is at the address.
      backtrace_syminfo(state, call, TakeFunction, IgnoreError, &symbol);
   }
   return symbol.function != nullptr;
}

bool FindSymbol(const void* returnAddress, Symbol& symbol) {
   symbol = Symbol();
   RawSymbol raw;
   NoticeModule(returnAddress);
   if (!FindRawSymbol(returnAddress, raw)) {
      return false;
   }
   symbol.function = Demangle(raw.function);
   symbol.file = raw.file ? raw.file : "";
   symbol.line = raw.line;
   return true;
}

// "_Z", then one name or, between N and E, several; each is its length and its text. "T" and one or
// two offsets before them belong to the way in through a base class.
void WriteReadableName(const char* linkerName, char* buffer, size_t size) {
   constexpr std::string_view kUnnamed = "_GLOBAL__N_1";
   const auto skip = [](const char*& at, const char* text) {
      const size_t length = strlen(text);
      const bool stands = strncmp(at, text, length) == 0;
      at += stands ? length : 0;
      return stands;
   };
   const auto keepAsItIs = [&] { snprintf(buffer, size, "%s", linkerName); };
   const char* at = linkerName;
   if (!skip(at, "_Z")) {
      return keepAsItIs();
   }
   for (int offsets = !skip(at, "T") ? 0 : skip(at, "c") ? 2 : 1; offsets > 0; --offsets) {
      for (int numbers = skip(at, "v") ? 2 : 1; numbers > 0; --numbers) {
         at += strcspn(at, "_");
         skip(at, "_");
      }
   }
   const bool isNested = skip(at, "N");
   skip(at, "K");
   size_t used = 0;
   do {
      skip(at, "L");
      char* end;
      std::string_view part = skip(at, "St") ? "std" : "";
      if (part.empty()) {
         const size_t length = *at >= '1' && *at <= '9' ? strtoul(at, &end, 10) : 0;
         if (length == 0 || strnlen(end, length) < length) {
            return keepAsItIs();
         }
         part = std::string_view(end, length);
         at = end + length;
      }
      part = part == kUnnamed ? "(anonymous namespace)" : part;
      const int length = snprintf(buffer + used, size - used, "%s%.*s", used > 0 ? "::" : "",
                                  static_cast<int>(part.size()), part.data());
      used = std::min(used + length, size - 1);
   } while (isNested && *at != 'E');
   if (*at == 'I') {
      keepAsItIs();
   }
}

}  // namespace Tarvex::Platform
