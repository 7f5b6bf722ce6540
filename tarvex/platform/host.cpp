#include "tarvex/platform/host.h"

#include <ifaddrs.h>
#include <linux/if_packet.h>
#include <net/if_arp.h>
#include <netdb.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdio>
#include <fstream>
#include <future>
#include <memory>
#include <string_view>
#include <utility>

#include "tarvex/platform/deadline.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/thread.h"

namespace Tarvex::Platform {

namespace {

std::string ReadFirstLine(const std::string& path) {
   std::string line;
   std::ifstream file(path);
   std::getline(file, line);
   return line;
}

bool IsDevice(const char* adapter) {
   return access(("/sys/class/net/" + std::string(adapter) + "/device").c_str(), F_OK) == 0;
}

bool IsMachineId(const std::string& text) {
   return text.size() == 32 && text.find_first_not_of("0123456789abcdef") == text.npos &&
          text.find_first_not_of('0') != text.npos;
}

std::string AskForFullHostName() {
   const std::string name = GetHostName();
   addrinfo hints{};
   hints.ai_flags = AI_CANONNAME;
   addrinfo* found = nullptr;
   if (name.find('.') != name.npos || getaddrinfo(name.c_str(), nullptr, &hints, &found) != 0) {
      return name;
   }
   const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(found, freeaddrinfo);
   const std::string_view full = found->ai_canonname ? found->ai_canonname : "";
   // Some machines have their name as another one for "localhost".
   const bool isFull = full.find('.') != full.npos && !full.starts_with("localhost");
   return isFull ? std::string(full) : name;
}

}  // namespace

std::string GetHostName() {
   char name[HOST_NAME_MAX + 1] = {};
   return gethostname(name, sizeof name - 1) == 0 ? name : "";
}

std::string GetFullHostName() {
   static const auto& answer = *new std::shared_future<std::string>([] {
      const auto promise = std::make_shared<std::promise<std::string>>();
      const auto ask = [promise] { promise->set_value(AskForFullHostName()); };
      if (!StartThread(ask, 0)) {
         promise->set_value(GetHostName());
      }
      return promise->get_future().share();
   }());
   static const Deadline patience(std::chrono::seconds(2));
   return answer.wait_until(patience.GetEnd()) == std::future_status::ready ? answer.get()
                                                                            : GetHostName();
}

SystemRelease GetSystemRelease() {
   utsname names;
   SystemRelease release = {};
   if (uname(&names) == 0) {
      sscanf(names.release, "%u.%u.%u", &release.major, &release.minor, &release.build);
   }
   return release;
}

uint64_t GetHardwareAddress() {
   ifaddrs* list = nullptr;
   if (getifaddrs(&list) != 0) {
      return 0;
   }
   const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owner(list, freeifaddrs);
   uint64_t best = 0;
   std::pair<bool, int> bestPlace;
   for (const ifaddrs* adapter = list; adapter != nullptr; adapter = adapter->ifa_next) {
      if (adapter->ifa_addr == nullptr || adapter->ifa_addr->sa_family != AF_PACKET) {
         continue;
      }
      const auto* const link = reinterpret_cast<const sockaddr_ll*>(adapter->ifa_addr);
      uint64_t address = 0;
      for (int i = 5; i >= 0; --i) {
         address = address << 8 | link->sll_addr[i];
      }
      const std::pair<bool, int> place(!IsDevice(adapter->ifa_name), link->sll_ifindex);
      if (link->sll_hatype == ARPHRD_ETHER && link->sll_halen == 6 && address != 0 &&
          (best == 0 || place < bestPlace)) {
         best = address;
         bestPlace = place;
      }
   }
   return best;
}

bool GetMachineId(std::string& id) {
   for (const char* path : {"/etc/machine-id", "/var/lib/dbus/machine-id"}) {
      std::ifstream file(path);
      if (!file && errno != ENOENT && errno != ENOTDIR) {
         return FailFromErrno();
      }
      if (std::getline(file, id) && IsMachineId(id)) {
         return true;
      }
   }
   id.clear();
   return true;
}

FirmwareProduct GetFirmwareProduct() {
   return {ReadFirstLine("/sys/class/dmi/id/product_name"),
           ReadFirstLine("/sys/class/dmi/id/sys_vendor")};
}

}  // namespace Tarvex::Platform
