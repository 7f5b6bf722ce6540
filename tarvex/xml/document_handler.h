#pragma once

#include <cstdint>

#include "tarvex/core/config.h"
#include "tarvex/xml/parser.h"

namespace Tarvex::Xml {

// About how much memory the document takes that a handler builds in a restricted parse; 0 for
// handlers that build none. For the thread that parses.
int64_t GetDocumentSize(XMLHandler* handler);

// A longer text, in bytes, can hardly be parsed within the limits of these settings, which may be
// null.
uint64_t GetLongestText(Service::Config::View* view);

}  // namespace Tarvex::Xml
