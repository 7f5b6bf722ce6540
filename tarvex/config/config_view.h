#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tarvex/config/config_base.h"

namespace Tarvex::Service {

// A path in the trees of one configuration. It holds no node: each operation finds its own from the
// root, so a view stays good whatever happens to the tree, and reads leave it unchanged.
class ConfigBase::ViewBase : public ObjectImpl, public virtual Config::View {
public:
   // `defaults` may be null. Both roots belong to `trees`.
   ViewBase(ConfigTrees* trees, Node* root, Node* defaults, std::string path)
         : _trees(trees), _root(root), _defaults(defaults), _path(std::move(path)) {}

   bool Get(const char* key, std::string& out) override { return Read(key, out); }
   bool Get(const std::string& key, std::string& out) override { return Read(key, out); }
   bool Get(const char* key, double& out) override { return Read(key, out); }
   bool Get(const std::string& key, double& out) override { return Read(key, out); }
   bool Get(const char* key, bool& out) override { return Read(key, out); }
   bool Get(const std::string& key, bool& out) override { return Read(key, out); }
   bool Get(const char* key, int64_t& out) override { return Read(key, out); }
   bool Get(const std::string& key, int64_t& out) override { return Read(key, out); }
   bool Get(const char* key, uint32_t& out) override { return Read(key, out); }
   bool Get(const std::string& key, uint32_t& out) override { return Read(key, out); }
   bool Get(const char* key, int32_t& out) override { return Read(key, out); }
   bool Get(const std::string& key, int32_t& out) override { return Read(key, out); }

   void Set(const char* key, double value) override;
   void Set(const std::string& key, double value) override;
   void Set(const char* key, bool value) override { Store(key, value ? "true" : "false"); }
   void Set(const std::string& key, bool value) override { Store(key, value ? "true" : "false"); }
   void Set(const char* key, int64_t value) override { Store(key, std::to_string(value)); }
   void Set(const std::string& key, int64_t value) override { Store(key, std::to_string(value)); }
   void Set(const char* key, int32_t value) override { Store(key, std::to_string(value)); }
   void Set(const std::string& key, int32_t value) override { Store(key, std::to_string(value)); }
   void Set(const char* key, const char* value) override { Store(key, value); }
   void Set(const std::string& key, const char* value) override { Store(key, value); }
   void Set(const char* key, const std::string& value) override { Store(key, value); }
   void Set(const std::string& key, const std::string& value) override { Store(key, value); }

   bool Unset(const char* key) override { return Remove(key); }
   bool Unset(const std::string& key) override { return Remove(key); }
   bool IsSet(const char* key) override { return HasValue(key); }
   bool IsSet(const std::string& key) override { return HasValue(key); }
   bool GetView(const char* key, Ref<View>& out) override { return GetView(std::string(key), out); }
   bool GetView(const std::string& key, Ref<View>& out) override;

   void Copy(const std::string& key, View* source) override;
   void Merge(View* source, bool keepExisting) override;
   bool GetChildren(const std::string& key, const std::string& name,
                    std::vector<std::string>& out) override {
      return ListChildren(key, &name, out);
   }
   bool GetChildren(const std::string& key, std::vector<std::string>& out) override {
      return ListChildren(key, nullptr, out);
   }
   void Import(const std::string& key, Config* source) override;
   void GenerateIndex(const std::string& key, std::string& out) override;

private:
   // The view's own node, null when the path does not exist. The caller holds the lock.
   Node* GetNode() const { return _root->Find(_path); }
   const Node* GetNode(std::string_view key) const {
      const Node* own = GetNode();
      return own ? own->Find(key) : nullptr;
   }
   // Makes the view's own node for a key below it; a bad key is refused before.
   Node& CreateOwnNode(std::string_view key);
   // From the tree, else from the defaults; null when neither has one.
   const std::string* FindValue(std::string_view key) const;

   template <typename T>
   bool Read(std::string_view key, T& out) const;
   void Store(std::string_view key, std::string value);
   bool Remove(std::string_view key);
   bool HasValue(std::string_view key) const;
   bool ListChildren(const std::string& key, const std::string* name,
                     std::vector<std::string>& out) const;

   static ViewBase* RequireOwnKind(View* view);
   static void CopySubtree(View* source, Node& out);

   const Ref<ConfigTrees> _trees;
   Node* const _root;
   Node* const _defaults;
   const std::string _path;
};

}  // namespace Tarvex::Service
