#include "tarvex/platform/module.h"

#include <dlfcn.h>
#include <link.h>

#include "tarvex/platform/error.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/process.h"

namespace Tarvex::Platform {

bool FindModule(const void* address, Module& module) {
   Dl_info info{};
   link_map* map = nullptr;
   if (dladdr1(address, &info, reinterpret_cast<void**>(&map), RTLD_DL_LINKMAP) == 0) {
      return false;
   }
   module.base = reinterpret_cast<uintptr_t>(info.dli_fbase);
   // The program itself has no name in the map, and the one it was called by may be relative.
   const bool isProgram = map == nullptr || map->l_name == nullptr || *map->l_name == '\0';
   module.path = isProgram ? GetProgramPath() : map->l_name;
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
