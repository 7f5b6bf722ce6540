#include "tarvex/system/clock.h"

#include "tarvex/lib/host/host_info.h"
#include "tarvex/platform/clock.h"

namespace Tarvex::System {

uint64_t Get100NsTime() {
   constexpr uint64_t kFrom1601To1970 = 116'444'736'000'000'000;
   return kFrom1601To1970 + static_cast<uint64_t>(Platform::WallClockNanoseconds() / 100);
}

int64_t GetMonotonicTime() {
   return Platform::MonotonicNanoseconds() / 1000;
}

uint64_t GetRealTime() {
   return Hostinfo_TimerNanoseconds() / 1000;
}

void GetCpuTime(int64_t& user, int64_t& kernel) {
   Platform::GetProcessorTime(user, kernel);
}

DateTime GetLocalDateTime() {
   return DateTimeFromUtc(Platform::WallClockNanoseconds() / 1000, true);
}

DateTime GetUtcDateTime() {
   return DateTimeFromUtc(Platform::WallClockNanoseconds() / 1000, false);
}

}  // namespace Tarvex::System
