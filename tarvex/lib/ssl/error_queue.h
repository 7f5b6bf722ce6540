#pragma once

#include "tarvex/api.h"

namespace Tarvex::Ssl {

// Forgets the errors that the crypto library recorded on this thread. Does nothing, and loads
// nothing, while the process has not used that library.
TARVEX_API void ClearErrorQueue();

}  // namespace Tarvex::Ssl

// Writes each recorded error of this thread as a line, by Log or Warning, and forgets them.
void SSLPrintErrors(void (*report)(const char* format, ...));
