#include <array>
#include <string_view>

#include "tarvex/core/constants.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/core/string_util.h"
#include "tarvex/xml/node_impl.h"

namespace Tarvex::Xml {

namespace {

void Put(Writer* writer, std::string_view text) {
   if (!text.empty()) {
      writer->Write(text.data(), static_cast<int32_t>(text.size()));
   }
}

void PutIndent(Writer* writer, int32_t level) {
   static constexpr std::string_view kSpaces =
         "                                                                ";
   for (int64_t left = int64_t{2} * level; left > 0; left -= kSpaces.size()) {
      Put(writer, kSpaces.substr(0, left));
   }
}

void PutName(Writer* writer, const ElementNodeImpl* element) {
   if (!element->Prefix().empty()) {
      Put(writer, element->Prefix());
      Put(writer, ":");
   }
   Put(writer, element->Name());
}

struct Escape {
   char text[7] = {};
   uint8_t length = 0;
};

// What each byte is replaced by; nothing for those that stand for themselves.
using Escapes = std::array<Escape, 256>;

constexpr Escapes MakeEscapes(bool isAttribute) {
   Escapes escapes{};
   const auto set = [&](uint8_t byte, std::string_view text) {
      for (const char c : text) {
         escapes[byte].text[escapes[byte].length++] = c;
      }
   };
   set('<', "&lt;");
   set('>', "&gt;");
   set('&', "&amp;");
   set('\'', "&apos;");
   set('"', "&quot;");
   // Readers make a plain one a line feed, and these two a blank in attributes.
   set('\r', "&#13;");
   if (isAttribute) {
      set('\t', "&#9;");
      set('\n', "&#10;");
   }
   for (uint8_t byte = 1; byte < 0x20; ++byte) {
      if (byte != '\t' && byte != '\n' && byte != '\r') {
         constexpr std::string_view kDigits = "0123456789abcdef";
         const char text[] = {'%', kDigits[byte >> 4], kDigits[byte & 15]};
         set(byte, std::string_view(text, 3));
      }
   }
   return escapes;
}

constexpr Escapes kTextEscapes = MakeEscapes(false);
constexpr Escapes kAttributeEscapes = MakeEscapes(true);

void PutEscaped(Writer* writer, std::string_view text, const Escapes& escapes) {
   size_t begin = 0;
   for (size_t i = 0; i < text.size(); ++i) {
      const Escape& escape = escapes[static_cast<uint8_t>(text[i])];
      if (escape.length > 0) [[unlikely]] {
         Put(writer, text.substr(begin, i - begin));
         Put(writer, std::string_view(escape.text, escape.length));
         begin = i + 1;
      }
   }
   Put(writer, text.substr(begin));
}

// Whether the children of the element stand on lines of their own.
bool BreaksLines(const NodeImpl* element, int32_t indent) {
   const NodeType first = element->FirstChild()->Type();
   return indent >= 0 && element->Type() == kElement && (first == kElement || first == kComment);
}

}  // namespace

void WriteText(Writer* writer, const std::string& text) {
   PutEscaped(writer, text, kTextEscapes);
}

void NodeImpl::Write(Writer* writer, int32_t indent) {
   NodeImpl* node = this;
   int32_t level = indent < 0 ? -1 : indent;
   while (true) {
      node->WriteBegin(writer, level);
      const bool isElement = node->_type == kElement;
      if (node->_firstChild && (isElement || node->_type == kDocument)) {
         if (BreaksLines(node, level)) {
            Put(writer, "\n");
         }
         level += isElement && level >= 0 ? 1 : 0;
         node = node->_firstChild.Get();
         continue;
      }
      // The node is written; so is every ancestor whose last child it was.
      while (node != this) {
         NodeImpl* parent = node->_parent;
         const bool parentIsElement = parent->_type == kElement;
         const int32_t parentLevel = level - (parentIsElement && level >= 0 ? 1 : 0);
         const bool breaks = BreaksLines(parent, parentLevel);
         if (breaks) {
            Put(writer, "\n");
         }
         if (node->_nextSibling) {
            node = node->_nextSibling.Get();
            break;
         }
         if (parentIsElement) {
            if (breaks) {
               PutIndent(writer, parentLevel);
            }
            Put(writer, "</");
            PutName(writer, static_cast<ElementNodeImpl*>(parent));
            Put(writer, ">");
         }
         node = parent;
         level = parentLevel;
      }
      if (node == this) {
         return;
      }
   }
}

void ElementNodeImpl::WriteBegin(Writer* writer, int32_t indent) {
   PutIndent(writer, indent);
   Put(writer, "<");
   PutName(writer, this);
   for (const auto& [name, value] : _attributes) {
      Put(writer, " ");
      Put(writer, name);
      Put(writer, "=\"");
      PutEscaped(writer, value, kAttributeEscapes);
      Put(writer, "\"");
   }
   Put(writer, FirstChild() ? ">" : "/>");
}

void DocumentImpl::WriteBegin(Writer* writer, int32_t) {
   if (!_root) {
      throw InvalidStateException("No root - no doc.");
   }
   if (_version.empty()) {
      return;
   }
   Print(writer, "<?xml version=\"%1\"", _version);
   if (!_encoding.empty()) {
      // The tree holds UTF-8, whatever the document that it came from was written in.
      const bool isUtf8 = StringUtil::CompareIgnoringCase(_encoding, "UTF-8") == 0;
      Print(writer, " encoding=\"%1\"", isUtf8 ? _encoding : "UTF-8");
   }
   Put(writer, "?>\n");
}

void TextNodeImpl::WriteBegin(Writer* writer, int32_t) {
   PutEscaped(writer, _text, kTextEscapes);
}

void CDataNodeImpl::WriteBegin(Writer* writer, int32_t) {
   Put(writer, kCDataBegin);
   for (NodeImpl* child = FirstChild(); child; child = child->NextSibling()) {
      Put(writer, static_cast<TextNodeImpl*>(child)->GetText());
   }
   Put(writer, kCDataEnd);
}

void CommentNodeImpl::WriteBegin(Writer* writer, int32_t indent) {
   PutIndent(writer, indent);
   Put(writer, "<!--");
   Put(writer, _text);
   // In an element, a line break would be a text of its own.
   const bool isInElement = Parent() && Parent()->Type() == kElement;
   Put(writer, indent < 0 && isInElement ? "-->" : "-->\n");
}

void ProcessingInstructionNodeImpl::WriteBegin(Writer* writer, int32_t) {
   Print(writer, "<?%1 %2?>", _target, _data);
}

}  // namespace Tarvex::Xml

void Tarvex::Detail::PrintXmlNode(Writer* writer, const Xml::Node* node) {
   const_cast<Xml::Node*>(node)->WriteIndented(writer);
}
