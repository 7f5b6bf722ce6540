#pragma once

#include "tarvex/core/logger.h"

namespace Tarvex::System {

// Tells of every step of every connection; quiet until its level is raised by name.
extern const Service::StaticLogger ioLog;

}  // namespace Tarvex::System
