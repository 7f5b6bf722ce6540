#pragma once

#include "tarvex/api.h"

namespace Tarvex::Ssl {

// Forgets the errors that the crypto library recorded on this thread. Does nothing, and loads
// nothing, while the process has not used that library.
TARVEX_API void ClearErrorQueue();

}  // namespace Tarvex::Ssl
