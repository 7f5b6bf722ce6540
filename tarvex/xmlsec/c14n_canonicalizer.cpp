/*
 * Writes an element and its content in a canonical form for XML signatures. Each Canonicalize call
 * makes a Walk, which collects the declarations above the apex and then goes through the tree with
 * a loop. A map holds what each prefix stands for at this point and what the output has declared
 * for it; Begin changes it, and End takes the changes back from a stack. The exclusive form
 * declares prefixes where they are used, the inclusive one where they come into scope. Names and
 * URIs point into the document, which must not change meanwhile.
 */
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
   // Canonical XML spells this reference in capital hexadecimal, not in decimal as ordinary
   // writing does here. Another spelling would give another digest.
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
   // A filter that accepts all nodes becomes null, so that Accepted can return without calling it.
   Walk(const C14NCanonicalizer& canonicalizer, NodeFilter* filter, Writer* writer)
         : _canonicalizer(canonicalizer),
           _filter(dynamic_cast<AcceptAllNodesFilter*>(filter) ? nullptr : filter),
           _output(writer) {}

   void Write(ElementNodeImpl* apex);

private:
   // What a prefix stands for here, and what the elements written so far have declared it to be.
   struct Binding {
      // Points to the value in the document, or is null when no declaration is in force. An empty
      // string is a real value: it undoes the default namespace.
      const std::string* uri = nullptr;
      const std::string* rendered = nullptr;
   };
   // What to take back when the element ends.
   struct Undo {
      const ElementNodeImpl* element;
      Binding* binding;
      Binding before;
   };
   struct Attribute {
      std::string_view prefix;
      std::string_view local;
      std::string_view uri;
      const std::pair<std::string, std::string>* written;
   };

   void CollectScope(const ElementNodeImpl& apex);
   void Begin(const ElementNodeImpl& element, bool isApex);
   void End(const ElementNodeImpl& element);
   void PutName(const ElementNodeImpl& element);
   void PutText(NodeImpl* node);
   // Takes the element's attributes apart, and its declarations into the scope; those of an element
   // above the apex only where none nearer is known.
   void Split(const ElementNodeImpl& element, bool isAbove);
   void Change(const ElementNodeImpl& element, Binding& binding, Binding value);
   // Null when nothing has declared the prefix.
   Binding* Find(std::string_view prefix);
   // Declares the prefix on this element, if it stands for something that is not yet declared.
   void Render(const ElementNodeImpl& element, std::string_view prefix, Binding* binding) {
      // Equal pointers settle the common case without comparing strings. They also keep a null uri
      // away from Declare, since rendered is null whenever uri is.
      if (binding && binding->rendered != binding->uri) {
         Declare(element, prefix, *binding);
      }
   }
   void Declare(const ElementNodeImpl& element, std::string_view prefix, Binding& binding);
   NodeImpl* Accepted(NodeImpl* node) const;

   const C14NCanonicalizer& _canonicalizer;
   NodeFilter* const _filter;  // null for one that keeps all
   Output _output;
   std::map<std::string_view, Binding> _bindings;  // no hash: names come from outside
   Binding* _found = nullptr;                      // by the last look-up
   std::string_view _foundPrefix;
   std::vector<Undo> _undos;
   // Of the element that begins; kept for their memory.
   std::vector<Attribute> _attributes;
   std::vector<std::string_view> _declared;
   std::vector<std::pair<std::string_view, const std::string*>> _rendered;
};

inline NodeImpl* C14NCanonicalizer::Walk::Accepted(NodeImpl* node) const {
   // A rejected element is passed over with all its content, so an element written below the apex
   // has its parent written too.
   while (_filter && node && !_filter->Accept(node)) {
      node = node->NextSibling();
   }
   return node;
}

void C14NCanonicalizer::Walk::Write(ElementNodeImpl* apex) {
   CollectScope(*apex);
   Begin(*apex, true);
   ElementNodeImpl* open = apex;
   NodeImpl* next = Accepted(apex->FirstChild());
   while (true) {
      if (!next) {
         End(*open);
         if (open == apex) {
            break;
         }
         // The sibling has to be fetched before open moves up to the parent. At the apex the loop
         // has already ended, so nothing beside it is written.
         next = Accepted(open->NextSibling());
         open = static_cast<ElementNodeImpl*>(open->Parent());
      } else if (next->Type() == kElement) {
         open = static_cast<ElementNodeImpl*>(next);
         Begin(*open, false);
         next = Accepted(open->FirstChild());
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

void C14NCanonicalizer::Walk::CollectScope(const ElementNodeImpl& apex) {
   // Goes outwards from the nearest ancestor, so the first declaration found for a prefix is the
   // one in force. Split also gathers the ancestors' other attributes, which Begin clears.
   for (NodeImpl* node = apex.Parent(); node && node->Type() == kElement; node = node->Parent()) {
      Split(*static_cast<ElementNodeImpl*>(node), true);
   }
}

void C14NCanonicalizer::Walk::Change(const ElementNodeImpl& element, Binding& binding,
                                     Binding value) {
   // Keeping the binding's address works because entries are never removed from the map and do not
   // move when others are added.
   _undos.push_back({&element, &binding, binding});
   binding = value;
}

void C14NCanonicalizer::Walk::Split(const ElementNodeImpl& element, bool isAbove) {
   constexpr std::string_view kXmlns = "xmlns";
   for (const auto& attribute : element.GetAttributeList()) {
      const std::string_view qualified = attribute.first;
      size_t colon = qualified.find(':');
      // A colon at either end separates nothing, so :a and a: are whole local names. In a:b:c the
      // first colon counts, which gives a and b:c.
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
         // A nearer declaration with an empty value has set uri as well, so it hides a default
         // namespace from farther out.
         if (!isAbove || !binding.uri) {
            // The rendered part stays, since reading a declaration does not change what the output
            // has said so far.
            Change(element, binding, {&attribute.second, binding.rendered});
         }
         _declared.push_back(declared);
      } else {
         _attributes.push_back({prefix, local, {}, &attribute});
      }
   }
}

inline C14NCanonicalizer::Walk::Binding* C14NCanonicalizer::Walk::Find(std::string_view prefix) {
   // Most elements have the prefix of the one before.
   if (!_found || prefix != _foundPrefix) {
      const auto found = _bindings.find(prefix);
      if (found == _bindings.end() || !found->second.uri) {
         return nullptr;
      }
      _found = &found->second;
      _foundPrefix = found->first;
   }
   // The remembered entry may have lost its uri since, when the element that declared it ended.
   return _found->uri ? _found : nullptr;
}

void C14NCanonicalizer::Walk::Declare(const ElementNodeImpl& element, std::string_view prefix,
                                      Binding& binding) {
   const std::string& uri = *binding.uri;
   // Strings are compared because a repeated declaration has another address but changes nothing.
   // An empty default namespace is the starting state and is not written, unless an enclosing
   // element has declared another one in the output.
   const bool isDeclared =
         binding.rendered ? *binding.rendered == uri : prefix.empty() && uri.empty();
   if (!isDeclared) {
      _rendered.emplace_back(prefix, &uri);
      // Marked as rendered at once, so a prefix that the element shares with its attributes is
      // declared only once.
      Change(element, binding, {&uri, &uri});
   }
}

void C14NCanonicalizer::Walk::PutName(const ElementNodeImpl& element) {
   if (!element.Prefix().empty()) {
      _output.Put(element.Prefix());
      _output.Put(":");
   }
   _output.Put(element.Name());
}

void C14NCanonicalizer::Walk::Begin(const ElementNodeImpl& element, bool isApex) {
   _output.Put("<");
   PutName(element);
   _attributes.clear();
   _declared.clear();
   if (!element.GetAttributeList().empty()) {
      // Must come before any look-up, because an element's declarations already hold for its own
      // name and attributes.
      Split(element, false);
   }
   const auto render = [&](std::string_view prefix) { Render(element, prefix, Find(prefix)); };

   // Once the apex has declared what holds for it, only a declaration below can change that.
   _rendered.clear();
   const bool isExclusive = _canonicalizer._isExclusive;
   for (Attribute& attribute : _attributes) {
      // The default namespace does not apply to attributes, so one without a prefix keeps an empty
      // URI.
      Binding* const binding = attribute.prefix.empty() ? nullptr : Find(attribute.prefix);
      if (binding) {
         attribute.uri = *binding->uri;
         if (isExclusive) {
            Render(element, attribute.prefix, binding);
         }
      }
   }
   if (isExclusive) {
      // An element without a prefix uses the default namespace, so the empty prefix is looked up
      // too.
      render(element.Prefix());
      const std::vector<std::string>& listed = _canonicalizer._inclusivePrefixes;
      // Listed prefixes follow the inclusive rule even here: at the apex whichever are in scope,
      // and below it just those that an element declares itself.
      if (isApex) {
         std::for_each(listed.begin(), listed.end(), render);
      } else if (!listed.empty()) {
         for (const std::string_view prefix : _declared) {
            if (std::binary_search(listed.begin(), listed.end(), prefix)) {
               render(prefix);
            }
         }
      }
   } else if (isApex) {
      for (auto& [prefix, binding] : _bindings) {
         Render(element, prefix, &binding);
      }
   } else {
      std::for_each(_declared.begin(), _declared.end(), render);
   }

   const auto sort = [](auto& items, auto isLess) {
      // Most are in order, or alone.
      if (!std::is_sorted(items.begin(), items.end(), isLess)) {
         std::sort(items.begin(), items.end(), isLess);
      }
   };
   // The default declaration has an empty prefix and so comes first. Bytes are compared as
   // unsigned, which for UTF-8 is the order of the code points.
   sort(_rendered, std::less<>());
   for (const auto& [prefix, uri] : _rendered) {
      _output.Put(prefix.empty() ? " xmlns" : " xmlns:");
      _output.Put(prefix);
      _output.Put("=\"");
      kAttributeEscapes.Put(_output, *uri);
      _output.Put("\"");
   }
   // They stand in memory in the order of the qualified names.
   sort(_attributes, [](const Attribute& first, const Attribute& second) {
      return std::tie(first.uri, first.local, first.written) <
             std::tie(second.uri, second.local, second.written);
   });
   for (const Attribute& attribute : _attributes) {
      _output.Put(" ");
      _output.Put(attribute.written->first);
      _output.Put("=\"");
      kAttributeEscapes.Put(_output, attribute.written->second);
      _output.Put("\"");
   }
   // Without children the element still gets an end tag from End; there is no short form.
   _output.Put(">");
}

void C14NCanonicalizer::Walk::End(const ElementNodeImpl& element) {
   _output.Put("</");
   PutName(element);
   _output.Put(">");
   // Descendants have already removed their entries, so this element's are on top. Going from last
   // to first matters when one binding changed twice, in Split and then in Declare.
   for (; !_undos.empty() && _undos.back().element == &element; _undos.pop_back()) {
      *_undos.back().binding = _undos.back().before;
   }
}

void C14NCanonicalizer::Canonicalize(FilteredNodeIterator apex, Writer* writer) const {
   // The apex must be an element, so a whole document is refused. Walk asks the filter only about
   // nodes below it.
   auto* const element = dynamic_cast<ElementNodeImpl*>(apex.GetNode());
   if (!element) {
      ThrowTypeMismatchException(typeid(ElementNode), typeid(*apex.GetNode()));
   }
   Walk(*this, apex.GetFilter(), writer).Write(element);
}

C14NCanonicalizerExclusive::C14NCanonicalizerExclusive(std::vector<std::string> inclusivePrefixes)
      : C14NCanonicalizer(true, [&] {
           // The name #default stands for the default namespace, whose prefix is empty in the map.
           // It is replaced before sorting because Begin's binary search needs the order of the
           // final strings.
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
   // Copies only the base class, so all that an engine needs must be held in C14NCanonicalizer
   // itself. A reference would dangle, since CreateCanonicalizer passes a temporary.
   const C14NCanonicalizer _engine;
};

}  // namespace

// The identifier has to match exactly, and an unsupported one leaves out as it was. The exclusive
// form made here gets no list of inclusive prefixes.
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
