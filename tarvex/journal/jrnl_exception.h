#pragma once

#include <string>

#include "tarvex/core/exception.h"

namespace Tarvex::Service {

// Every failure of a journal.
TARVEX_EXCEPTION(JrnlException, Exception, "");

}  // namespace Tarvex::Service
