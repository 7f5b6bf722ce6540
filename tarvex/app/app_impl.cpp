/*
 * Creates the single application object, publishes it to all threads and offers the ways to start
 * it. Each InitApp first claims the one place through CreateApp, so a second start throws before
 * it touches anything; those with a configuration then run initialisation and the plugin steps in
 * a fixed order and log a failure before passing it on. The rest is what the object holds for
 * others: a table of named objects under its lock, and calls forwarded to the channel manager and
 * the thread pool, which exist only after initialisation has set them.
 */
#include "tarvex/app/app_impl.h"

#include "tarvex/app/init_app.h"
#include "tarvex/config/config_factory.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/lib/host/product_state.h"
#include "tarvex/logging/log_exception.h"
#include "tarvex/logging/log_set_up.h"
#include "tarvex/system/file.h"
#include "tarvex/xml/parser.h"

namespace Tarvex::Service {

using System::Synchronized;

namespace {

// Initialised at compile time, so GetApp gives null rather than garbage even when called from the
// constructor of another static object.
constinit std::atomic<AppImpl*> theApp{nullptr};

AppInfo GetProductInfo() {
   return {ProductState_GetName(), ProductState_GetVersion(),
           static_cast<int32_t>(ProductState_GetBuildNumber()),
           static_cast<int32_t>(ProductState_GetProduct())};
}

// There is no log yet to tell which file it is about.
void LoadConfig(Config* config, const std::string& path) {
   // The exception types and the line number are kept, so callers can catch as before; only the
   // text gains the path, as in "server.xml:12: ...".
   try {
      config->Load();
   } catch (const Xml::XMLParseException& error) {
      throw Xml::XMLParseException(ASPrint("%1:%2: %3", path, error.GetLine(), error.what()),
                                   error.GetLine());
   } catch (const FileFormatException& error) {
      throw FileFormatException(path + ": " + error.what());
   }
}

void InitWithPlugins(Config* config) {
   App* app = GetApp();
   app->Init(config);
   app->LoadPlugins();
   app->InitPlugins();
   app->StartPlugins();
}

// The host can show why its start has failed, but those who look for the reason later have only the
// log.
template <typename Steps>
void LogFailure(Steps steps) {
   // Rethrows the same exception, so the host sees what it would have seen without the logging.
   try {
      steps();
   } catch (...) {
      LogCurrentException("The start of the application");
      LogToErrorOutput();
      throw;
   }
}

}  // namespace

// --- The one application ---

void CreateApp() {
   const Ref<AppImpl> app(new AppImpl);
   AppImpl* none = nullptr;
   // Of two threads that start at once just one finds null here. The other throws, and its own
   // object goes away with the local reference.
   if (!theApp.compare_exchange_strong(none, app.Get())) {
      throw AlreadyInitializedException();
   }
   app->IncRef();  // for the life of the process
}

App* GetApp() {
   // The acquire pairs with the exchange in CreateApp: whoever sees the pointer also sees the
   // finished object. It is null before that.
   return theApp.load(std::memory_order_acquire);
}

bool IsAppInitialized() {
   const AppImpl* app = theApp.load(std::memory_order_acquire);
   return app && app->IsInitialized();
}

void InitApp() {
   CreateApp();
   Ref<Config> config;
   CreateScratchConfig(config);
   GetApp()->Init(config.Get());
}

void InitApp(Config* config) {
   CreateApp();
   LogFailure([&] { InitWithPlugins(config); });
}

void InitApp(const std::string& configFile) {
   InitApp(nullptr, configFile);
}

void InitApp(Config* defaults, const std::string& configFile) {
   CreateApp();
   // The full path, since start-up may change the working directory, and settings may be saved.
   Ref<System::File> file;
   System::GetSystemFactorySafe()->GetFile(configFile, file);
   if (!file->Exists()) {
      // A missing file is only warned about here; whether the start goes on is left to the loading
      // below.
      LogDefault(Logger::kWarning, "There is no configuration file %1", file->GetPath());
   }
   Ref<Config> config;
   CreateXmlFileConfig(file->GetPath(), -1, 0, config);
   if (defaults) {
      Ref<Config::View> root;
      defaults->GetRootView(root);
      SetConfigDefaults(config.Get(), root.Get());
   }
   LogFailure([&] {
      LoadConfig(config.Get(), file->GetPath());
      InitWithPlugins(config.Get());
   });
}

void InitApp(const std::string& configFile, const std::string& logDirectory,
             const std::string& logName) {
   Ref<Config> defaults;
   CreateScratchConfig(defaults);
   Ref<Config::View> root;
   defaults->GetRootView(root);
   root->Set("log/name", logName);
   root->Set("log/directory", logDirectory);
   InitApp(defaults.Get(), configFile);
}

// Takes effect only before CreateApp, since AppImpl copies the product state into a constant
// member when it is constructed.
void SetAppInfo(const AppInfo& info) {
   ProductState_Set(info.product, info.name.c_str(), info.version.c_str(), info.build);
}

// --- What it holds ---

AppImpl::AppImpl() : _info(GetProductInfo()) {}

std::string AppImpl::ToString() const {
   const ChannelManager* channels = _channelManager.Get();
   return ObjectImpl::ToString() + "\nChannel Manager:\n" + (channels ? channels->ToString() : "");
}

void AppImpl::RegisterObject(const std::string& name, Object* object) {
   const Synchronized hold(this);
   // An existing entry stays as it is: a second registration under the same name throws and
   // replaces nothing.
   if (!_objects.try_emplace(name, object).second) {
      throw AlreadyExistsException();
   }
}

bool AppImpl::UnregisterObject(const std::string& name) {
   Ref<Object> removed;  // released without the lock
   const Synchronized hold(this);
   const auto found = _objects.find(name);
   if (found == _objects.end()) {
      return false;
   }
   // The swap leaves a null reference in the map, so erasing releases nothing. As removed is
   // declared before hold, it is destroyed after the unlock, and the object's destructor may call
   // back into the application.
   removed.Swap(found->second);
   _objects.erase(found);
   return true;
}

bool AppImpl::LookupObject(const std::string& name, Ref<Object>& out) {
   Ref<Object> object;
   {
      const Synchronized hold(this);
      const auto found = _objects.find(name);
      if (found != _objects.end()) {
         object = found->second;
      }
   }
   // Assigned after the unlock, because this may release the object that the caller's reference
   // held before. A name that is not found sets it to null.
   out = object;
   return out != nullptr;
}

void AppImpl::GetObjects(std::map<std::string, Ref<Object>>& out) {
   std::map<std::string, Ref<Object>> copy;
   {
      const Synchronized hold(this);
      copy = _objects;
   }
   // The caller's former contents end up in copy and are released on return, also without the
   // lock.
   out.swap(copy);
}

ChannelManager* AppImpl::GetChannelManager() const {
   ChannelManager* channels = _channelManager.Get();
   if (!channels) {
      throw NotInitializedException();
   }
   return channels;
}

void AppImpl::CreateChannelReader(const std::string& name, const ChannelCallback& callback,
                                  bool tree, Ref<ChannelReader>& out) {
   GetChannelManager()->CreateReader(name, callback, tree, out);
}

void AppImpl::CreateChannelWriter(const std::string& name, Ref<ChannelWriter>& out) {
   GetChannelManager()->CreateWriter(name, out);
}

void AppImpl::RunMainThreadQueue() {
   if (!GetThreadPool()) {
      throw NotInitializedException();
   }
   GetThreadPool()->RunMainThreadQueue();
}

void AppImpl::StopThreadPool() {
   // Unlike RunMainThreadQueue, this accepts that there is no pool yet, so it can be called at any
   // stage.
   if (GetThreadPool()) {
      GetThreadPool()->Stop();
   }
}

}  // namespace Tarvex::Service
