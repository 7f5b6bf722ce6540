/*
 * Makes and converts UUID texts in two forms, spaced bytes and the joined form with four dashes.
 * The host's id is read by ReadHostId, turned into both forms by GetHostId and then shared for the
 * life of the process. Random UUIDs are digests over the host's text, the time and random bytes.
 * The text functions return copies or pointers into the kept id, and WMI_GetComputerSystemProduct
 * adds the firmware's names to it.
 */
#include "tarvex/lib/host/uuid.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <string>

#include "tarvex/lib/digest/random.h"
#include "tarvex/lib/digest/sha1.h"
#include "tarvex/lib/host/host_info.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/platform/host.h"

namespace {

constexpr size_t kBytes = 16;

// What stands behind each byte but the last; a dot for nothing.
constexpr char kSpaced[] = "       -       ";
// Counted from 0, dashes stand behind the bytes 3, 5, 7 and 9, which gives groups of 4, 2, 2, 2
// and 6 bytes.
constexpr char kJoined[] = "...-.-.-.-.....";

std::string Format(const uint8_t bytes[kBytes], const char* separators) {
   std::string text;
   for (size_t i = 0; i < kBytes; ++i) {
      text += {kLowerHexDigits[bytes[i] >> 4], kLowerHexDigits[bytes[i] & 15]};
      // The first test keeps the index within the fifteen separators and leaves nothing behind the
      // last byte.
      if (i + 1 < kBytes && separators[i] != '.') {
         text += separators[i];
      }
   }
   return text;
}

struct HostId {
   std::string joined;
   std::string spaced;
};

// The bytes of the machine's id, or a digest of its name and address where there is none.
bool ReadHostId(uint8_t bytes[kBytes]) {
   std::string id;
   // A failed read is not the same as an empty id. It ends the attempt so that a later call can
   // still get the real id; going on to the digest would give the machine a second identity.
   if (!Tarvex::Platform::GetMachineId(id)) {
      return false;
   }
   if (!id.empty()) {
      for (size_t i = 0; i < kBytes; ++i) {
         // Relies on 32 hexadecimal digits: byte 1 comes from the characters 2 and 3. stoul throws
         // on anything that is no number.
         bytes[i] = static_cast<uint8_t>(std::stoul(id.substr(2 * i, 2), nullptr, 16));
      }
      return true;
   }
   // Digested as raw bytes, so the order and size of the fields are part of the id. The named,
   // zeroed padding leaves no byte undefined.
   struct {
      uint64_t hardwareId = 0;
      uint32_t hostNameHash = 0;
      uint32_t padding = 0;
   } machine;
   Hostinfo_MachineID(&machine.hostNameHash, &machine.hardwareId);
   SHA1Context context;
   uint8_t digest[kSha1Size];
   SHA1Init(&context);
   SHA1Update(&context, &machine, sizeof machine);
   SHA1Final(digest, &context);
   std::copy_n(digest, kBytes, bytes);
   // With both numbers 0 the digest would be the same on every such machine, so it does not count
   // as an id.
   return machine.hardwareId != 0 || machine.hostNameHash != 0;
}

// Read until it succeeds, then kept for the process's life.
const HostId& GetHostId() {
   static constinit std::atomic<const HostId*> kept{nullptr};
   // Two empty texts that are never freed, so the reference stays good. It is not stored in kept,
   // and the next call tries again.
   static const HostId& kNone = *new HostId;
   const HostId* id = kept.load(std::memory_order_acquire);
   if (id != nullptr) {
      return *id;
   }
   uint8_t bytes[kBytes];
   if (!ReadHostId(bytes)) {
      Log("UUID: Failed to obtain host UUID\n");
      return kNone;
   }
   // Must come before the reversals, which change the bytes in place. Bytes 00 11 22 33 start the
   // joined form with 00112233 and the spaced one with 33 22 11 00.
   std::string joined = Format(bytes, kJoined);
   std::reverse(bytes, bytes + 4);
   std::reverse(bytes + 4, bytes + 6);
   std::reverse(bytes + 6, bytes + 8);
   auto* const mine = new HostId{std::move(joined), Format(bytes, kSpaced)};
   // Several threads may get this far, but only one stores its object. For the others the failed
   // exchange puts the winner's pointer into id, so they delete their own and return the shared
   // one.
   if (kept.compare_exchange_strong(id, mine, std::memory_order_acq_rel)) {
      return *mine;
   }
   delete mine;
   return *id;
}

// A null out means that the value is not wanted and counts as success. An empty value fails, which
// relies on the caller having set the target to null.
bool Give(const std::string& value, char** out) {
   if (out != nullptr && !value.empty()) {
      *out = Util_StrdupOrPanic(value.c_str());
   }
   return out == nullptr || *out != nullptr;
}

}  // namespace

char* UUID_FormatSpaced(const uint8_t bytes[16]) {
   return strdup(Format(bytes, kSpaced).c_str());
}

char* UUID_FormatRfc4122(const char* text, char* buffer, size_t size) {
   unsigned int n[kBytes];
   char more;
   // Exactly 16 is right: fewer means a missing number, and 17 means that the last item found
   // something other than blanks behind them.
   const int count = sscanf(text, "%x %x %x %x %x %x %x %x-%x %x %x %x %x %x %x %x %c", &n[0],
                            &n[1], &n[2], &n[3], &n[4], &n[5], &n[6], &n[7], &n[8], &n[9], &n[10],
                            &n[11], &n[12], &n[13], &n[14], &n[15], &more);
   if (count != kBytes ||
       std::any_of(n, n + kBytes, [](unsigned int byte) { return byte > 255; })) {
      return nullptr;
   }
   uint8_t bytes[kBytes];
   std::copy(n, n + kBytes, bytes);
   Str_Snprintf(buffer, size, "%s", Format(bytes, kJoined).c_str());
   return buffer;
}

// Fails only when there are no random bytes. A host without an id adds an empty text, and the time
// and random bytes still go in.
bool UUID_CreateRandomBytes(uint8_t digest[20]) {
   uint8_t random[16];
   if (!RandomBytesWin32(sizeof random, random)) {
      return false;
   }
   const char* const host = UUID_GetHardwareUuid();
   int64_t time;
   Hostinfo_GetTimeOfDayMicros(&time);
   SHA1Context context;
   SHA1Init(&context);
   SHA1Update(&context, host, strlen(host));
   SHA1Update(&context, &time, sizeof time);
   SHA1Update(&context, random, sizeof random);
   SHA1Final(digest, &context);
   return true;
}

char* UUID_CreateRandom() {
   uint8_t digest[kSha1Size];
   if (!UUID_CreateRandomBytes(digest)) {
      Panic("%s: Failure!\n", __func__);
   }
   // Set after the digest, so every text starts with "52". Format then uses only the first 16 of
   // the 20 bytes.
   digest[0] = 0x52;
   return Util_StrdupOrPanic(Format(digest, kSpaced).c_str());
}

const char* UUID_GetMachineGuid() {
   return GetHostId().joined.c_str();
}
char* UUID_GetHostUuidText() {
   return Util_StrdupOrPanic(UUID_GetMachineGuid());
}

const char* UUID_GetHardwareUuid() {
   return GetHostId().spaced.c_str();
}
char* UUID_GetHardwareUuidText() {
   return Util_StrdupOrPanic(UUID_GetHardwareUuid());
}

bool WMI_GetComputerSystemProduct(char** name, char** uuid, char** vendor) {
   // Cleared first, because Give and the clean-up below both read these pointers.
   for (char** out : {name, uuid, vendor}) {
      if (out != nullptr) {
         *out = nullptr;
      }
   }
   const Tarvex::Platform::FirmwareProduct product = Tarvex::Platform::GetFirmwareProduct();
   if (Give(product.name, name) && Give(GetHostId().joined, uuid) && Give(product.vendor, vendor)) {
      return true;
   }
   // The caller gets everything it asked for or nothing, so texts made before the failure are
   // freed again.
   for (char** out : {name, uuid, vendor}) {
      if (out != nullptr) {
         free(*out);
         *out = nullptr;
      }
   }
   Log("Failed to get system information\n");
   return false;
}
