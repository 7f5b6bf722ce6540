#include "tarvex/xmlsec/c14n_canonicalizer.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <tuple>

#include "tarvex/core/exception.h"
#include "tarvex/xml/escapes.h"
#include "tarvex/xml/node_impl.h"
#include "tarvex/xmlsec/canonicalizer.h"
#include "tarvex/xmlsec/exceptions.h"
#include "tarvex/xmlsec/identifiers.h"

namespace Tarvex::Xml::Security {

namespace {

constexpr Escapes MakeEscapes(bool inAttribute) {
   Escapes escapes;
   escapes.Set('&', "&amp;");
   escapes.Set('<', "&lt;");
   escapes.Set('>', "&gt;");
   escapes.Set('\r', "&#xD;");
   if (inAttribute) {
      escapes.Set('"', "&quot;");
      escapes.Set('\t', "&#x9;");
      escapes.Set('\n', "&#xA;");
   }
   return escapes;
}

constexpr Escapes kTextEscapes = MakeEscapes(false);
constexpr Escapes kAttributeEscapes = MakeEscapes(true);

}  // namespace

// One canonicalization. Texts are views of the document's own.
class C14NCanonicalizer::Walk {
public:
   Walk(const C14NCanonicalizer& canonicalizer, NodeFilter* filter, Writer* writer)
         : _canonicalizer(canonicalizer),
           _filter(dynamic_cast<AcceptAllNodesFilter*>(filter) ? nullptr : filter),
           _output(writer) {}

   void Write(ElementNodeImpl* apex);

private:
   // What a prefix stands for here, and what the elements written so far have declared it to be.
   struct Binding {
      const std::string* uri = nullptr;
      const std::string* rendered = nullptr;
   };
   struct Undo {
      Binding* binding;
      Binding before;
   };
   struct Open {
      ElementNodeImpl* element;
      size_t undoCount;  // to take back when the element ends
   };
   struct Attribute {
      std::string_view uri;
      std::string_view prefix;
      std::string_view name;
      const std::string* value;
   };

   void CollectScope(ElementNodeImpl* apex);
   void Begin(ElementNodeImpl* element);
   void End();
   void PutName(const ElementNodeImpl& element);
   void PutText(NodeImpl* node);
   // Takes the element's attributes apart, and its declarations into the scope.
   void Split(const ElementNodeImpl& element);
   void Change(Binding& binding, Binding value);
   // Null when nothing has declared the prefix.
   Binding* Find(std::string_view prefix);
   // Declares the prefix on this element, if it stands for something that is not yet declared.
   void Render(std::string_view prefix);
   NodeImpl* Accepted(NodeImpl* node) const;

   const C14NCanonicalizer& _canonicalizer;
   NodeFilter* const _filter;  // null for one that keeps all
   Output _output;
   std::map<std::string_view, Binding> _bindings;  // no hash: names come from outside
   Binding* _found = nullptr;                      // by the last look-up
   std::string_view _foundPrefix;
   std::vector<Undo> _undos;
   std::vector<Open> _open;
   // Of the element that begins; kept for their memory.
   std::vector<Attribute> _attributes;
   std::vector<std::string_view> _declared;
   std::vector<std::pair<std::string_view, const std::string*>> _rendered;
};

NodeImpl* C14NCanonicalizer::Walk::Accepted(NodeImpl* node) const {
   while (_filter && node && !_filter->Accept(node)) {
      node = node->NextSibling();
   }
   return node;
}

void C14NCanonicalizer::Walk::Write(ElementNodeImpl* apex) {
   CollectScope(apex);
   Begin(apex);
   NodeImpl* next = Accepted(apex->FirstChild());
   while (!_open.empty()) {
      if (!next) {
         next = _open.size() > 1 ? Accepted(_open.back().element->NextSibling()) : nullptr;
         End();
      } else if (next->Type() == kElement) {
         auto* const element = static_cast<ElementNodeImpl*>(next);
         Begin(element);
         next = Accepted(element->FirstChild());
      } else {
         PutText(next);
         next = Accepted(next->NextSibling());
      }
   }
   _output.Flush();
}

// Comments write nothing. What is in CDATA sections is text like any other: signatures would not
// hold for it otherwise.
void C14NCanonicalizer::Walk::PutText(NodeImpl* node) {
   if (node->Type() == kText) {
      kTextEscapes.Put(_output, static_cast<TextNodeImpl*>(node)->Text());
   } else if (node->Type() == kCData) {
      for (NodeImpl* text = node->FirstChild(); text; text = text->NextSibling()) {
         PutText(text);
      }
   }
}

void C14NCanonicalizer::Walk::CollectScope(ElementNodeImpl* apex) {
   for (NodeImpl* node = apex->Parent(); node && node->Type() == kElement; node = node->Parent()) {
      Split(*static_cast<ElementNodeImpl*>(node));
      // Nearer elements have had their say, the apex itself will have it last.
   }
   _undos.clear();
}

void C14NCanonicalizer::Walk::Change(Binding& binding, Binding value) {
   _undos.push_back({&binding, binding});
   binding = value;
}

void C14NCanonicalizer::Walk::Split(const ElementNodeImpl& element) {
   constexpr std::string_view kXmlns = "xmlns";
   const bool isAbove = _open.empty();
   _attributes.clear();
   _declared.clear();
   for (const auto& [name, value] : element.GetAttributeList()) {
      const std::string_view qualified = name;
      size_t colon = qualified.find(':');
      if (colon == 0 || colon + 1 == qualified.size()) {
         colon = qualified.npos;  // written as it is, or it would look like another name
      }
      const std::string_view prefix =
            colon == qualified.npos ? std::string_view() : qualified.substr(0, colon);
      const std::string_view local =
            colon == qualified.npos ? qualified : qualified.substr(colon + 1);
      if (prefix == kXmlns || qualified == kXmlns) {
         const std::string_view declared = prefix == kXmlns ? local : std::string_view();
         Binding& binding = _bindings[declared];
         if (!isAbove || !binding.uri) {
            Change(binding, {&value, binding.rendered});
         }
         _declared.push_back(declared);
      } else {
         _attributes.push_back({{}, prefix, local, &value});
      }
   }
}

C14NCanonicalizer::Walk::Binding* C14NCanonicalizer::Walk::Find(std::string_view prefix) {
   // Most elements have the prefix of the one before.
   if (!_found || prefix != _foundPrefix) {
      const auto found = _bindings.find(prefix);
      if (found == _bindings.end() || !found->second.uri) {
         return nullptr;
      }
      _found = &found->second;
      _foundPrefix = found->first;
   }
   return _found->uri ? _found : nullptr;
}

void C14NCanonicalizer::Walk::Render(std::string_view prefix) {
   Binding* const found = Find(prefix);
   if (!found) {
      return;
   }
   Binding& binding = *found;
   const bool isDeclared =
         binding.rendered == binding.uri || (binding.rendered && *binding.rendered == *binding.uri);
   const bool isNothing = prefix.empty() && binding.uri->empty() && !binding.rendered;
   if (!isDeclared && !isNothing) {
      _rendered.emplace_back(prefix, binding.uri);
      Change(binding, {binding.uri, binding.uri});
   }
}

void C14NCanonicalizer::Walk::PutName(const ElementNodeImpl& element) {
   if (!element.Prefix().empty()) {
      _output.Put(element.Prefix());
      _output.Put(":");
   }
   _output.Put(element.Name());
}

void C14NCanonicalizer::Walk::Begin(ElementNodeImpl* element) {
   const bool isApex = _open.empty();
   _open.push_back({element, _undos.size()});
   _output.Put("<");
   PutName(*element);
   Split(*element);

   // Once the apex has declared what holds for it, only a declaration below can change that.
   _rendered.clear();
   if (_canonicalizer._isExclusive) {
      Render(element->Prefix());
      for (const Attribute& attribute : _attributes) {
         if (!attribute.prefix.empty()) {
            Render(attribute.prefix);
         }
      }
      const std::vector<std::string>& listed = _canonicalizer._inclusivePrefixes;
      if (isApex) {
         std::for_each(listed.begin(), listed.end(),
                       [this](const std::string& prefix) { Render(prefix); });
      } else if (!listed.empty()) {
         for (const std::string_view prefix : _declared) {
            if (std::binary_search(listed.begin(), listed.end(), prefix)) {
               Render(prefix);
            }
         }
      }
   } else if (isApex) {
      std::vector<std::string_view> prefixes;
      for (const auto& [prefix, binding] : _bindings) {
         prefixes.push_back(prefix);
      }
      std::for_each(prefixes.begin(), prefixes.end(),
                    [this](std::string_view prefix) { Render(prefix); });
   } else {
      std::for_each(_declared.begin(), _declared.end(),
                    [this](std::string_view prefix) { Render(prefix); });
   }

   std::sort(_rendered.begin(), _rendered.end());
   for (const auto& [prefix, uri] : _rendered) {
      _output.Put(prefix.empty() ? " xmlns" : " xmlns:");
      _output.Put(prefix);
      _output.Put("=\"");
      kAttributeEscapes.Put(_output, *uri);
      _output.Put("\"");
   }
   for (Attribute& attribute : _attributes) {
      if (!attribute.prefix.empty()) {
         if (const Binding* const binding = Find(attribute.prefix)) {
            attribute.uri = *binding->uri;
         }
      }
   }
   if (_attributes.size() > 1) {
      // The values stand in memory in the order of the qualified names.
      std::sort(_attributes.begin(), _attributes.end(),
                [](const Attribute& first, const Attribute& second) {
                   return std::tie(first.uri, first.name, first.value) <
                          std::tie(second.uri, second.name, second.value);
                });
   }
   for (const Attribute& attribute : _attributes) {
      _output.Put(" ");
      if (!attribute.prefix.empty()) {
         _output.Put(attribute.prefix);
         _output.Put(":");
      }
      _output.Put(attribute.name);
      _output.Put("=\"");
      kAttributeEscapes.Put(_output, *attribute.value);
      _output.Put("\"");
   }
   _output.Put(">");
}

void C14NCanonicalizer::Walk::End() {
   const Open closed = _open.back();
   _open.pop_back();
   _output.Put("</");
   PutName(*closed.element);
   _output.Put(">");
   for (; _undos.size() > closed.undoCount; _undos.pop_back()) {
      *_undos.back().binding = _undos.back().before;
   }
}

void C14NCanonicalizer::Canonicalize(FilteredNodeIterator apex, Writer* writer) const {
   auto* const element = dynamic_cast<ElementNodeImpl*>(apex.GetNode());
   if (!element) {
      ThrowTypeMismatchException(typeid(ElementNode), typeid(*apex.GetNode()));
   }
   Walk(*this, apex.GetFilter(), writer).Write(element);
}

C14NCanonicalizerExclusive::C14NCanonicalizerExclusive(std::vector<std::string> inclusivePrefixes)
      : C14NCanonicalizer(true, [&] {
           std::replace(inclusivePrefixes.begin(), inclusivePrefixes.end(), std::string("#default"),
                        std::string());
           std::sort(inclusivePrefixes.begin(), inclusivePrefixes.end());
           return std::move(inclusivePrefixes);
        }()) {}

namespace {

class CanonicalizerAdapter : public ObjectImpl, public virtual Canonicalizer {
public:
   explicit CanonicalizerAdapter(const C14NCanonicalizer& engine) : _engine(engine) {}

   void Canonicalize(Node* element, Writer* writer) override {
      _engine.Canonicalize({element, std::make_shared<AcceptAllNodesFilter>()}, writer);
   }

private:
   const C14NCanonicalizer _engine;
};

}  // namespace

void CreateCanonicalizer(const std::string& identifier, Ref<Canonicalizer>& out) {
   if (identifier == kExclusiveCanonicalization) {
      out = MakeRef<CanonicalizerAdapter>(C14NCanonicalizerExclusive());
   } else if (identifier == kInclusiveCanonicalization) {
      out = MakeRef<CanonicalizerAdapter>(C14NCanonicalizerInclusive());
   } else {
      throw UnsupportedCanonicalizationException(
            "The following canonicalization method is unsupported: " + identifier);
   }
}

}  // namespace Tarvex::Xml::Security
