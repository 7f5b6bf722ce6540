/*
 * Holds an element's name, split at its colon, and its attributes in a vector sorted by qualified
 * name. Lookups by qualified name and changes use binary search, so each insertion has to keep the
 * order. Questions about namespaces turn a prefix into the name of its declaring attribute and go
 * to NamespaceScope. Changing the attributes of an element marked as kept makes that scope forget
 * first.
 */
#include <algorithm>

#include "tarvex/core/constants.h"
#include "tarvex/core/exception.h"
#include "tarvex/xml/namespace_scope.h"
#include "tarvex/xml/node_impl.h"

namespace Tarvex::Xml {

namespace {

bool NameLess(const ElementNodeImpl::Attributes::value_type& attribute, std::string_view name) {
   return attribute.first < name;
}

// A colon in front parts nothing: it belongs to the name.
std::string_view PrefixOf(std::string_view qualifiedName) {
   // "p:a" gives "p", and "a:b:c" gives "a" with the local name "b:c". For ":a" the prefix is
   // empty, so LocalNameOf returns all of ":a".
   const size_t colon = qualifiedName.find(':');
   return colon == std::string_view::npos ? std::string_view() : qualifiedName.substr(0, colon);
}

std::string_view LocalNameOf(std::string_view qualifiedName) {
   const size_t prefix = PrefixOf(qualifiedName).size();
   return prefix == 0 ? qualifiedName : qualifiedName.substr(prefix + 1);
}

}  // namespace

std::string NamespaceDeclaration(const std::string& prefix) {
   std::string name(kNamespaceAttribute);
   if (!prefix.empty()) {
      name += ':';
      name += prefix;
   }
   return name;
}

// The attributes must come sorted by name; they are copied as they are.
ElementNodeImpl::ElementNodeImpl(std::string_view qualifiedName, int32_t line, int32_t column,
                                 const ParsedAttributes& attributes)
      : NodeImpl(kElement),
        _attributes(attributes.begin(), attributes.end()),
        _prefix(PrefixOf(qualifiedName)),
        _name(LocalNameOf(qualifiedName)),
        _line(line),
        _column(column) {}

void ElementNodeImpl::CheckChild(NodeImpl* child) {
   if (child->Type() == kDocument || child->Type() == kProcessingInstruction) {
      throw InvalidArgumentException("Elements cannot have document or PI children.");
   }
}

std::string ElementNodeImpl::GetQualifiedName() {
   return _prefix.empty() ? _name : _prefix + ":" + _name;
}

ExpandedName ElementNodeImpl::GetExpandedName() {
   ExpandedName name{"", _name};
   // Without a declaration the URI stays empty.
   LookupNamespace(_prefix, name.uri);
   return name;
}

const std::string* ElementNodeImpl::FindAttribute(std::string_view name) const {
   const auto found = std::lower_bound(_attributes.begin(), _attributes.end(), name, NameLess);
   return found != _attributes.end() && found->first == name ? &found->second : nullptr;
}

// Appends views and pointers into _attributes, which hold only until the attributes change.
void ElementNodeImpl::AddDeclarations(
      std::vector<std::pair<std::string_view, const std::string*>>& declarations) const {
   auto next =
         std::lower_bound(_attributes.begin(), _attributes.end(), kNamespaceAttribute, NameLess);
   // In sorted order, names that begin alike stand together, so the first other name ends the
   // search.
   for (; next != _attributes.end() && next->first.starts_with(kNamespaceAttribute); ++next) {
      declarations.emplace_back(next->first, &next->second);
   }
}

bool ElementNodeImpl::GetAttribute(const std::string& name, std::string& value) {
   const std::string* found = FindAttribute(name);
   if (found) {
      value = *found;
   }
   return found != nullptr;
}

bool ElementNodeImpl::GetAttribute(const ExpandedName& name, std::string& value) {
   // The order by qualified name does not help here, as any prefix may stand for the URI. Local
   // names are compared first, which saves looking up the namespaces of the others.
   for (const auto& [attribute, text] : _attributes) {
      const size_t colon = attribute.find(':');
      const size_t local = colon == std::string::npos ? 0 : colon + 1;
      if (attribute.compare(local, std::string::npos, name.localName) != 0) {
         continue;
      }
      std::string uri;
      // An attribute without a prefix is in no namespace; the default one is for elements only.
      if (local > 0) {
         LookupNamespace(attribute.substr(0, colon), uri);
      }
      if (uri == name.uri) {
         value = text;
         return true;
      }
   }
   return false;
}

void ElementNodeImpl::GetAttributes(std::map<std::string, std::string>& out) {
   out.clear();
   for (const auto& attribute : _attributes) {
      // The attributes are sorted already, so each one belongs at the end of the map.
      out.emplace_hint(out.end(), attribute);
   }
}

void ElementNodeImpl::SetAttribute(const std::string& name, const std::string& value) {
   // Comes before the change, whatever the attribute's name: inserting one moves others, and
   // pointers from AddDeclarations would no longer be good.
   if (IsMarkedAsKept()) {
      NamespaceScope::Forget();
   }
   const auto place = std::lower_bound(_attributes.begin(), _attributes.end(), name, NameLess);
   if (place != _attributes.end() && place->first == name) {
      place->second = value;
   } else {
      _attributes.emplace(place, name, value);
   }
}

bool ElementNodeImpl::RemoveAttribute(const std::string& name) {
   if (IsMarkedAsKept()) {
      NamespaceScope::Forget();
   }
   const auto found = std::lower_bound(_attributes.begin(), _attributes.end(), name, NameLess);
   if (found == _attributes.end() || found->first != name) {
      return false;
   }
   _attributes.erase(found);
   return true;
}

bool ElementNodeImpl::LookupNamespace(const std::string& prefix, std::string& uri) {
   // An empty prefix asks for the default namespace. When nothing is found, `uri` keeps what it
   // held.
   const std::string* const found = NamespaceScope::Find(this, NamespaceDeclaration(prefix));
   if (found) {
      uri = *found;
   }
   return found != nullptr;
}

}  // namespace Tarvex::Xml
