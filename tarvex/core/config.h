#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tarvex/core/object.h"

namespace Tarvex::Service {

// A tree of settings, read from a file or built by the host, above a tree of defaults that answers
// what the first does not hold. A key is a path of names joined by "/"; name[index] addresses a
// numbered child. Any thread may read and write it.
class TARVEX_API Config : public virtual Object {
public:
   class View;

   // Replaces the tree by what the file holds. Leaves it alone when the file cannot be read. One
   // that is not there is an empty tree: replace the file of a running program by renaming.
   virtual void Load() = 0;
   // Writes the tree to the file, by names in their order and without the file's comments. The file
   // is replaced as a whole or not at all. True, or it throws.
   virtual bool Flush() = 0;
   // Whether the tree lives in memory only.
   virtual bool IsScratch() = 0;
   virtual bool QueryReserved() = 0;
   virtual void GetRootView(Ref<View>& out) = 0;
   // A view on a key, which need not exist yet; returns whether it does.
   virtual bool GetView(const char* key, Ref<View>& out) = 0;
   virtual bool GetView(const std::string& key, Ref<View>& out) = 0;
   // Views that read and write the defaults.
   virtual void GetDefaults(Ref<View>& out) = 0;
   virtual bool GetDefaults(const std::string& key, Ref<View>& out) = 0;
};

// Typed access to the settings below one path. A getter returns whether the key has a value and
// leaves the output alone when it has none; a value of the wrong form throws NumberFormatException.
// A boolean is "true" or "false" in either case, never a number. A number out of range becomes the
// nearest that fits, but -1 as uint32_t is the largest. An element without text is an empty string,
// and 0 as a number.
class TARVEX_API Config::View : public virtual Object {
public:
   virtual bool Get(const char* key, std::string& out) = 0;
   virtual bool Get(const std::string& key, std::string& out) = 0;
   virtual bool Get(const char* key, double& out) = 0;
   virtual bool Get(const std::string& key, double& out) = 0;
   virtual bool Get(const char* key, bool& out) = 0;
   virtual bool Get(const std::string& key, bool& out) = 0;
   virtual bool Get(const char* key, int64_t& out) = 0;
   virtual bool Get(const std::string& key, int64_t& out) = 0;
   virtual bool Get(const char* key, uint32_t& out) = 0;
   virtual bool Get(const std::string& key, uint32_t& out) = 0;
   virtual bool Get(const char* key, int32_t& out) = 0;
   virtual bool Get(const std::string& key, int32_t& out) = 0;

   virtual void Set(const char* key, double value) = 0;
   virtual void Set(const std::string& key, double value) = 0;
   virtual void Set(const char* key, bool value) = 0;
   virtual void Set(const std::string& key, bool value) = 0;
   virtual void Set(const char* key, int64_t value) = 0;
   virtual void Set(const std::string& key, int64_t value) = 0;
   virtual void Set(const char* key, int32_t value) = 0;
   virtual void Set(const std::string& key, int32_t value) = 0;
   virtual void Set(const char* key, const char* value) = 0;
   virtual void Set(const std::string& key, const char* value) = 0;
   virtual void Set(const char* key, const std::string& value) = 0;
   virtual void Set(const std::string& key, const std::string& value) = 0;

   // Removes the node and every parent that it leaves empty.
   virtual bool Unset(const char* key) = 0;
   virtual bool Unset(const std::string& key) = 0;
   virtual bool IsSet(const char* key) = 0;
   virtual bool IsSet(const std::string& key) = 0;
   virtual bool GetView(const char* key, Ref<View>& out) = 0;
   virtual bool GetView(const std::string& key, Ref<View>& out) = 0;

   // Replaces this subtree by a copy of the source's, placed at `key`.
   virtual void Copy(const std::string& key, View* source) = 0;
   virtual void Merge(View* source, bool keepExisting) = 0;
   // The children called `name`, or all; each as name or name[index], in the tree's order.
   virtual bool GetChildren(const std::string& key, const std::string& name,
                            std::vector<std::string>& out) = 0;
   virtual bool GetChildren(const std::string& key, std::vector<std::string>& out) = 0;
   // Moves another configuration's whole tree to a new node.
   virtual void Import(const std::string& key, Config* source) = 0;
   // The next free index for a numbered child.
   virtual void GenerateIndex(const std::string& key, std::string& out) = 0;
};

// Replaces the defaults of a configuration by a copy of the view's subtree.
TARVEX_API void SetConfigDefaults(Config* config, Config::View* defaults);

}  // namespace Tarvex::Service
