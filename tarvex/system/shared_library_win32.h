/*
 * Declares the library class, which pairs the file for its path with a module handle that is null
 * before a successful Load and again after Unload.
 */
#pragma once

#include "tarvex/system/file.h"
#include "tarvex/system/shared_library.h"

namespace Tarvex::System {

class SharedLibraryWin32 : public ObjectImpl, public virtual SharedLibrary {
public:
   explicit SharedLibraryWin32(const std::string& path);

   std::string GetPath() override { return _file->GetPath(); }
   void Load() override;
   void Unload() override { _module = nullptr; }
   void* GetEntryPoint(const std::string& name) override;

private:
   const bool _self;  // the host program
   void* _module = nullptr;
   Ref<File> _file;
};

}  // namespace Tarvex::System
