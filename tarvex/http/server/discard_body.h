#pragma once

#include <functional>

#include "tarvex/http/server/request.h"

namespace Tarvex::Http {

// Reads the rest of a request's body away without holding a thread. The callback runs once, on a
// pool thread, with an exception if the body could not be read to its end.
void DiscardBody(Request* request, const std::function<void(Request*, Exception*)>& done);

}  // namespace Tarvex::Http
