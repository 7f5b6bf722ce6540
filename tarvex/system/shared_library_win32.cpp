/*
 * Loads a library through the platform layer and looks up its symbols. The constructor only turns
 * the path into a file object; until Load has succeeded, each lookup ends in NotFoundException.
 */
#include "tarvex/system/shared_library_win32.h"

#include "tarvex/core/system_factory.h"
#include "tarvex/platform/module.h"
#include "tarvex/platform/process.h"

namespace Tarvex::System {

namespace {

constexpr int32_t kModuleNotFound = 126;

}  // namespace

SharedLibraryWin32::SharedLibraryWin32(const std::string& path) : _self(path.empty()) {
   GetSystemFactorySafe()->GetFile(_self ? Platform::GetProgramPath() : path, _file);
}

void SharedLibraryWin32::Load() {
   if (!_file->Exists()) {
      throw NotFoundException("Tarvex::System::SharedLibraryWin32::Load: " + GetPath());
   }
   std::string failure;
   // The empty name asks for the host program, while GetPath still gives the program's real path.
   // A failed load leaves _module null, even if an earlier one had succeeded.
   _module = Platform::LoadModule(_self ? "" : GetPath(), failure);
   if (!_module) {
      throw SystemException(kModuleNotFound, failure);
   }
}

void* SharedLibraryWin32::GetEntryPoint(const std::string& name) {
   // Without a library the system would search the whole process.
   void* address = _module ? Platform::FindSymbol(_module, name) : nullptr;
   if (!address) {
      throw NotFoundException(
            "Tarvex::System::SharedLibraryWin32::GetEntryPoint: entryPointName = " + name);
   }
   return address;
}

}  // namespace Tarvex::System
