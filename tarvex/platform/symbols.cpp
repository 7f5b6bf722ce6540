#include "tarvex/platform/symbols.h"

#include <backtrace.h>
#include <cxxabi.h>

#include <cstdlib>
#include <memory>

namespace Tarvex::Platform {

namespace {

void IgnoreError(void*, const char*, int) {}

backtrace_state* State() {
   // Never freed, by the library's design.
   static backtrace_state* const state = backtrace_create_state(nullptr, 1, IgnoreError, nullptr);
   return state;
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
   auto& symbol = *static_cast<Symbol*>(data);
   if (file && line > 0) {
      symbol.file = file;
      symbol.line = line;
   }
   if (function) {
      symbol.function = Demangle(function);
   }
   return 0;
}

void TakeFunction(void* data, uintptr_t, const char* name, uintptr_t, uintptr_t) {
   if (name) {
      static_cast<Symbol*>(data)->function = Demangle(name);
   }
}

}  // namespace

bool LoadSymbols() {
   Symbol symbol;
   return FindSymbol(reinterpret_cast<const char*>(&LoadSymbols) + 1, symbol) && symbol.line > 0;
}

bool FindSymbol(const void* returnAddress, Symbol& symbol) {
   symbol = Symbol();
   if (State()) {
      // The return address may belong to the next line already, or to the next function.
      const uintptr_t call = reinterpret_cast<uintptr_t>(returnAddress) - 1;
      backtrace_pcinfo(State(), call, TakeLine, IgnoreError, &symbol);
      // The symbol table has the full name of the function that really is at the address.
      backtrace_syminfo(State(), call, TakeFunction, IgnoreError, &symbol);
   }
   return !symbol.function.empty();
}

}  // namespace Tarvex::Platform
