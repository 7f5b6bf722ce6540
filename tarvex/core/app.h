#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "tarvex/core/config.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/thread_pool.h"

namespace Tarvex {
class SessionPool;
}

namespace Tarvex::System {
class SharedLibrary;
}

namespace Tarvex::Service {

class ChannelReader;
class ChannelWriter;
class Plugin;

struct AppInfo {
   std::string name;
   std::string version;
   int32_t build = 0;
   int32_t product = 0;  // a bit for each product that the program is
};

// The process's one application object: made by InitApp, it holds what start-up made and lives
// until the process ends. Operations that answer a pointer add no reference; before Init they
// answer null.
class TARVEX_API App : public virtual Object {
public:
   using PluginMap = std::map<std::string, std::pair<Ref<Plugin>, Ref<System::SharedLibrary>>>;
   using ChannelCallback = std::function<void(ChannelReader*, Object*)>;

   virtual void Init(Config* config) = 0;
   virtual Logger* GetLogger() = 0;
   virtual System::ThreadPool* GetThreadPool() = 0;
   virtual Config* GetConfig() = 0;
   virtual SessionPool* GetSessionPool() = 0;
   virtual void LoadPlugins() = 0;
   virtual void InitPlugins() = 0;
   virtual void StartPlugins() = 0;
   // AlreadyExistsException for a second plugin of the same name.
   virtual void LoadPlugin(const std::string& path, const std::string& entry, Ref<Plugin>& out) = 0;
   virtual void GetPlugins(PluginMap& out) = 0;
   virtual void RegisterObject(const std::string& name, Object* object) = 0;
   virtual bool UnregisterObject(const std::string& name) = 0;
   virtual bool LookupObject(const std::string& name, Ref<Object>& out) = 0;
   virtual void GetObjects(std::map<std::string, Ref<Object>>& out) = 0;
   virtual void CreateChannelReader(const std::string& name, const ChannelCallback& callback,
                                    bool tree, Ref<ChannelReader>& out) = 0;
   virtual void CreateChannelWriter(const std::string& name, Ref<ChannelWriter>& out) = 0;
   virtual void RunMainThreadQueue() = 0;
   virtual void SetExitCode(int32_t code) = 0;
   virtual int32_t GetExitCode() = 0;
   virtual void StopThreadPool() = 0;
   // Stops the plugins and the thread pool and ends the process with the exit code. Tasks that run
   // are waited for, timers and answers that are still being sent are not. Plugins are waited for
   // without limit, so no thread that one of them waits for may call it; nor may a signal handler
   // (examples/demo waits for its signals instead). While it runs, other calls wait for the end on
   // the main thread and return at once on others.
   virtual void Shutdown() = 0;
   virtual const AppInfo& GetAppInfo() = 0;
};

// Null before InitApp.
TARVEX_API App* GetApp();
TARVEX_API bool IsAppInitialized();

// What start-up reads from "tarvex/debug". Written once, before other threads run.
struct DebugConfig {
   bool prefetchSymbols = false;
   bool prefetchCoreDumpLibs = false;
   bool resolveSymbols = false;
   int32_t exceptionBacktraceLogSize = 64;    // frames that a formatted exception shows
   std::vector<void*> commonBacktraceFrames;  // those that every captured stack begins with
};
TARVEX_API DebugConfig& GetDebugConfig();

}  // namespace Tarvex::Service
