#pragma once

#include <initializer_list>
#include <string>

#include "tarvex/xmlsec/node_filter.h"

// How strictly signatures are read: what the supported form does not allow is refused by name, with
// SignatureSyntaxException.
namespace Tarvex::Xml::Security {

// The children of an element without blanks and comments.
FilteredNodeIterator GetSignificantChildren(ElementNode* element);

bool IsElement(Node* node, std::string_view localName, std::string_view uri);
// The same in the namespace of signatures.
bool IsSignatureElement(Node* node, std::string_view localName);

// The node, which may be null, as the element of signatures that it must be.
ElementNode* ExpectElement(Node* node, std::string_view localName);

using Names = std::initializer_list<std::string_view>;
// Namespace declarations are always allowed.
void CheckAttributes(ElementNode* element, Names required, Names optional);
// The value of the one attribute that the element must have.
std::string GetRequiredAttribute(ElementNode* element, std::string_view name);

void CheckNoChildren(ElementNode* element);
// The one text that the element must hold.
Ref<TextNode> GetTextContent(ElementNode* element);

// An element of a signature, and the same as the last child of another.
Ref<ElementNode> MakeElement(const std::string& prefix, const char* localName);
Ref<ElementNode> AppendElement(ElementNode* parent, const std::string& prefix,
                               const char* localName);
Ref<TextNode> AppendText(ElementNode* parent, const std::string& text = "");

}  // namespace Tarvex::Xml::Security
