#include "tarvex/lib/ssl/error_queue.h"

#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/ssl/library_binding.h"
#include "tarvex/lib/ssl/state.h"

namespace Tarvex::Ssl {

void ClearErrorQueue() {
   // To look first is cheaper: clearing goes through all places of the queue.
   if (SSLAreLibrariesLoaded() && ERR_peek_error()) {
      ERR_clear_error();
   }
}

}  // namespace Tarvex::Ssl

void SSLPrintErrors(void (*report)(const char* format, ...)) {
   while (const unsigned long error = ERR_get_error()) {
      char text[256];
      ERR_error_string_n(error, text, sizeof text);
      report("SSL Error: %s\n", text);
   }
}
