#pragma once

#include <string>
#include <vector>

#include "tarvex/xml/node.h"

// Steps and small queries over a tree. The steps skip elements that are marked nil; those of Node
// do not. From null nothing is found.
namespace Tarvex::Xml {

TARVEX_API ElementNode* GetFirstChildElement(Node* node);
// The node itself, if it is an element, or the next one behind it.
TARVEX_API ElementNode* GetFirstSiblingElement(Node* node);
TARVEX_API ElementNode* GetNextSiblingElement(Node* node);
// Whether the element says that it stands for no value.
TARVEX_API bool IsNil(ElementNode* element);
TARVEX_API bool GetNamespace(ElementNode* element, std::string& uri);

// A path such as "a/b/@id": the first name is that of the element it starts from, "*" is any
// element, "@" an attribute. The simple form follows the first element of each name only.
TARVEX_API bool EvaluateSimplePath(ElementNode* root, const std::string& path, std::string& result);
TARVEX_API bool EvaluateSimplePath(Document* document, const std::string& path,
                                   std::string& result);
TARVEX_API bool EvaluateMultiPath(ElementNode* root, const std::string& path,
                                  std::vector<std::string>& results);
TARVEX_API bool EvaluateMultiPath(Document* document, const std::string& path,
                                  std::vector<std::string>& results);

// Accepts every text.
TARVEX_API void ValidateAnyURI(const char* text);

}  // namespace Tarvex::Xml
