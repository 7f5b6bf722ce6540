#pragma once

#include <string>

#include "tarvex/config/config_node.h"
#include "tarvex/core/config.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/system_factory.h"

namespace Tarvex::Service {

// The two trees of a configuration and the lock that guards both. Views share it with their
// configuration and may outlive that.
class ConfigTrees : public ObjectImpl {
public:
   ConfigTrees() { System::GetSystemFactorySafe()->CreateRWLock(_lock); }

   System::RWLockableObject* GetLock() const { return _lock.Get(); }

   ConfigNode main;
   ConfigNode defaults;

private:
   Ref<System::RWLockableObject> _lock;
};

// What all configurations have in common. Any thread may read and write the trees at any time.
class ConfigBase : public ObjectImpl, public virtual Config {
public:
   using Node = ConfigNode;
   class ViewBase;

   bool IsScratch() override { return false; }
   bool QueryReserved() override { return false; }
   void GetRootView(Ref<View>& out) override { GetView(std::string(), out); }
   bool GetView(const char* key, Ref<View>& out) override { return GetView(std::string(key), out); }
   bool GetView(const std::string& key, Ref<View>& out) override;
   void GetDefaults(Ref<View>& out) override { GetDefaults(std::string(), out); }
   bool GetDefaults(const std::string& key, Ref<View>& out) override;

protected:
   // Views that are left then find nothing.
   ~ConfigBase() override;

   const Ref<ConfigTrees> _trees = new ConfigTrees;
};

}  // namespace Tarvex::Service
