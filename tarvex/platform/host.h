#pragma once

#include <cstdint>
#include <string>

#include "tarvex/api.h"

// Facts about this machine. All but the system release read the same for every user; each is empty
// or 0 when the system does not tell it.
namespace Tarvex::Platform {

// As the administrator set it. No name service is asked: its answer could differ between processes,
// and could take long.
TARVEX_API std::string GetHostName();

struct SystemRelease {
   uint32_t major;
   uint32_t minor;
   uint32_t build;
};
TARVEX_API SystemRelease GetSystemRelease();

// The hardware address of the first network adapter, first byte lowest. Adapters that are devices
// go before those made by software, which come and go.
TARVEX_API uint64_t GetHardwareAddress();

// The installation's own id: 32 lower-case hexadecimal digits, or empty when the system keeps none.
// False when there may be one that cannot be read now: do not settle for another id then.
TARVEX_API bool GetMachineId(std::string& id);

struct FirmwareProduct {
   std::string name;
   std::string vendor;
};
TARVEX_API FirmwareProduct GetFirmwareProduct();

}  // namespace Tarvex::Platform
