#pragma once

#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::System {

// A dynamic library, or the host program itself when made with an empty path.
class TARVEX_API SharedLibrary : public virtual Object {
public:
   virtual std::string GetPath() = 0;
   virtual void Load() = 0;
   // Forgets the library; it stays mapped, since code and data of it may be in use.
   virtual void Unload() = 0;
   // NotFoundException when the library does not export the name.
   virtual void* GetEntryPoint(const std::string& name) = 0;
};

}  // namespace Tarvex::System
