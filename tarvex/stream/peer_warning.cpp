/*
 * Picks the log level for a fault of a peer from one table for the whole process, guarded by a
 * mutex.
 */
#include "tarvex/stream/peer_warning.h"

#include <map>
#include <utility>

#include "tarvex/core/rare_line.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::System {

namespace {

// Some processes reach ever new peers.
constexpr size_t kMost = 1000;

constinit Platform::Mutex mutex;

}  // namespace

Service::Logger::LogLevel GetPeerWarningLevel(const char* fault, const std::string& peer) {
   // Never deleted, so threads that still log while the process exits find it intact.
   static auto& lines = *new std::map<std::pair<std::string, std::string>, Service::RareLine>;
   const Platform::MutexLock lock(mutex);
   // Checked before the insertion, so the table holds at most 1001 entries. After clearing, recent
   // faults count as new.
   if (lines.size() > kMost) {
      lines.clear();
   }
   return lines[{fault, peer}].GetLevel(Service::Logger::kWarning, Service::Logger::kVerbose);
}

}  // namespace Tarvex::System
