/*
 * Turns XML into a tree of settings and back. Reading parses the whole text into a document and
 * then walks it, and writing builds a document first and prints it at the end. Both walks keep
 * pairs of element and node in a list, so depth costs heap and no stack. StoredConfig calls them
 * with its _storing lock held, which also protects _rootName.
 */
#include "tarvex/config/xml_config.h"

#include <utility>
#include <vector>

#include "tarvex/config/text_form.h"
#include "tarvex/core/constants.h"
#include "tarvex/core/exception.h"
#include "tarvex/xml/node.h"
#include "tarvex/xml/parser_pool.h"

namespace Tarvex::Service {

namespace {

using Xml::ElementNode;

Xml::XMLParserPool* ParserPool() {
   // Never destroyed: threads may still save while the process ends.
   static Ref<Xml::XMLParserPool>* const pool = [] {
      auto* made = new Ref<Xml::XMLParserPool>;
      Xml::CreateXMLParserPool(*made);
      return made;
   }();
   return pool->Get();
}

bool IsQuoted(std::string_view text) {
   return text.size() > 1 && text.front() == '"' && text.back() == '"';
}

// Covers at least what TrimBlanks removes, so a value that would lose an end gets quotes.
bool IsSpace(char c) {
   return c == ' ' || (c >= '\t' && c <= '\r');
}

// Quotes keep blanks at the ends, and quotes of the value's own.
bool NeedsQuotes(const std::string& value) {
   // The value must not be empty. A single quote counts as both ends and is quoted, too.
   return IsSpace(value.front()) || IsSpace(value.back()) ||
          (value.front() == '"' && value.back() == '"');
}

[[noreturn]] void ThrowMixedContent() {
   throw FileFormatException("Node has both value and children");
}

void ReadText(const std::string& text, ConfigNode& node) {
   std::string_view value = TrimBlanks(text);
   // Line ends and indentation between elements arrive as text as well and must not count as a
   // value.
   if (value.empty()) {
      return;
   }
   if (!node.GetChildren().empty()) {
      ThrowMixedContent();
   }
   if (IsQuoted(value)) {
      value = value.substr(1, value.size() - 2);
   }
   node.SetValue(std::string(value));
}

ConfigNode& AddElement(ElementNode* element, ConfigNode& parent) {
   if (parent.Value()) {
      ThrowMixedContent();
   }
   NodeName name(element->GetName());
   std::string id;
   if (element->GetAttribute(std::string(kIdAttribute), id)) {
      name.index = id;
   }
   // The key includes the index, so p and p[0001] can stand side by side.
   if (parent.FindChild(KeyPart(name))) {
      throw FileFormatException("Duplicate child: " + name.name);
   }
   return parent.Add(std::move(name));
}

}  // namespace

void XmlConfigImpl::ReadTree(Reader* reader, Node& tree) {
   Ref<Object> parsed;
   {
      // The lease ends with this block, so the parser isn't held during the walk. The document
      // lives on in parsed.
      Ref<Xml::XMLParserPool::ParserLease> lease;
      ParserPool()->LeaseParser(lease);
      lease->GetParser()->Parse(reader, _restricted, parsed);
   }
   ElementNode* root = dynamic_cast<Xml::Document&>(*parsed).GetRootElement();
   std::vector<std::pair<ElementNode*, Node*>> pending{{root, &tree}};
   while (!pending.empty()) {
      const auto [element, node] = pending.back();
      pending.pop_back();
      for (Xml::Node* child = element->GetFirstChild(); child; child = child->GetNextSibling()) {
         if (child->GetType() == Xml::kElement) {
            auto* childElement = dynamic_cast<ElementNode*>(child);
            // The list points into the tree, so nodes must stay in place while siblings are added.
            pending.emplace_back(childElement, &AddElement(childElement, *node));
         } else if (child->GetType() == Xml::kText) {
            ReadText(dynamic_cast<Xml::TextNode*>(child)->GetText(), *node);
         }
      }
      // An element with nothing in it is a setting with an empty value, but an empty root means no
      // settings.
      if (node != &tree && node->IsEmpty()) {
         node->SetValue("");
      }
   }
   // Comes last, so a text that fails keeps the earlier name for writing.
   _rootName = root->GetName();
}

void XmlConfigImpl::WriteTree(Writer* writer, const Node& tree) {
   Ref<Xml::Document> document;
   Xml::CreateDocument(document);
   Ref<ElementNode> root;
   Xml::CreateElementNode("", _rootName, root);
   document->SetRootElement(root.Get());
   std::vector<std::pair<const Node*, ElementNode*>> pending{{&tree, root.Get()}};
   while (!pending.empty()) {
      const auto [node, element] = pending.back();
      pending.pop_back();
      // An empty value needs no text, as reading gives an empty element that value.
      if (node->Value() && !node->Value()->empty()) {
         const std::string& value = *node->Value();
         Ref<Xml::TextNode> text;
         Xml::CreateTextNode(text);
         text->SetText(NeedsQuotes(value) ? "\"" + value + "\"" : value);
         element->AppendChild(text.Get());
      }
      for (const auto& [name, child] : node->GetChildren()) {
         Ref<ElementNode> childElement;
         Xml::CreateElementNode("", name.name, childElement);
         if (name.index) {
            childElement->SetAttribute(std::string(kIdAttribute), *name.index);
         }
         // The element must be in the document before its Ref goes, since the list holds a bare
         // pointer.
         element->AppendChild(childElement.Get());
         pending.emplace_back(&child, childElement.Get());
      }
   }
   if (_indented) {
      document->WriteIndented(writer);
   } else {
      document->Write(writer);
   }
}

}  // namespace Tarvex::Service
