#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Tarvex::Xml {

class ElementNodeImpl;

// The namespaces that are declared at one element and above it, kept by a thread that asks for them
// often: a document from outside may be thousands of levels deep, and each look-up would climb them
// all. Nodes hold nothing of it but a mark.
class NamespaceScope {
public:
   // The value of the nearest declaration, "xmlns:prefix" or "xmlns", for the element. Null when
   // there is none.
   static const std::string* Find(const ElementNodeImpl* element, std::string_view declaration);

   // Called when a marked element changes, gets or leaves a parent, or ends: from now on no thread
   // uses what it has kept.
   static void Forget();

private:
   bool IsOf(const ElementNodeImpl* element) const;
   void Collect(const ElementNodeImpl* element);
   const std::string* Get(std::string_view declaration) const;

   const ElementNodeImpl* _element = nullptr;
   uint64_t _version = 0;
   // They stand in the attributes of the elements. Sorted.
   std::vector<std::pair<std::string_view, const std::string*>> _declarations;
};

}  // namespace Tarvex::Xml
