#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/thread_pool.h"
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

// Empty when the host does not say.
TARVEX_API std::string GetHostName();
TARVEX_API std::string GetHostUuid();
TARVEX_API std::string GetCanonicalPath(const std::string& path);

// Throws SystemException for the calling thread's last system error.
[[noreturn]] TARVEX_API void ThrowLastSystemError();
// Throws InvalidArgumentException when the requested limits shrink or contradict themselves.
TARVEX_API void CheckThreadLimits(const ThreadLimits& current, const ThreadLimits& requested);

}  // namespace Tarvex::System
