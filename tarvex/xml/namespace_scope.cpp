/*
 * Looks up namespace declarations by climbing from an element, and after a long climb has the
 * thread keep a sorted table of what is declared at an ancestor and above it. Find chooses between
 * climbing and the table, Collect fills it and Get searches it. The table holds views into the
 * attributes of elements, so a counter shared by the threads, raised by Forget, tells when it may
 * no longer be used.
 */
#include "tarvex/xml/namespace_scope.h"

#include <algorithm>
#include <atomic>

#include "tarvex/xml/node_impl.h"

namespace Tarvex::Xml {

namespace {

// What is kept belongs to an element some levels above the first that was asked for, so that its
// neighbours, a little higher or lower in the tree, find it on their way.
constexpr int kLongestClimb = 64;
constexpr int kKeptAbove = 32;

constinit std::atomic<uint64_t> changes{0};
thread_local NamespaceScope scope;

const ElementNodeImpl* ParentElement(const ElementNodeImpl* element) {
   const NodeImpl* const parent = element->Parent();
   return parent && parent->Type() == kElement ? static_cast<const ElementNodeImpl*>(parent)
                                               : nullptr;
}

}  // namespace

// Only the calling thread's table can be emptied here; the others see by the version, in IsOf,
// that theirs is out of date.
void NamespaceScope::Forget() {
   changes.fetch_add(1, std::memory_order_relaxed);
   scope._declarations = {};
}

bool NamespaceScope::IsOf(const ElementNodeImpl* element) const {
   return _element == element && _version == changes.load(std::memory_order_relaxed);
}

void NamespaceScope::Collect(const ElementNodeImpl* element) {
   _declarations.clear();
   _element = element;
   _version = changes.load(std::memory_order_relaxed);
   // All elements up to the top are marked, since a change to any of them may alter what is in
   // scope below.
   for (; element; element = ParentElement(element)) {
      element->MarkAsKept();
      element->AddDeclarations(_declarations);
   }
   // Of equal names the nearest comes first.
   const auto byName = [](const auto& a, const auto& b) { return a.first < b.first; };
   const auto haveOneName = [](const auto& a, const auto& b) { return a.first == b.first; };
   std::stable_sort(_declarations.begin(), _declarations.end(), byName);
   _declarations.erase(std::unique(_declarations.begin(), _declarations.end(), haveOneName),
                       _declarations.end());
}

const std::string* NamespaceScope::Get(std::string_view declaration) const {
   const auto found = std::lower_bound(
         _declarations.begin(), _declarations.end(), declaration,
         [](const auto& known, std::string_view name) { return known.first < name; });
   return found != _declarations.end() && found->first == declaration ? found->second : nullptr;
}

const std::string* NamespaceScope::Find(const ElementNodeImpl* element,
                                        std::string_view declaration) {
   const ElementNodeImpl* kept = nullptr;
   for (int climbed = 0; element; element = ParentElement(element), ++climbed) {
      if (element->IsMarkedAsKept() && scope.IsOf(element)) {
         return scope.Get(declaration);
      }
      // The elements climbed so far do not declare it, and the table of the kept one, 32 levels
      // below this one, covers the rest. A sibling of the first element then reaches that table in
      // 32 steps.
      if (climbed == kLongestClimb) {
         scope.Collect(kept);
         return scope.Get(declaration);
      }
      if (const std::string* const uri = element->FindAttribute(declaration)) {
         return uri;
      }
      if (climbed == kKeptAbove) {
         kept = element;
      }
   }
   return nullptr;
}

}  // namespace Tarvex::Xml
