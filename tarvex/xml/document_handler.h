#pragma once

#include <cstdint>

#include "tarvex/xml/parser.h"

namespace Tarvex::Xml {

// About how much memory the document takes that a handler builds in a restricted parse; 0 for
// handlers that build none. For the thread that parses.
int64_t GetDocumentSize(XMLHandler* handler);

}  // namespace Tarvex::Xml
