#pragma once

#include "tarvex/platform/file.h"

namespace Tarvex::Platform {

// Both ends are close-on-exec and blocking.
bool CreatePipe(FileDescriptor& readEnd, FileDescriptor& writeEnd);

}  // namespace Tarvex::Platform
