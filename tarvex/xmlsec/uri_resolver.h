#pragma once

#include <string>

#include "tarvex/xml/node.h"

namespace Tarvex::Xml::Security {

// Finds what a reference within a document designates: an empty URI the element itself, "#" and an
// ID the one element with it, itself or below it. An ID stands in an attribute "id", "Id" or "ID"
// with any prefix. Throws DuplicateURIException when two elements have it, wherever they stand: the
// one that is signed might otherwise not be the one that is read.
class UniqueURIResolver {
public:
   // Empty when nothing is found.
   void Resolve(Node* context, const std::string& uri, Ref<ElementNode>& out) const;
};

}  // namespace Tarvex::Xml::Security
