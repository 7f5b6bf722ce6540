#pragma once

#include <cstdint>

#include "tarvex/api.h"
#include "tarvex/system/date_time.h"

namespace Tarvex::System {

// 100-nanosecond units since 1601-01-01 UTC.
TARVEX_API uint64_t Get100NsTime();
// Microseconds of a clock that never goes back: the time base of all time-outs.
TARVEX_API int64_t GetMonotonicTime();
// Microseconds of the host's own timer, also monotonic.
TARVEX_API uint64_t GetRealTime();
// The process's time on the processor in microseconds.
TARVEX_API void GetCpuTime(int64_t& user, int64_t& kernel);
TARVEX_API DateTime GetLocalDateTime();
TARVEX_API DateTime GetUtcDateTime();

}  // namespace Tarvex::System
