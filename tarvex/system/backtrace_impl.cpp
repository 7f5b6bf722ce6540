#include "tarvex/system/backtrace_impl.h"

#include <algorithm>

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

void AppendFrame(std::string& text, void* address, bool withSymbol) {
   Platform::Module module;
   if (!Platform::FindModule(address, module)) {
      text += "(no module)";
      return;
   }
   if (module.path.empty()) {
      text += "(no module file name)";
      return;
   }
   const uint64_t offset = reinterpret_cast<uint64_t>(address) - module.base;
   const std::string file(Platform::PathName(module.path));
   AppendToString(text, "%1[0x%2]", file, PrintFormatter(offset, "%08I64X"));
   Platform::Symbol symbol;
   if (withSymbol && Platform::FindSymbol(address, symbol) && symbol.line > 0) {
      AppendToString(text, ": %1 (%2:%3)", symbol.function, symbol.file, symbol.line);
   }
}

}  // namespace

std::string& BacktraceImpl::Format(std::string& out, int32_t mode, int32_t first, int32_t count,
                                   int32_t style) const {
   first = std::clamp(first, 0, _stack.GetNumStackFrames());
   count = std::clamp(count, 0, _stack.GetNumStackFrames() - first);
   if (style == 1 || style == 2) {
      char block[1024];
      Util_BacktraceContextBlock(count, _stack.GetStackFrames() + first, block, sizeof block,
                                 Service::GetLogComponentName());
      return out = block;
   }

   std::string text = ASPrint(
         "[backtrace begin] product: %1, version: %2, build: build-%3, tag: %4, cpu: %5, "
         "os: %6, buildType: %7\n",
         ProductState_GetName(), ProductState_GetVersion(),
         PrintFormatter(ProductState_GetBuildNumber(), "%05u"), Service::GetLogComponentName(),
         kProcessor, "linux", "release");
   const bool withSymbols = WantsSymbols(mode);
   for (int32_t i = first; i < first + count; ++i) {
      AppendToString(text, "backtrace[%1] ", PrintFormatter(i, "%02d"));
      AppendFrame(text, _stack.GetStackFrame(i), withSymbols);
      text += '\n';
   }
   text += "[backtrace end]";
   out.swap(text);
   return out;
}

std::string BacktraceImpl::ToString() const {
   std::string text;
   return Format(text, 1, 0, _stack.GetNumStackFrames(), 0);
}

}  // namespace Tarvex::System
