#include "tarvex/platform/memory.h"

#include <malloc.h>

namespace Tarvex::Platform {

void ReturnFreeMemory() {
   malloc_trim(0);
}

}  // namespace Tarvex::Platform
