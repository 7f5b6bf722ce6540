#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace Tarvex::Service {

// What tells siblings apart. "a", "a[]" and "a[1]" are three different children.
template <typename Text>
struct BasicNodeName {
   explicit BasicNodeName(Text aName = {}, std::optional<Text> anIndex = {})
         : name(std::move(aName)), index(std::move(anIndex)) {}
   template <typename Other>
   explicit BasicNodeName(const BasicNodeName<Other>& other)
         : name(other.name), index(other.index) {}

   // As a key has it.
   std::string ToString() const {
      std::string text(name);
      if (index) {
         text.append("[").append(*index).append("]");
      }
      return text;
   }

   Text name;
   std::optional<Text> index;
};

using NodeName = BasicNodeName<std::string>;
// One component of a key, read in place.
using KeyPart = BasicNodeName<std::string_view>;

// By name, then by index, bytewise; a child without index stands before those with one.
struct NodeOrder {
   using is_transparent = void;

   template <typename First, typename Second>
   bool operator()(const First& first, const Second& second) const {
      const int order = std::string_view(first.name).compare(second.name);
      return order != 0 ? order < 0 : first.index < second.index;
   }
};

// Takes a key apart from left to right, without copying. Runs of "/" count as one.
class KeyReader {
public:
   explicit KeyReader(std::string_view key) : _rest(key) {}

   // False at the end. InvalidArgumentException for a component that begins an index and does not
   // end with it.
   bool Next(KeyPart& part);

private:
   std::string_view _rest;
};

// One node of a configuration tree: it has a value, or children, or neither. Depth comes from
// outside, so nothing here recurses along it. Takes no lock. An operation that throws leaves the
// tree as it was.
class ConfigNode {
public:
   using Children = std::map<NodeName, ConfigNode, NodeOrder>;
   using Range = std::pair<Children::const_iterator, Children::const_iterator>;

   ConfigNode() = default;
   ConfigNode(const ConfigNode&) = delete;
   ConfigNode& operator=(const ConfigNode&) = delete;
   ~ConfigNode() { Clear(); }

   const std::optional<std::string>& Value() const { return _value; }
   const Children& GetChildren() const { return _children; }
   Range AllChildren() const { return {_children.begin(), _children.end()}; }
   // Those of one name, whatever their index.
   Range ChildrenCalled(const std::string& name) const;
   bool IsEmpty() const { return !_value && _children.empty(); }
   // Among its siblings; null for a root.
   const NodeName* Name() const { return _name; }
   // The path from the root.
   std::string GetKey() const;

   const ConfigNode* FindChild(const KeyPart& part) const;
   // Null when there is none.
   const ConfigNode* Find(std::string_view key) const;
   ConfigNode* Find(std::string_view key) {
      return const_cast<ConfigNode*>(std::as_const(*this).Find(key));
   }
   // The node at the key, made if need be.
   ConfigNode& Create(std::string_view key, bool* created = nullptr);
   // A new child; InvalidArgumentException when there is one of that name.
   ConfigNode& Add(NodeName name);

   // Creates the node and gives it the value.
   void Set(std::string_view key, std::string value);
   // For a node without children.
   void SetValue(std::string value) { _value = std::move(value); }
   void Clear();
   // Takes the node out of its tree and destroys it, with every ancestor that it would leave empty.
   // A root is only cleared.
   void Remove();

   // Makes this empty node a copy of another.
   void CopyFrom(const ConfigNode& source);
   // Adds what the source holds, and takes it from there.
   void MergeFrom(ConfigNode& source, bool keepExisting);
   // Exchanges values and children.
   void SwapContent(ConfigNode& other);

private:
   std::string Label() const { return _name ? _name->ToString() : std::string(); }
   void AdoptChildren();

   std::optional<std::string> _value;
   Children _children;
   ConfigNode* _parent = nullptr;
   const NodeName* _name = nullptr;  // among the parent's children; null for a root
};

}  // namespace Tarvex::Service
