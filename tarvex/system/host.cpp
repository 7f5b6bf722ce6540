#include "tarvex/system/host.h"

#include "tarvex/core/exception.h"
#include "tarvex/lib/file/path.h"
#include "tarvex/lib/host/host_info.h"
#include "tarvex/lib/host/uuid.h"
#include "tarvex/lib/unicode/new_text.h"

namespace Tarvex::System {

std::string GetHostName() {
   return TakeText(Hostinfo_HostName());
}

std::string GetHostUuid() {
   return TakeText(UUID_GetHostUuidText());
}

std::string GetCanonicalPath(const std::string& path) {
   char* canonical = Util_GetCanonicalPath(path.c_str());
   if (!canonical) {
      ThrowLastSystemError();
   }
   return TakeText(canonical);
}

}  // namespace Tarvex::System
