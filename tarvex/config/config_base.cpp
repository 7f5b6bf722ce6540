/*
 * Gives out views on the main and the default tree of a configuration, and empties both trees
 * under the write lock when the configuration is destroyed.
 */
#include "tarvex/config/config_base.h"

#include "tarvex/config/config_view.h"

namespace Tarvex::Service {

ConfigBase::~ConfigBase() {
   System::WriteHolder lock(_trees->GetLock());
   _trees->main.Clear();
   _trees->defaults.Clear();
}

bool ConfigBase::GetView(const std::string& key, Ref<View>& out) {
   // The view is made even when nothing is at the key; the result tells only whether the main tree
   // has a node there now.
   out = new ViewBase(_trees.Get(), &_trees->main, &_trees->defaults, key);
   System::ReadHolder lock(_trees->GetLock());
   return _trees->main.Find(key) != nullptr;
}

bool ConfigBase::GetDefaults(const std::string& key, Ref<View>& out) {
   out = new ViewBase(_trees.Get(), &_trees->defaults, nullptr, key);
   System::ReadHolder lock(_trees->GetLock());
   return _trees->defaults.Find(key) != nullptr;
}

void SetConfigDefaults(Config* config, Config::View* defaults) {
   Ref<Config::View> view;
   config->GetDefaults(view);
   view->Copy("/", defaults);
}

}  // namespace Tarvex::Service
