#include "tarvex/system/clock.h"

#include "tarvex/lib/file/path.h"
#include "tarvex/lib/host/host_info.h"
#include "tarvex/lib/host/uuid.h"
#include "tarvex/lib/unicode/new_text.h"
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

void ThrowLastSystemError() {
   throw SystemException(SystemErrorCode());
}

void CheckThreadLimits(const ThreadLimits& current, const ThreadLimits& requested) {
   const auto check = [](const char* name, int32_t currentMax, int32_t min, int32_t max) {
      if (max < currentMax) {
         throw InvalidArgumentException(
               ASPrint("Reducing %1Max from %2 to %3 is not supported.", name, currentMax, max));
      }
      if (min > max) {
         throw InvalidArgumentException(
               ASPrint("%1Min %2 is greater than %1Max %3", name, min, max));
      }
   };
   check("Task", current.TaskMax, requested.TaskMin, requested.TaskMax);
   check("Io", current.IoMax, requested.IoMin, requested.IoMax);
}

}  // namespace Tarvex::System
