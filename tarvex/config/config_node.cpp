/*
 * Implements the tree that holds the settings, and the reader that splits a key into its
 * components. Find and Create walk down from a node one component at a time; Set, Add, Remove,
 * CopyFrom and MergeFrom change the tree. Children live in a std::map, whose elements keep their
 * addresses when they move to another map, so pointers to nodes and names stay valid and only the
 * parent pointers need mending. Callers must hold whatever lock guards the tree.
 */
#include "tarvex/config/config_node.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"

namespace Tarvex::Service {

// The part points into the text of the key, which must outlive it. "/a[12]/b" gives name "a" with
// index "12", then name "b", then false.
bool KeyReader::Next(KeyPart& part) {
   const char* const end = _rest.data() + _rest.size();
   const char* begin = _rest.data();
   while (begin != end && *begin == '/') {
      ++begin;
   }
   if (begin == end) {
      return false;
   }
   const char* next = std::find_if(begin, end, [](char c) { return c == '/' || c == '['; });
   const char* bracket = nullptr;
   if (next != end && *next == '[') {
      bracket = next;
      // An index ends at the next "/", not at the first "]": "a[1][2]" has the index "1][2", and
      // "a[1]b" is refused below.
      next = std::find(next, end, '/');
   }
   _rest = std::string_view(next, end - next);
   if (bracket && next[-1] != ']') {
      throw InvalidArgumentException();
   }
   // In place: a copy would have to wait for what was just written.
   part.name = std::string_view(begin, (bracket ? bracket : next) - begin);
   if (bracket) {
      // Leaves out both brackets: for "[12]" the length is 4 - 2 = 2, and "[]" gives an index that
      // is empty but present.
      part.index.emplace(bracket + 1, next - bracket - 2);
   } else {
      part.index.reset();
   }
   return true;
}

std::string ConfigNode::GetKey() const {
   std::string key = Label();
   // Stops below the root, which has no name. From "c" the key grows to "b/c" and then "a/b/c".
   for (const ConfigNode* node = _parent; node && node->_parent; node = node->_parent) {
      key.insert(0, node->Label() + "/");
   }
   return key;
}

ConfigNode::Range ConfigNode::ChildrenCalled(const std::string& name) const {
   // No text stands between a name and the same with a zero byte behind it.
   return {_children.lower_bound(KeyPart(name)),
           _children.lower_bound(KeyPart(name + std::string(1, '\0')))};
}

const ConfigNode* ConfigNode::FindChild(const KeyPart& part) const {
   const auto found = _children.find(part);
   return found != _children.end() ? &found->second : nullptr;
}

const ConfigNode* ConfigNode::Find(std::string_view key) const {
   const ConfigNode* node = this;
   KeyReader reader(key);
   for (KeyPart part; node && reader.Next(part);) {
      node = node->FindChild(part);
   }
   return node;
}

ConfigNode& ConfigNode::Create(std::string_view key, bool* created) {
   ConfigNode* node = this;
   KeyReader reader(key);
   KeyPart part;
   bool isMissing = false;
   // Walks as far as the tree goes. When a component is missing, part still holds it and the new
   // branch starts with it.
   while (!isMissing && reader.Next(part)) {
      if (const ConfigNode* child = node->FindChild(part)) {
         node = const_cast<ConfigNode*>(child);
      } else {
         isMissing = true;
      }
   }
   if (created) {
      *created = isMissing;
   }
   if (!isMissing) {
      return *node;
   }
   if (node->_value) {
      throw InvalidArgumentException(
            ASPrint("Cannot create path %1. Element %2 already has value %3", std::string(key),
                    node->Label(), *node->_value));
   }
   // The new branch is complete before it joins the tree.
   ConfigNode branch;
   ConfigNode* last = &branch;
   do {
      last = &last->Add(NodeName(part));
   } while (reader.Next(part));
   // Add made the local branch the parent. merge moves the element itself, so last still points to
   // the new leaf.
   branch._children.begin()->second._parent = node;
   node->_children.merge(branch._children);
   return *last;
}

void ConfigNode::Set(std::string_view key, std::string value) {
   ConfigNode& node = Create(key);
   // Nothing needs undoing here: a node that has children was there before Create.
   if (!node._children.empty()) {
      throw InvalidArgumentException(
            ASPrint("Config::View::Set failed. Node %1 already has a child.", std::string(key)));
   }
   node.SetValue(std::move(value));
}

ConfigNode& ConfigNode::Add(NodeName name) {
   // Children mostly come in order.
   const size_t before = _children.size();
   const auto place = _children.try_emplace(_children.end(), std::move(name));
   // try_emplace returns the existing child for a name that is taken, so only the unchanged size
   // shows the duplicate.
   if (_children.size() == before) {
      throw InvalidArgumentException();
   }
   place->second._parent = this;
   place->second._name = &place->first;
   return place->second;
}

void ConfigNode::Clear() {
   _value.reset();
   // From the leaves up, so that no destructor finds children to destroy.
   for (ConfigNode* node = this; node != this || !_children.empty();) {
      if (node->_children.empty()) {
         // Steps up first, since the erase destroys the node. It was reached as the first child,
         // so the first child is the one to erase.
         node = node->_parent;
         node->_children.erase(node->_children.begin());
      } else {
         node = &node->_children.begin()->second;
      }
   }
}

void ConfigNode::Remove() {
   ConfigNode* node = this;
   // Climbs while the node is an only child. If "a" holds "b/c" and "d", removing "c" takes "b"
   // with it and leaves "a" and "d".
   while (node->_parent && node->_parent->_children.size() == 1) {
      node = node->_parent;
   }
   if (node->_parent) {
      Children& siblings = node->_parent->_children;
      siblings.erase(siblings.find(*node->_name));
   } else {
      node->Clear();
   }
}

void ConfigNode::CopyFrom(const ConfigNode& source) {
   std::vector<std::pair<const ConfigNode*, ConfigNode*>> pending{{&source, this}};
   while (!pending.empty()) {
      const auto [from, to] = pending.back();
      pending.pop_back();
      to->_value = from->_value;
      for (const auto& [name, child] : from->_children) {
         pending.emplace_back(&child, &to->Add(name));
      }
   }
}

void ConfigNode::MergeFrom(ConfigNode& source, bool keepExisting) {
   // The nodes that are in both trees. All are checked before any changes.
   std::vector<std::pair<ConfigNode*, ConfigNode*>> shared{{this, &source}};
   for (size_t i = 0; i < shared.size(); ++i) {
      // Copies the pair of pointers, because push_back below may move the vector's elements.
      const auto [target, from] = shared[i];
      if (target->_value.has_value() != from->_value.has_value()) {
         throw InvalidArgumentException(
               ASPrint(target->_value ? "merge target expected a value at %1"
                                      : "merge target did not expect a value at %1",
                       target->_name ? target->_name->name : std::string()));
      }
      for (auto& [name, child] : from->_children) {
         const auto same = target->_children.find(name);
         if (same != target->_children.end()) {
            shared.emplace_back(&same->second, &child);
         }
      }
   }
   // Names in both trees stay in the source's map, so the pointers in shared remain good. Merging
   // a=2, b=3 into a=1 gives a=2, b=3, or a=1, b=3 with keepExisting.
   for (const auto& [target, from] : shared) {
      if (!keepExisting) {
         target->_value.swap(from->_value);
      }
      target->_children.merge(from->_children);
      target->AdoptChildren();
   }
}

void ConfigNode::SwapContent(ConfigNode& other) {
   _value.swap(other._value);
   _children.swap(other._children);
   // Deeper nodes have not moved, so only the direct children need their new parent.
   AdoptChildren();
   other.AdoptChildren();
}

void ConfigNode::AdoptChildren() {
   for (auto& [name, child] : _children) {
      child._parent = this;
   }
}

}  // namespace Tarvex::Service
