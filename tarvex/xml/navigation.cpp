/*
 * Walks a tree by its child and sibling links, either one step to the next element that is not
 * nil, or along a path of names split at slashes. Both path forms compare the first name with the
 * root in Start, find further elements with FindFrom and read the end of the path with TakeValue.
 * The simple form goes down without turning back, while the multiple form keeps a stack of the
 * elements entered, to return to their siblings.
 */
#include "tarvex/xml/navigation.h"

#include "tarvex/core/exception.h"
#include "tarvex/core/string_util.h"

namespace Tarvex::Xml {

namespace {

// The value must be exactly one of the two: blanks around it or capitals count as not set.
bool IsSet(ElementNode* element, const char* attribute) {
   std::string value;
   return element->GetAttribute(attribute, value) && (value == "true" || value == "1");
}

// The name is compared without its prefix, so the token b also accepts x:b. Nil is not asked for,
// so paths enter nil elements too.
bool Matches(ElementNode* element, const std::string& token) {
   return token == "*" || element->GetName() == token;
}

// The node itself or the next sibling that is such an element.
template <typename Accepts>
ElementNode* FirstElement(Node* node, Accepts accepts) {
   for (; node; node = node->GetNextSibling()) {
      // ElementNode has Node as a virtual base, which rules out a static_cast.
      auto* element = node->GetType() == kElement ? dynamic_cast<ElementNode*>(node) : nullptr;
      if (element && accepts(element)) {
         return element;
      }
   }
   return nullptr;
}

ElementNode* FindFrom(Node* node, const std::string& token) {
   return FirstElement(node, [&](ElementNode* element) { return Matches(element, token); });
}

// The text in front of the first element. Comments do not end it: a reader would see another value
// than the one that was signed, which holds none.
bool GetValue(ElementNode* element, std::string& value) {
   // Collected apart, so that the value stays as it was when there is no text node. Children such
   // as text ab, a comment, text c, an element and text e give abc.
   std::string text;
   bool found = false;
   const auto append = [&](Node* node) {
      if (node->GetType() == kText) {
         text += dynamic_cast<TextNode*>(node)->GetText();
         found = true;
      }
   };
   for (Node* node = element->GetFirstChild(); node && node->GetType() != kElement;
        node = node->GetNextSibling()) {
      append(node);
      if (node->GetType() == kCData) {
         for (Node* part = node->GetFirstChild(); part; part = part->GetNextSibling()) {
            append(part);
         }
      }
   }
   if (found) {
      value = text;
   }
   return found;
}

// The value that the path's end gives: an attribute, or the text of the element it has reached.
bool TakeValue(ElementNode* element, const std::vector<std::string>& tokens, size_t next,
               std::string& value) {
   if (next == tokens.size()) {
      return GetValue(element, value);
   }
   return tokens[next].starts_with('@') && element->GetAttribute(tokens[next].substr(1), value);
}

// A null document passes as a null root, which Start turns into a plain false; a document without
// a root throws.
ElementNode* RootOf(Document* document) {
   if (!document) {
      return nullptr;
   }
   ElementNode* root = document->GetRootElement();
   if (!root) {
      throw InvalidArgumentException("Document has no root.");
   }
   return root;
}

bool Start(ElementNode* root, const std::string& path, std::vector<std::string>& tokens) {
   return StringUtil::Tokenize(path, tokens, "/") > 0 && root && Matches(root, tokens[0]);
}

}  // namespace

ElementNode* GetFirstSiblingElement(Node* node) {
   return FirstElement(node, [](ElementNode* element) { return !IsNil(element); });
}

ElementNode* GetFirstChildElement(Node* node) {
   return node ? GetFirstSiblingElement(node->GetFirstChild()) : nullptr;
}

ElementNode* GetNextSiblingElement(Node* node) {
   return node ? GetFirstSiblingElement(node->GetNextSibling()) : nullptr;
}

bool IsNil(ElementNode* element) {
   return element && (IsSet(element, "xsi:nil") || IsSet(element, "xsi:null"));
}

bool GetNamespace(ElementNode* element, std::string& uri) {
   return element && element->LookupNamespace(element->GetPrefix(), uri);
}

bool EvaluateSimplePath(ElementNode* root, const std::string& path, std::string& result) {
   std::vector<std::string> tokens;
   if (!Start(root, path, tokens)) {
      return false;
   }
   // For a/b/@id the root a is held against token 1, which leads to its first b; token 2 is then
   // read as an attribute of that b. If it is missing there, a second b is not tried.
   ElementNode* element = root;
   for (size_t next = 1; element; ++next) {
      if (TakeValue(element, tokens, next, result)) {
         return true;
      }
      element = next < tokens.size() ? FindFrom(element->GetFirstChild(), tokens[next]) : nullptr;
   }
   return false;
}

bool EvaluateSimplePath(Document* document, const std::string& path, std::string& result) {
   return EvaluateSimplePath(RootOf(document), path, result);
}

bool EvaluateMultiPath(ElementNode* root, const std::string& path,
                       std::vector<std::string>& results) {
   // Emptied before the path is looked at, so a false answer leaves no older results behind.
   results.clear();
   std::vector<std::string> tokens;
   if (!Start(root, path, tokens)) {
      return false;
   }
   // The elements entered, one a step; the path bounds their number, not the document.
   std::vector<ElementNode*> entered = {root};
   while (!entered.empty()) {
      ElementNode* element = entered.back();
      const size_t next = entered.size();
      std::string value;
      ElementNode* child = nullptr;
      if (next == tokens.size() || tokens[next].starts_with('@')) {
         if (TakeValue(element, tokens, next, value)) {
            results.push_back(std::move(value));
         }
      } else {
         child = FindFrom(element->GetFirstChild(), tokens[next]);
      }
      // Down, or else to the next match behind the innermost element that has one.
      while (!child && entered.size() > 1) {
         // The element at index i of the stack has matched token i, hence the token at size minus
         // one for its siblings. With a/b and two b below a, the first b gives its value, is
         // replaced by the second, and then only a is left. The root stays, as its own siblings
         // are no part of the search.
         child = FindFrom(entered.back()->GetNextSibling(), tokens[entered.size() - 1]);
         entered.pop_back();
      }
      if (!child) {
         break;
      }
      entered.push_back(child);
   }
   return !results.empty();
}

bool EvaluateMultiPath(Document* document, const std::string& path,
                       std::vector<std::string>& results) {
   return EvaluateMultiPath(RootOf(document), path, results);
}

void ValidateAnyURI(const char*) {}

}  // namespace Tarvex::Xml
