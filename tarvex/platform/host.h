#pragma once

#include <cstdint>
#include <string>

// Facts about this machine. All but the system release read the same for every user; each is empty
// or 0 when the system does not tell it.
namespace Tarvex::Platform {

// As the administrator set it. No name service is asked: its answer could differ between processes,
// and could take long.
std::string GetHostName();
// With its domain, as clients elsewhere know it. The name services are asked once; while they are
// silent, for two seconds at most, callers wait, and then have the name without it.
std::string GetFullHostName();

struct SystemRelease {
   uint32_t major;
   uint32_t minor;
   uint32_t build;
};
SystemRelease GetSystemRelease();

// The hardware address of the first network adapter, first byte lowest. Adapters that are devices
// go before those made by software, which come and go.
uint64_t GetHardwareAddress();

// The installation's own id: 32 lower-case hexadecimal digits, or empty when the system keeps none.
// False when there may be one that cannot be read now: do not settle for another id then.
bool GetMachineId(std::string& id);

struct FirmwareProduct {
   std::string name;
   std::string vendor;
};
FirmwareProduct GetFirmwareProduct();

}  // namespace Tarvex::Platform
