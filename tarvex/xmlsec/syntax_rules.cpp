/*
 * Checks the elements of a signature while it is read, and builds them while it is written.
 * IsElement and IsSignatureElement answer a question, while ExpectElement and the checks after it
 * throw SignatureSyntaxException on a mismatch. Child nodes are examined through one shared
 * filter, so blanks and comments do not count as content. The functions that make nodes return
 * them, so that calls can be nested.
 */
#include "tarvex/xmlsec/syntax_rules.h"

#include <algorithm>

#include "tarvex/core/exception.h"
#include "tarvex/xml/navigation.h"
#include "tarvex/xmlsec/exceptions.h"
#include "tarvex/xmlsec/identifiers.h"

namespace Tarvex::Xml::Security {

FilteredNodeIterator GetSignificantChildren(ElementNode* element) {
   return FilteredNodeIterator(element, std::make_shared<SkipWsAndCommentsFilter>()).GetChildren();
}

bool IsElement(Node* node, std::string_view localName, std::string_view uri) {
   auto* const element = dynamic_cast<ElementNode*>(node);
   std::string found;
   // The cast gives null for a null node and for one that is no element; the order of the
   // conditions keeps GetName from being called on it.
   return element && element->GetName() == localName && GetNamespace(element, found) &&
          found == uri;
}

bool IsSignatureElement(Node* node, std::string_view localName) {
   return IsElement(node, localName, kSignatureNamespace);
}

ElementNode* ExpectElement(Node* node, std::string_view localName) {
   const std::string name(localName);
   auto* const element = dynamic_cast<ElementNode*>(node);
   if (!element || element->GetName() != name) {
      throw SignatureSyntaxException("Expected element '" + name + "' not found.");
   }
   // The namespace is looked at after the name, so the message tells which of the two did not fit.
   std::string uri;
   GetNamespace(element, uri);
   if (uri != kSignatureNamespace) {
      throw SignatureSyntaxException("Element '" + name + " has unexpected namespace: '" + uri +
                                     "'");
   }
   return element;
}

void CheckAttributes(ElementNode* element, Names required, Names optional) {
   std::map<std::string, std::string> attributes;
   element->GetAttributes(attributes);
   // Works on a local copy: what is required is erased, and the rest must be optional or a
   // declaration. With required {"A"} and optional {"B"}, the attributes A, B and xmlns:c pass: A
   // is erased, B is found, xmlns:c is skipped. A further D throws.
   for (const std::string_view name : required) {
      if (attributes.erase(std::string(name)) == 0) {
         throw SignatureSyntaxException("Node '" + element->GetName() +
                                        " is missing required attribute '" + std::string(name) +
                                        "'");
      }
   }
   for (const auto& [name, value] : attributes) {
      if (name != "xmlns" && !name.starts_with("xmlns:") &&
          std::find(optional.begin(), optional.end(), name) == optional.end()) {
         throw SignatureSyntaxException("Unexpected attributes on element '" + element->GetName() +
                                        "'");
      }
   }
}

std::string GetRequiredAttribute(ElementNode* element, std::string_view name) {
   // Any second attribute is refused here too, apart from namespace declarations. The attribute is
   // known to exist afterwards.
   CheckAttributes(element, {name}, {});
   std::string value;
   element->GetAttribute(std::string(name), value);
   return value;
}

void CheckNoChildren(ElementNode* element) {
   if (GetSignificantChildren(element).GetNode()) {
      throw SignatureSyntaxException("Element '" + element->GetName() + "' may not have children");
   }
}

Ref<TextNode> GetTextContent(ElementNode* element) {
   FilteredNodeIterator children = GetSignificantChildren(element);
   auto* const text = dynamic_cast<TextNode*>(children.GetNode());
   // Step past the first node only if it is text; anything that then remains is too much. Two text
   // nodes with a comment between them are refused as well.
   if (text) {
      children.MoveToNextSibling();
   }
   if (!text || children.GetNode()) {
      throw SignatureSyntaxException(
            "Element '" + element->GetName() +
            "' must only have textual content (but has extra children or is empty).");
   }
   return text;
}

Ref<ElementNode> MakeElement(const std::string& prefix, const char* localName) {
   Ref<ElementNode> element;
   CreateElementNode(prefix, localName, element);
   return element;
}

Ref<ElementNode> AppendElement(ElementNode* parent, const std::string& prefix,
                               const char* localName) {
   const Ref<ElementNode> element = MakeElement(prefix, localName);
   parent->AppendChild(element.Get());
   return element;
}

Ref<TextNode> AppendText(ElementNode* parent, const std::string& text) {
   Ref<TextNode> node;
   CreateTextNode(node);
   node->SetText(text);
   parent->AppendChild(node.Get());
   return node;
}

}  // namespace Tarvex::Xml::Security
