#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::Service {

// A part of a host that the configuration names below "plugins". It is made, initialised and
// started on the thread that initialises the application, after every plugin that it requires.
class TARVEX_API Plugin : public virtual Object {
public:
   virtual std::string GetName() = 0;
   // For the host's own use; the library calls neither.
   virtual void* ReservedA() { return nullptr; }
   virtual void* ReservedB() { return nullptr; }
   virtual void Init() = 0;
   virtual void Start() = 0;
   // The first call is the request to stop. Called again and again at shutdown, each time with at
   // most `timeout` microseconds to wait, until it answers true: the plugin has ended.
   virtual bool WaitForStop(int64_t timeout) = 0;
};

// What a plugin's library exports for each plugin, with C linkage. It stores a new plugin, or
// nothing. The pointers are null. The name is the plugin's, with an upper-case first letter and
// followed by "PluginEntry", unless the configuration gives another. Plugins that are linked into
// the program are found only if it exports its symbols (CMake's ENABLE_EXPORTS).
using PluginEntry = void(void*, void*, Ref<Plugin>* plugin);

}  // namespace Tarvex::Service
