#include "tarvex/platform/module.h"

#include <dlfcn.h>
#include <link.h>
#include <sys/auxv.h>

#include "tarvex/platform/error.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/process.h"

namespace Tarvex::Platform {

namespace {

std::string_view ProgramPath() {
   static const std::string& path = *new std::string(GetProgramPath());
   return path;
}

// Read at load, since a crash may ask for it.
[[maybe_unused]] const std::string_view readAtLoad = ProgramPath();

}  // namespace

bool FindModule(const void* address, Module& module) {
   dl_find_object found;
   if (_dl_find_object(const_cast<void*>(address), &found) != 0) {
      return false;
   }
   // Not where the found range begins: a module whose segments have gaps between them has several.
   const uintptr_t base = found.dlfo_link_map->l_addr;
   module.base =
         base != 0 ? base : getauxval(AT_PHDR) & ~uintptr_t{4095};  // a program at its place
   // The program itself has no name in the map, and the one it was called by may be relative.
   const char* const name = found.dlfo_link_map->l_name;
   module.path = name && *name ? std::string_view(name) : ProgramPath();
   return true;
}

void* LoadModule(const std::string& path, std::string& failure) {
   std::string native;
   if (!ToNativePath(path, native)) {
      failure = ErrorText(GetLastError());
      return nullptr;
   }
   void* module = dlopen(path.empty() ? nullptr : native.c_str(), RTLD_NOW);
   if (!module) {
      failure = dlerror();
   }
   return module;
}

void* FindLoadedModule(const std::string& name) {
   return dlopen(name.c_str(), RTLD_NOW | RTLD_NOLOAD);
}

void UnloadModule(void* module) {
   dlclose(module);
}

void* FindSymbol(void* module, const std::string& name) {
   return dlsym(module, name.c_str());
}

}  // namespace Tarvex::Platform
