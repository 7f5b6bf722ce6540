#pragma once

#include "tarvex/core/exception.h"

namespace Tarvex::Http {

// A head, field or cookie that cannot be read.
TARVEX_EXCEPTION(MalformedHeaderException, Exception, "Malformed header");
// The connection ended inside a response's body or its framing.
TARVEX_EXCEPTION(TruncatedResponseException, Exception, "Truncated response");

}  // namespace Tarvex::Http
