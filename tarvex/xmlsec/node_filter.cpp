/*
 * Decides which nodes count when layout is ignored, first by the type of a node and then, for
 * texts, by their characters.
 */
#include "tarvex/xmlsec/node_filter.h"

#include "tarvex/core/exception.h"

namespace Tarvex::Xml::Security {

bool SkipWsAndCommentsFilter::Accept(Node* node) {
   switch (node->GetType()) {
      case kComment:
         return false;
      case kText:
         if (auto* text = dynamic_cast<TextNode*>(node)) {
            // An empty text has no such character either, and is dropped.
            return text->GetText().find_first_not_of(" \t\r\n") != std::string::npos;
         }
         ThrowTypeMismatchException(typeid(TextNode), typeid(*node));
      default:
         return true;
   }
}

}  // namespace Tarvex::Xml::Security
