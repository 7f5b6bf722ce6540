/*
 * Writes a node and what is below it as XML text. NodeImpl::Write walks the tree with a loop
 * instead of recursion: WriteBegin puts the start of each node it visits, and the loop adds an
 * element's end tag after its last child. A level of zero or more asks for indentation, and a
 * negative one adds none. WriteText and Write each make their own Output and flush it once at the
 * end.
 */
#include <algorithm>
#include <array>
#include <string_view>

#include "tarvex/core/constants.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/core/print_xml_node.h"
#include "tarvex/core/string_util.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/xml/escapes.h"
#include "tarvex/xml/node_impl.h"

namespace Tarvex::Xml {

namespace {

void PutIndent(Output& output, int32_t level) {
   static constexpr std::string_view kSpaces =
         "                                                                ";
   // Without an end, a deep document from outside would grow with the square of its depth.
   constexpr int32_t kDeepest = 256;
   // Two blanks a level, in pieces of at most 64: level 40 puts 64 and then 16. A negative level
   // puts none.
   for (int32_t left = 2 * std::min(level, kDeepest); left > 0; left -= kSpaces.size()) {
      output.Put(kSpaces.substr(0, left));
   }
}

void PutName(Output& output, const ElementNodeImpl* element) {
   if (!element->Prefix().empty()) {
      output.Put(element->Prefix());
      output.Put(":");
   }
   output.Put(element->Name());
}

constexpr Escapes MakeEscapes(bool isAttribute) {
   Escapes escapes{};
   escapes.Set('<', "&lt;");
   escapes.Set('>', "&gt;");
   escapes.Set('&', "&amp;");
   escapes.Set('\'', "&apos;");
   escapes.Set('"', "&quot;");
   // Readers make a plain one a line feed, and these two a blank in attributes.
   escapes.Set('\r', "&#13;");
   if (isAttribute) {
      escapes.Set('\t', "&#9;");
      escapes.Set('\n', "&#10;");
   }
   for (uint8_t byte = 1; byte < 0x20; ++byte) {
      if (byte != '\t' && byte != '\n' && byte != '\r') {
         // XML 1.0 has no way to write these control bytes, not even as references, so they become
         // a percent sign and two digits: 0x1F gives %1f.
         const char text[] = {'%', kLowerHexDigits[byte >> 4], kLowerHexDigits[byte & 15]};
         escapes.Set(byte, std::string_view(text, 3));
      }
   }
   return escapes;
}

constexpr Escapes kTextEscapes = MakeEscapes(false);
constexpr Escapes kAttributeEscapes = MakeEscapes(true);

// Whether the children of the node stand on lines of their own.
bool BreaksLines(const NodeImpl* node, int32_t level) {
   // The node must have a child, and the first one decides: an element that begins with text gets
   // no line breaks from here.
   const NodeType first = node->FirstChild()->Type();
   return level >= 0 && node->Type() == kElement && (first == kElement || first == kComment);
}

// How much deeper than the node its children are indented.
int32_t Step(const NodeImpl* node, int32_t level) {
   return level >= 0 && node->Type() == kElement ? 1 : 0;
}

void PutEndTag(Output& output, const ElementNodeImpl* element, int32_t level) {
   if (BreaksLines(element, level)) {
      output.Put("\n");
      PutIndent(output, level);
   }
   output.Put("</");
   PutName(output, element);
   output.Put(">");
}

}  // namespace

void WriteText(Writer* writer, const std::string& text) {
   Output output(writer);
   kTextEscapes.Put(output, text);
   output.Flush();
}

void NodeImpl::Write(Writer* writer, int32_t indent) {
   Output output(writer);
   const auto breakLine = [&](const NodeImpl* parent, int32_t level) {
      if (BreaksLines(parent, level)) {
         output.Put("\n");
      }
   };
   int32_t level = std::max(indent, -1);
   NodeImpl* node = this;
   while (true) {
      node->WriteBegin(output, level);
      // The children of a CDATA section are not visited, because its WriteBegin has already put
      // them.
      if (node->_firstChild && (node->_type == kElement || node->_type == kDocument)) {
         breakLine(node, level);
         level += Step(node, level);
         node = node->_firstChild.Get();
         continue;
      }
      // With the last of its children, a node is complete.
      while (node != this && !node->_nextSibling) {
         node = node->_parent;
         // Takes back the step made on the way down. With indentation the level inside an element
         // is at least 1, so Step gives the same answer as it did then.
         level -= Step(node, level);
         if (node->_type == kElement) {
            PutEndTag(output, static_cast<ElementNodeImpl*>(node), level);
         }
      }
      if (node == this) {
         break;
      }
      // BreaksLines wants the parent's own level, so the step comes off for this call only.
      breakLine(node->_parent, level - Step(node->_parent, level));
      node = node->_nextSibling.Get();
   }
   output.Flush();
}

void ElementNodeImpl::WriteBegin(Output& output, int32_t indent) {
   PutIndent(output, indent);
   output.Put("<");
   PutName(output, this);
   for (const auto& [name, value] : _attributes) {
      output.Put(" ");
      output.Put(name);
      output.Put("=\"");
      kAttributeEscapes.Put(output, value);
      output.Put("\"");
   }
   // An element without children gets the short form here, and Write then puts no end tag for it.
   output.Put(FirstChild() ? ">" : "/>");
}

void DocumentImpl::WriteBegin(Output& output, int32_t) {
   // Checked before anything is put, so a document without a root does not leave half a
   // declaration behind.
   if (!_root) {
      throw InvalidStateException("No root - no doc.");
   }
   // Without a version there is no declaration at all, even if an encoding is set.
   if (_version.empty()) {
      return;
   }
   output.Put("<?xml version=\"");
   output.Put(_version);
   if (!_encoding.empty()) {
      // The tree holds UTF-8, whatever the document that it came from was written in.
      const bool isUtf8 = StringUtil::CompareIgnoringCase(_encoding, "UTF-8") == 0;
      output.Put("\" encoding=\"");
      // A spelling such as utf-8 is kept as it was, while ISO-8859-1 is replaced.
      output.Put(isUtf8 ? std::string_view(_encoding) : "UTF-8");
   }
   output.Put("\"?>\n");
}

void TextNodeImpl::WriteBegin(Output& output, int32_t) {
   kTextEscapes.Put(output, _text);
}

void CDataNodeImpl::WriteBegin(Output& output, int32_t) {
   // References have no meaning inside a section, so its texts go out unescaped.
   output.Put(kCDataBegin);
   for (NodeImpl* child = FirstChild(); child; child = child->NextSibling()) {
      output.Put(static_cast<TextNodeImpl*>(child)->GetText());
   }
   output.Put(kCDataEnd);
}

void CommentNodeImpl::WriteBegin(Output& output, int32_t indent) {
   PutIndent(output, indent);
   output.Put("<!--");
   output.Put(_text);
   // In an element, a line break would be a text of its own.
   const bool isInElement = Parent() && Parent()->Type() == kElement;
   output.Put(indent < 0 && isInElement ? "-->" : "-->\n");
}

void ProcessingInstructionNodeImpl::WriteBegin(Output& output, int32_t) {
   output.Put("<?");
   output.Put(_target);
   output.Put(" ");
   output.Put(_data);
   output.Put("?>");
}

}  // namespace Tarvex::Xml

void Tarvex::Detail::PrintXmlNode(Writer* writer, const Xml::Node* node) {
   const_cast<Xml::Node*>(node)->WriteIndented(writer);
}
