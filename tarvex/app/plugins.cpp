#include <algorithm>
#include <sstream>

#include "tarvex/app/app_impl.h"
#include "tarvex/app/plugin.h"
#include "tarvex/app/plugin_call.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/platform/path.h"
#include "tarvex/system/file.h"
#include "tarvex/system/shared_library.h"

namespace Tarvex::Service {

using System::Synchronized;

namespace {

// Orders plugins so that each comes after those that it requires, and else as they are named.
class PluginOrder {
public:
   PluginOrder(Config::View* root, const std::vector<std::string>& names)
         : _root(root), _names(names) {
      for (const std::string& name : names) {
         Visit(name);
      }
   }

   const std::vector<std::string>& Get() const { return _order; }

private:
   static bool Contains(const std::vector<std::string>& names, const std::string& name) {
      return std::find(names.begin(), names.end(), name) != names.end();
   }

   void Visit(const std::string& name) {
      if (Contains(_visiting, name)) {
         LogDefault(Logger::kError, "Cyclic dependency detected for plugin: %1", name);
         throw Exception("Cyclic plugin dependency detected.");
      }
      if (Contains(_order, name)) {
         return;
      }
      _visiting.push_back(name);
      std::istringstream words(ReadSetting(_root, "plugins/" + name + "/requires", ""));
      for (std::string required; words >> required;) {
         if (!Contains(_names, required)) {
            LogDefault(Logger::kError, "Missing dependency [%1] for plugin [%2]", required, name);
            throw NotFoundException("Missing required plugin.");
         }
         Visit(required);
      }
      _order.push_back(name);
      _visiting.pop_back();
   }

   Config::View* const _root;
   const std::vector<std::string>& _names;
   std::vector<std::string> _visiting;
   std::vector<std::string> _order;
};

std::string GetEntryName(Config::View* root, const std::string& name) {
   std::string entry = name + "PluginEntry";
   entry[0] = Ascii_ToUpper(entry[0]);
   return ReadSetting(root, "plugins/" + name + "/entry", entry);
}

// Finds the library files of plugins.
class PluginFiles {
public:
   explicit PluginFiles(Config::View* root)
         : _root(root), _readsPaths(ReadSetting(root, "tarvex/loadDynamicPlugins", true)) {
      const std::string directory = ReadSetting(root, "tarvex/pluginBaseDir", "");
      if (!directory.empty()) {
         System::GetSystemFactorySafe()->GetFile(directory, _baseDirectory);
         LogDefault(Logger::kVerbose, "Plugin base directory: %1", _baseDirectory->GetPath());
      }
   }

   // Empty for a plugin that is linked into the program.
   std::string Find(const std::string& name, size_t number) const {
      const std::string key = "plugins/" + name;
      const bool isStatic = ReadSetting(_root, key + "/static", false);
      const bool isDynamic = ReadSetting(_root, key + "/dynamic", false);
      std::string path;
      if (_readsPaths || isDynamic) {
         path = ReadSetting(_root, key + "/path", "");
      }
      if (isStatic || path.empty()) {
         LogDefault(Logger::kVerbose, "Plugin %1 statically linked", number);
         return path;
      }
      LogDefault(Logger::kVerbose, "Plugin %1 path: %2", number, path);
      Ref<System::File> file;
      if (!_baseDirectory || Platform::IsAbsolutePath(path)) {
         System::GetSystemFactorySafe()->GetFile(path, file);
      } else {
         _baseDirectory->GetChild(path, file);
      }
      LogDefault(Logger::kVerbose, "Plugin %1 absolute path: %2", number, file->GetPath());
      return file->GetPath();
   }

private:
   Config::View* const _root;
   const bool _readsPaths;
   Ref<System::File> _baseDirectory;
};

}  // namespace

void AppImpl::LoadPlugins() {
   Ref<Config::View> view;
   GetConfig()->GetRootView(view);
   Config::View* const root = view.Get();
   std::vector<std::string> names;
   if (!ReadSetting(root, "tarvex/loadPlugins", true) || !root->GetChildren("plugins", names)) {
      return;
   }
   const PluginFiles files(root);
   const PluginOrder order(root, names);
   for (size_t number = 0; number < order.Get().size(); ++number) {
      const std::string& name = order.Get()[number];
      LogDefault(Logger::kInfo, "Trying %1", name);
      if (!ReadSetting(root, "plugins/" + name + "/enabled", true)) {
         continue;
      }
      const std::string path = files.Find(name, number);
      const std::string entry = GetEntryName(root, name);
      Ref<Plugin> plugin;
      CallPlugin(name, "load", [&] {
         try {
            LoadPlugin(path, entry, plugin);
         } catch (const NotFoundException&) {
            if (path.empty()) {
               LogDefault(Logger::kError,
                          "Cannot load the plugin %1: it has no path, and the program does not "
                          "export %2",
                          name, entry);
               throw;
            }
            LoadCommonPlugin(name, path, entry, plugin);
         }
      });
      if (plugin) {
         _loadedPlugins.push_back(plugin);
      }
   }
}

void AppImpl::LoadCommonPlugin(const std::string& name, const std::string& path,
                               const std::string& ownEntry, Ref<Plugin>& out) {
   constexpr char kCommonEntry[] = "TarvexPluginEntry";
   LogDefault(Logger::kVerbose, "NotFound, reload: Plugin %1 absolute path: %2", kCommonEntry,
              path);
   try {
      LoadPlugin(path, kCommonEntry, out);
   } catch (const NotFoundException&) {
      Ref<System::File> file;
      System::GetSystemFactorySafe()->GetFile(path, file);
      if (file->Exists()) {
         LogDefault(Logger::kError,
                    "Cannot load the plugin %1: %2 exports neither %3 nor %4. Has it hidden "
                    "visibility, or no C linkage?",
                    name, path, ownEntry, kCommonEntry);
      } else {
         LogDefault(Logger::kError, "Cannot load the plugin %1: there is no file %2", name, path);
      }
      throw;
   }
}

void AppImpl::InitPlugins() {
   for (const Ref<Plugin>& plugin : _loadedPlugins) {
      CallPlugin(plugin->GetName(), "initialise", [&plugin] { plugin->Init(); });
   }
}

void AppImpl::StartPlugins() {
   for (const Ref<Plugin>& plugin : _loadedPlugins) {
      CallPlugin(plugin->GetName(), "start", [&plugin] { plugin->Start(); });
   }
}

void AppImpl::LoadPlugin(const std::string& path, const std::string& entry, Ref<Plugin>& out) {
   Ref<System::SharedLibrary> library;
   System::GetSystemFactorySafe()->GetSharedLibrary(path, library);
   library->Load();
   auto* const makePlugin = reinterpret_cast<PluginEntry*>(library->GetEntryPoint(entry));
   Ref<Plugin> plugin;
   makePlugin(nullptr, nullptr, &plugin);
   if (!plugin) {
      return;
   }
   const std::string name = plugin->GetName();
   const Synchronized hold(this);
   if (!_plugins.try_emplace(name, plugin, library).second) {
      throw AlreadyExistsException();
   }
   out = plugin;
}

void AppImpl::GetPlugins(PluginMap& out) {
   PluginMap copy;
   {
      const Synchronized hold(this);
      copy = _plugins;
   }
   out.swap(copy);
}

}  // namespace Tarvex::Service
