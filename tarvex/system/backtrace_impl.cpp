/*
 * Writes a back trace as text: a line about the product, one line for each frame, and an end line.
 * FormatPlace makes the part of a frame's line that needs no symbols, and both ways of formatting
 * build on it. The free functions write into the caller's buffer, while BacktraceImpl::Format
 * builds a string, or hands the frames to Util_BacktraceContextBlock for styles 1 and 2.
 */
#include "tarvex/system/backtrace_impl.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "tarvex/core/app.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/lib/dict/context_block.h"
#include "tarvex/lib/host/product_state.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/platform/module.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/symbols.h"

namespace Tarvex::System {

namespace {

#if defined(__x86_64__)
constexpr const char* kProcessor = "x86_64";
#elif defined(__aarch64__)
constexpr const char* kProcessor = "aarch64";
#else
constexpr const char* kProcessor = "unknown";
#endif

// Mode 0 leaves symbols out, 1 asks for them and 2 leaves it to the debug configuration; no other
// value is allowed.
bool WantsSymbols(int32_t mode) {
   switch (mode) {
      case 0:
         return false;
      case 1:
         return true;
      case 2:
         return Service::GetDebugConfig().resolveSymbols;
      default:
         NOT_REACHED();
   }
}

// "backtrace[NN] ", and the module and the place in it. Returns whether there is a module.
bool FormatPlace(int32_t index, const void* address, char* buffer, size_t size) {
   Platform::Module module;
   if (!Platform::FindModule(address, module)) {
      snprintf(buffer, size, "backtrace[%02d] (no module)", index);
      return false;
   }
   if (module.path.empty()) {
      snprintf(buffer, size, "backtrace[%02d] (no module file name)", index);
      return false;
   }
   const std::string_view file = Platform::PathName(module.path);
   // The place is an offset from the module's base, so it doesn't depend on where the module was
   // loaded: address 0x7F0000001234 with base 0x7F0000000000 gives [0x00001234]. The precision is
   // needed because a string_view need not end in a NUL.
   snprintf(buffer, size, "backtrace[%02d] %.*s[0x%08lX]", index, static_cast<int>(file.size()),
            file.data(), reinterpret_cast<uintptr_t>(address) - module.base);
   return true;
}

// Made at load, so that a panic needs neither memory nor a lock for it.
[[maybe_unused]] const char* const productAtLoad = ProductState_GetName();

}  // namespace

void FormatBacktraceBegin(char* buffer, size_t size) {
   snprintf(buffer, size,
            "[backtrace begin] product: %s, version: %s, build: build-%05u, tag: %s, cpu: %s, "
            "os: linux, buildType: release",
            ProductState_GetName(), ProductState_GetVersion(), ProductState_GetBuildNumber(),
            Service::GetLogComponentName(), kProcessor);
}

void FormatBacktraceFrame(int32_t index, const void* address, bool withSymbol, char* buffer,
                          size_t size) {
   Platform::RawSymbol symbol;
   // FormatPlace comes first in the condition because it must fill the buffer even when no symbol
   // is wanted.
   if (!FormatPlace(index, address, buffer, size) || !withSymbol ||
       !Platform::FindRawSymbol(address, symbol)) {
      return;
   }
   char function[512];
   Platform::WriteReadableName(symbol.function, function, sizeof function);
   const size_t length = strlen(buffer);
   // Appends after the place, within what is left of the buffer: 40 characters in one of 512 leave
   // 472. Without a line number the shorter format is used, and printf ignores the surplus
   // arguments.
   snprintf(buffer + length, size - length, symbol.line > 0 ? ": %s (%s:%d)" : ": %s", function,
            symbol.file, symbol.line);
}

std::string& BacktraceImpl::Format(std::string& out, int32_t mode, int32_t first, int32_t count,
                                   int32_t style) const {
   // The order matters, as the limit for count depends on a first that is already in range. With
   // 10 frames, a first of 4 and a count of 100 give frames 4 to 9; a first of 12 becomes 10 and
   // leaves none.
   first = std::clamp(first, 0, _stack.GetNumStackFrames());
   count = std::clamp(count, 0, _stack.GetNumStackFrames() - first);
   if (style == 1 || style == 2) {
      char block[1024];
      Util_BacktraceContextBlock(count, _stack.GetStackFrames() + first, block, sizeof block,
                                 Service::GetLogComponentName());
      return out = block;
   }

   char line[512];
   FormatBacktraceBegin(line, sizeof line);
   std::string text = line;
   const bool withSymbols = WantsSymbols(mode);
   // Frames keep their number in the whole stack, so a trace that starts at 4 begins with
   // backtrace[04].
   for (int32_t i = first; i < first + count; ++i) {
      void* const address = _stack.GetStackFrame(i);
      Platform::Symbol symbol;
      const bool hasModule = FormatPlace(i, address, line, sizeof line);
      text.append("\n").append(line);
      // Unlike FormatBacktraceFrame, this adds a symbol only if its line is known.
      if (hasModule && withSymbols && Platform::FindSymbol(address, symbol) && symbol.line > 0) {
         AppendToString(text, ": %1 (%2:%3)", symbol.function, symbol.file, symbol.line);
      }
   }
   text.append("\n").append(kBacktraceEnd);
   // Until here out is unchanged, so an exception while the text is being built leaves the
   // caller's string as it was.
   out.swap(text);
   return out;
}

std::string BacktraceImpl::ToString() const {
   std::string text;
   return Format(text, 1, 0, _stack.GetNumStackFrames(), 0);
}

}  // namespace Tarvex::System
