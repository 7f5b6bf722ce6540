#include "tarvex/system/thread_record.h"

namespace Tarvex::System {

thread_local constinit ThreadRecord threadRecord{};

}  // namespace Tarvex::System
