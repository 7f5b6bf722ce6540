#include "tarvex/platform/symbols.h"

#include <backtrace.h>
#include <cxxabi.h>
#include <link.h>
#include <sys/mman.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <memory>
#include <string_view>

#include "tarvex/platform/module.h"
#include "tarvex/platform/panic_state.h"
#include "tarvex/platform/thread.h"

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

// What a module is known by: another may come to lie in its place, from the same file even. The
// first page holds the build's id.
struct ModuleKey {
   uintptr_t base = 0;
   uint64_t hash = 0;

   bool operator==(const ModuleKey&) const = default;
};

// False for a module that is being unloaded at this moment.
bool GetKey(const Module& module, ModuleKey& key) {
   constexpr uint64_t kStart = 0xCBF29CE484222325, kPrime = 0x100000001B3;
   uint64_t page[4096 / sizeof(uint64_t)];
   void* const start = reinterpret_cast<void*>(module.base);
   const iovec to{page, sizeof page}, from{start, sizeof page};
   if (process_vm_readv(getpid(), &to, 1, &from, 1, 0) != sizeof page) {
      if (errno == EFAULT) {
         return false;
      }
      memcpy(page, start, sizeof page);  // some containers refuse that call
   }
   key = {module.base, kStart};
   for (const uint64_t word : page) {
      key.hash = (key.hash ^ word) * kPrime;
      key.hash ^= key.hash >> 32;
   }
   return true;
}

// The debug information of the modules that are loaded when it is made. It is read at the first
// search and never freed, by the library's design, and takes as much memory as that of all modules.
// Each thread that searches before that is over reads and keeps all of it for itself.
class SymbolState {
public:
   // Null when this process has made as many as it may. A panic may make one more.
   static SymbolState* Make();
   static SymbolState* GetLatest() { return sLatest; }
   static bool MayMake() { return sUsed < GetLimit(); }

   bool Knows(const Module& module) const {
      const auto end = std::begin(_modules) + _count;
      ModuleKey key;
      return GetKey(module, key) && std::find(std::begin(_modules), end, key) != end;
   }
   backtrace_state* Get() const { return _state; }
   // Whether something was found there already.
   std::atomic<bool>& WasFound(const void* address) {
      return _wereFound[reinterpret_cast<uintptr_t>(address) % std::size(_wereFound)];
   }

private:
   static constexpr size_t kMost = 3;
   static constexpr size_t kMostModules = 1024;

   static size_t GetLimit() { return IsPanicking() ? kMost + 1 : kMost; }
   static int AddModule(dl_phdr_info* info, size_t, void* state);

   static SymbolState sStates[kMost + 1];
   static std::atomic<size_t> sUsed;
   static std::atomic<SymbolState*> sLatest;

   backtrace_state* _state = nullptr;
   size_t _count = 0;
   ModuleKey _modules[kMostModules];
   std::atomic<bool> _wereFound[4093] = {};
};

constinit SymbolState SymbolState::sStates[kMost + 1];
constinit std::atomic<size_t> SymbolState::sUsed{0};
constinit std::atomic<SymbolState*> SymbolState::sLatest{nullptr};

int SymbolState::AddModule(dl_phdr_info* info, size_t, void* state) {
   auto& made = *static_cast<SymbolState*>(state);
   const auto* const end = info->dlpi_phdr + info->dlpi_phnum;
   const auto* const segment = std::find_if(
         info->dlpi_phdr, end, [](const ElfW(Phdr) & header) { return header.p_type == PT_LOAD; });
   Module module;
   if (segment != end && made._count < kMostModules &&
       FindModule(reinterpret_cast<const void*>(info->dlpi_addr + segment->p_vaddr), module) &&
       GetKey(module, made._modules[made._count])) {
      ++made._count;
   }
   return 0;
}

SymbolState* SymbolState::Make() {
   size_t next = sUsed;
   do {
      if (next >= GetLimit()) {
         return nullptr;
      }
   } while (!sUsed.compare_exchange_weak(next, next + 1));
   SymbolState& made = sStates[next];
   dl_iterate_phdr(AddModule, &made);
   made._state = backtrace_create_state(nullptr, 1, IgnoreError, nullptr);
   if (made._state) {
      if (!IsPanicking()) {  // which reads later, when the other threads have been halted
         MakeRoom();
         const auto ignoreLine = [](void*, uintptr_t, const char*, int, const char*) { return 1; };
         backtrace_pcinfo(made._state, reinterpret_cast<uintptr_t>(&IgnoreError), ignoreLine,
                          IgnoreError, nullptr);
      }
      sLatest = &made;
   }
   return sLatest;
}

bool IsKnown(const Module& module) {
   const SymbolState* const state = SymbolState::GetLatest();
   return state && state->Knows(module);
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

constinit std::atomic<pid_t> reader{0};  // its process

// One thread reads for all. Who waits for very long marks it as stuck, and goes on without, as all
// do from then on until it comes back. So does the child of a process that was reading.
bool BeginReading() {
   constexpr int kMostTries = 10'000;
   constexpr pid_t kStuck = -1;
   const pid_t self = getpid();
   pid_t other = 0;
   for (int tries = 0; !reader.compare_exchange_strong(other, self) && !IsPanicking(); ++tries) {
      if (other != self || (tries == kMostTries && reader.compare_exchange_strong(other, kStuck))) {
         return false;
      }
      other = 0;
      Sleep(std::chrono::milliseconds(1));
   }
   return true;
}

}  // namespace

void NoticeModule(const void* address) {
   Module module;
   if (!FindModule(address, module) || IsKnown(module)) {
      return;
   }
   if (reader == 0 && !SymbolState::MayMake()) {
      return;
   }
   if (BeginReading()) {
      if (!IsKnown(module)) {
         SymbolState::Make();
      }
      reader = 0;
   }
}

bool LoadSymbols() {
   Symbol symbol;
   return FindSymbol(reinterpret_cast<const char*>(&LoadSymbols) + 1, symbol) && symbol.line > 0;
}

bool FindRawSymbol(const void* returnAddress, RawSymbol& symbol) {
   symbol = RawSymbol();
   MakeRoom();
   const SymbolState* state = SymbolState::GetLatest();
   if (!state && IsPanicking()) {
      state = SymbolState::Make();
   }
   Module module;
   if (state && FindModule(returnAddress, module) && state->Knows(module)) {
      // The return address may belong to the next line already, or to the next function.
      const uintptr_t call = reinterpret_cast<uintptr_t>(returnAddress) - 1;
      backtrace_pcinfo(state->Get(), call, TakeLine, IgnoreError, &symbol);
      // The symbol table has the full name of the function that really is at the address.
      backtrace_syminfo(state->Get(), call, TakeFunction, IgnoreError, &symbol);
   }
   return symbol.function != nullptr;
}

bool FindSymbol(const void* returnAddress, Symbol& symbol) {
   symbol = Symbol();
   RawSymbol raw;
   NoticeModule(returnAddress);
   // What belongs to one source file is read at the first search there, and again by each thread
   // that searches meanwhile.
   SymbolState* const state = SymbolState::GetLatest();
   const bool isReader =
         state && !state->WasFound(returnAddress) && !IsPanicking() && BeginReading();
   const bool isKnown = FindRawSymbol(returnAddress, raw);
   if (isReader) {
      state->WasFound(returnAddress) = true;
      reader = 0;
   }
   if (!isKnown) {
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
