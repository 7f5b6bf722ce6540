#pragma once

#include <string>

#include "tarvex/xml/node.h"

namespace Tarvex::Xml::Security {

// Writes an element as the bytes that signatures are made over: the same for every way in which a
// document with that content can be written. Never changes; any thread may use it.
//
// What follows differs from the W3C's text, since signatures depend on it: ">" is escaped in
// attributes too, attributes of the prefix "xml" are sorted by their local names, and the inclusive
// form does not fetch those of the elements above.
class TARVEX_API Canonicalizer : public virtual Object {
public:
   virtual void Canonicalize(Node* element, Writer* writer) = 0;
};

// Knows Exclusive XML Canonicalization 1.0 and, with a "#" behind its name, Canonical XML 1.0, both
// without comments. UnsupportedCanonicalizationException for others.
TARVEX_API void CreateCanonicalizer(const std::string& identifier, Ref<Canonicalizer>& out);

}  // namespace Tarvex::Xml::Security
