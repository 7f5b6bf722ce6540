/*
 * Passes questions about the host and the process to the platform layer and turns the answers into
 * new texts or plain numbers. The system release and the two machine numbers are read at the first
 * call and kept in function statics, which C++ initialises once even when several threads arrive
 * together.
 */
#include "tarvex/lib/host/host_info.h"

#include <chrono>

#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/unicode/unicode.h"
#include "tarvex/platform/host.h"
#include "tarvex/platform/process.h"

using namespace Tarvex;

char* Hostinfo_HostName() {
   const std::string name = Platform::GetFullHostName();
   if (name.empty()) {
      Warning("%s gethostname failed.\n", __func__);
      return nullptr;
   }
   return Unicode_AllocWithLength(name.data(), name.size(), kEncodingUtf8);
}

char* Hostinfo_GetModulePath(uint32_t privilege) {
   if (privilege > 1) {
      Warning("%s: invalid privilege parameter\n", __func__);
      return nullptr;
   }
   const std::string path = Platform::GetProgramPath();
   return path.empty() ? nullptr : Util_StrdupOrPanic(path.c_str());
}

// Rounds down to whole milliseconds before counting microseconds: 1,234,567 becomes 1,234,000.
void Hostinfo_GetTimeOfDayMicros(int64_t* time) {
   using namespace std::chrono;
   *time = floor<milliseconds>(system_clock::now().time_since_epoch()) / microseconds(1);
}

// The clock's starting point is not fixed, so only differences between two readings mean
// something.
uint64_t Hostinfo_TimerNanoseconds() {
   return std::chrono::steady_clock::now().time_since_epoch() / std::chrono::nanoseconds(1);
}

uint32_t Hostinfo_OSVersion(uint32_t index) {
   static const Platform::SystemRelease release = Platform::GetSystemRelease();
   switch (index) {
      case 0:
         return release.major;
      case 1:
         return release.minor;
      case 2:
         return release.build;
      default:
         return 0;
   }
}

uint32_t Hostinfo_OSVersionCode() {
   return 99999;
}

int32_t Hostinfo_QueryProcessExistence(int32_t processId) {
   // The platform's values go out unchanged, so their numbers must stay those that the header
   // promises.
   return static_cast<int32_t>(Platform::FindProcess(processId));
}

void Hostinfo_MachineID(uint32_t* hostNameHash, uint64_t* hardwareId) {
   static const uint32_t hash = [] {
      // Without its domain: by this number file locks know their own machine, beside programs with
      // an older version, too.
      const std::string name = Platform::GetHostName();
      if (name.empty()) {
         Warning("%s Hostinfo_HostName failure; providing default.\n", "Hostinfo_MachineID");
         // This 0 is kept as well, even if the host gets a name later.
         return 0u;
      }
      uint32_t value = 5381;
      for (const char byte : name) {
         // Wraps at 32 bits. The name "a" gives 5381 * 33 + 97 = 177670. The cast keeps bytes
         // above 127 positive where char is signed.
         value = value * 33 + static_cast<uint8_t>(byte);
      }
      return value;
   }();
   static const uint64_t address = Platform::GetHardwareAddress();
   *hostNameHash = hash;
   *hardwareId = address;
}
