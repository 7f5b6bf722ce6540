#pragma once

#include <string>
#include <vector>

#include "tarvex/xmlsec/node_filter.h"

namespace Tarvex::Xml::Security {

// The engine of both forms of canonical XML (canonicalizer.h). They differ in the namespaces that
// an element declares: inclusive, all that hold for it; exclusive, those that it uses, and those of
// a list that hold for it. Never changes; any thread may use it.
class C14NCanonicalizer {
public:
   // Writes the element that the iterator stands on, without what its filter drops. Takes time in
   // proportion to what is written, and no stack for depth.
   void Canonicalize(FilteredNodeIterator apex, Writer* writer) const;

protected:
   C14NCanonicalizer(bool isExclusive, std::vector<std::string> prefixes)
         : _isExclusive(isExclusive), _inclusivePrefixes(std::move(prefixes)) {}

private:
   class Walk;

   const bool _isExclusive;
   const std::vector<std::string> _inclusivePrefixes;  // empty text: the default namespace
};

class C14NCanonicalizerInclusive : public C14NCanonicalizer {
public:
   C14NCanonicalizerInclusive() : C14NCanonicalizer(false, {}) {}
};

class C14NCanonicalizerExclusive : public C14NCanonicalizer {
public:
   // The prefixes of an InclusiveNamespaces element; "#default" is the default namespace.
   explicit C14NCanonicalizerExclusive(std::vector<std::string> inclusivePrefixes = {});
};

}  // namespace Tarvex::Xml::Security
