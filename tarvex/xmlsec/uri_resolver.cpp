/*
 * Finds the element that a reference within a document means by walking the subtree below the
 * context node in document order. HasId decides whether an element carries the ID and Next
 * supplies the following node without recursion, so deep nesting costs no stack. A URI that is
 * neither empty nor starts with "#" finds nothing.
 */
#include "tarvex/xmlsec/uri_resolver.h"

#include <algorithm>
#include <string_view>

#include "tarvex/xml/node_impl.h"
#include "tarvex/xmlsec/exceptions.h"

namespace Tarvex::Xml::Security {

namespace {

bool HasId(const ElementNodeImpl& element, std::string_view id) {
   const auto& attributes = element.GetAttributeList();
   return std::any_of(attributes.begin(), attributes.end(), [id](const auto& attribute) {
      const std::string_view name = attribute.first;
      // Without a colon find gives npos, and npos + 1 wraps to 0, so the whole name is kept;
      // "p:Id" gives "Id".
      const std::string_view local = name.substr(name.find(':') + 1);
      // Anybody can add a declaration to a signed element and not break the signature.
      return !name.starts_with("xmlns:") && (local == "id" || local == "Id" || local == "ID") &&
             attribute.second == id;
   });
}

// The next node of the subtree in the order of the document; null behind the last.
NodeImpl* Next(NodeImpl* node, const NodeImpl* root) {
   if (node->FirstChild()) {
      return node->FirstChild();
   }
   // Testing for the root first keeps the walk from leaving the subtree through the root's own
   // siblings.
   while (node != root && !node->NextSibling()) {
      node = node->Parent();
   }
   return node == root ? nullptr : node->NextSibling();
}

}  // namespace

void UniqueURIResolver::Resolve(Node* context, const std::string& uri,
                                Ref<ElementNode>& out) const {
   out.Reset();
   auto* const root = dynamic_cast<ElementNodeImpl*>(context);
   if (!root || (!uri.empty() && uri[0] != '#')) {
      return;
   }
   if (uri.empty()) {
      out = Ref<ElementNode>(root);
      return;
   }
   const std::string_view id = std::string_view(uri).substr(1);
   // Goes on after a match, since only the full walk can show that the ID is unique.
   for (NodeImpl* node = root; node; node = Next(node, root)) {
      if (node->Type() != kElement || !HasId(*static_cast<ElementNodeImpl*>(node), id)) {
         continue;
      }
      if (out) {
         throw DuplicateURIException("Duplicate URI found: " + std::string(id));
      }
      out = Ref<ElementNode>(static_cast<ElementNodeImpl*>(node));
   }
}

}  // namespace Tarvex::Xml::Security
