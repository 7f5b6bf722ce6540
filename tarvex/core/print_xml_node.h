#pragma once

namespace Tarvex {

class Writer;

namespace Xml {
class Node;
}

namespace Detail {

// Writes a node's text. The document model defines it.
void PrintXmlNode(Writer* writer, const Xml::Node* node);

}  // namespace Detail
}  // namespace Tarvex
