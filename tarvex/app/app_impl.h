#pragma once

#include <atomic>
#include <map>
#include <string>
#include <vector>

#include "tarvex/app/plugin.h"
#include "tarvex/channel/channel_manager.h"
#include "tarvex/core/app.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/session/session_pool.h"
#include "tarvex/system/shared_library.h"

namespace Tarvex::Service {

// A reference that is stored once and kept for good, so that any thread may use the object at any
// time, a shutdown included.
template <typename T>
class LastingRef {
public:
   T* Get() const { return _object.load(std::memory_order_acquire); }
   void Set(const Ref<T>& object) {
      object->IncRef();
      _object.store(object.Get(), std::memory_order_release);
   }

private:
   std::atomic<T*> _object{nullptr};
};

class AppImpl final : public System::LockableObjectImpl, public virtual App {
public:
   AppImpl();

   bool IsInitialized() const { return _state == AppState::kRunning; }

   std::string ToString() const override;

   void Init(Config* config) override;  // start_up.cpp
   Logger* GetLogger() override { return _logger.Get(); }
   System::ThreadPool* GetThreadPool() override { return _threadPool.Get(); }
   Config* GetConfig() override { return _config.Get(); }
   SessionPool* GetSessionPool() override { return _sessionPool.Get(); }

   // plugins.cpp
   void LoadPlugins() override;
   void InitPlugins() override;
   void StartPlugins() override;
   void LoadPlugin(const std::string& path, const std::string& entry, Ref<Plugin>& out) override;
   void GetPlugins(PluginMap& out) override;

   void RegisterObject(const std::string& name, Object* object) override;
   bool UnregisterObject(const std::string& name) override;
   bool LookupObject(const std::string& name, Ref<Object>& out) override;
   void GetObjects(std::map<std::string, Ref<Object>>& out) override;
   void CreateChannelReader(const std::string& name, const ChannelCallback& callback, bool tree,
                            Ref<ChannelReader>& out) override;
   void CreateChannelWriter(const std::string& name, Ref<ChannelWriter>& out) override;
   void RunMainThreadQueue() override;
   void SetExitCode(int32_t code) override { _exitCode = code; }
   int32_t GetExitCode() override { return _exitCode; }
   void StopThreadPool() override;
   void Shutdown() override;  // shutdown.cpp
   const AppInfo& GetAppInfo() override { return _info; }

private:
   enum class AppState : int32_t { kCreated, kInitialising, kRunning };

   // Throws NotInitializedException before there is one.
   ChannelManager* GetChannelManager() const;
   // For a library without an entry of the plugin's own name: one with a single plugin may have the
   // common entry. In plugins.cpp.
   void LoadCommonPlugin(const std::string& name, const std::string& path,
                         const std::string& ownEntry, Ref<Plugin>& out);

   const AppInfo _info;
   std::atomic<AppState> _state{AppState::kCreated};
   std::atomic<int32_t> _exitCode{0};
   std::atomic<bool> _impersonates{false};
   LastingRef<Logger> _logger;
   LastingRef<Config> _config;
   LastingRef<ChannelManager> _channelManager;
   LastingRef<System::ThreadPool> _threadPool;
   LastingRef<SessionPool> _sessionPool;
   std::map<std::string, Ref<Object>> _objects TARVEX_GUARDED_BY(this);
   PluginMap _plugins TARVEX_GUARDED_BY(this);
   // In the order of loading. Only for the thread that loads and starts them.
   std::vector<Ref<Plugin>> _loadedPlugins;
};

}  // namespace Tarvex::Service
