/*
 * Sets and reads options of a stream's socket and turns failures of the platform into exceptions.
 * CallWithSocket runs a platform function on the handle and leaves the reason of a failure in the
 * last system error, from which CheckSocketCall picks the exception. The keep-alive times are also
 * remembered under _mutex, negative while unset, so they can be given while keep-alive is off and
 * take effect when it is enabled. ApplyKeepAliveSettings applies a whole configuration and logs
 * what goes wrong.
 */
#include "tarvex/stream/tcp_native_options.h"

#include <limits>

#include "tarvex/platform/socket.h"
#include "tarvex/stream/io_log.h"

namespace Tarvex::System {

using Platform::MutexLock;
using Service::Logger;
using Service::LogTo;
using std::chrono::microseconds;

namespace {

// Times here are in microseconds.
constexpr int64_t kSecond = 1'000'000;
constexpr int64_t kDefaultIdleTime = 7200 * kSecond;
constexpr int64_t kDefaultProbeTime = kSecond;

// Runs a call of the platform on the stream's socket.
template <typename Function>
bool CallWithSocket(StreamIoObject* object, const Function& function) {
   // Failure is assumed from the start, so a missing object or a handle of -1 ends as "not a
   // socket" without a call.
   bool succeeded = Platform::Fail(Platform::kErrorNotSocket);
   if (object) {
      object->UseNativeHandle([&](int32_t socket) {
         if (socket != -1) {
            succeeded = function(socket);
         }
      });
   }
   return succeeded;
}

int64_t RoundToSeconds(int64_t time) {
   if (time < 0) {
      throw InvalidArgumentException("Negative values are not accepted");
   }
   // Rounds up: 1 and 1,000,000 give one second, 1,000,001 gives two, and 0 stays 0. Subtracting
   // first avoids an overflow for times near the 64-bit maximum.
   const int64_t seconds = time == 0 ? 0 : (time - 1) / kSecond + 1;
   if (seconds > std::numeric_limits<int32_t>::max()) {
      throw InvalidArgumentException("Value too big");
   }
   return seconds * kSecond;
}

int64_t CheckSet(int64_t time) {
   // Negative means that the time was never set here; the system's own value is not asked for.
   if (time < 0) {
      throw NotAvailableException();
   }
   return time;
}

}  // namespace

void CheckSocketCall(bool succeeded) {
   if (succeeded) {
      return;
   }
   // Has to be read before another system call can replace it.
   switch (Platform::GetLastError()) {
      case Platform::kErrorNotSocket:
         throw InvalidArgumentException();
      case Platform::kErrorProtocolOption:
      case Platform::kErrorSocketNotSupported:
         throw NotSupportedException();
      default:
         ThrowLastSystemError();
   }
}

void SocketOptions::EnableKeepAlive(StreamIoObject* object) {
   const MutexLock lock(_mutex);
   CheckSocketCall(CallWithSocket(
         object, [](int32_t socket) { return Platform::SetKeepAlive(socket, true); }));
   // Set before TrySetTimes, which touches the socket only while this is true.
   _enabled = true;
   // The setters fill in both times together, so a set idle time means a set probe time too.
   if (_times.idle >= 0) {
      CheckSocketCall(TrySetTimes(object, _times));
   }
}

void SocketOptions::DisableKeepAlive(StreamIoObject* object) {
   const MutexLock lock(_mutex);
   CheckSocketCall(CallWithSocket(
         object, [](int32_t socket) { return Platform::SetKeepAlive(socket, false); }));
   // The times are kept for the next EnableKeepAlive.
   _enabled = false;
}

bool SocketOptions::IsKeepAliveEnabled(StreamIoObject* object) {
   bool enabled = false;
   // Asks the system and not _enabled, so a change made past this class shows too.
   CheckSocketCall(CallWithSocket(
         object, [&](int32_t socket) { return Platform::GetKeepAlive(socket, enabled); }));
   return enabled;
}

// Needs _mutex held. While keep-alive is off it only remembers the times. While it is on, the
// socket comes first, and a failure leaves the remembered times as they were.
bool SocketOptions::TrySetTimes(StreamIoObject* object, const Times& times) {
   if (_enabled && !CallWithSocket(object, [&](int32_t socket) {
          return Platform::SetKeepAliveTimes(socket, microseconds(times.idle),
                                             microseconds(times.probe));
       })) {
      return false;
   }
   _times = times;
   return true;
}

void SocketOptions::SetIdleTime(StreamIoObject* object, int64_t time) {
   const int64_t idle = RoundToSeconds(time);
   const MutexLock lock(_mutex);
   // The platform takes both times at once, so an unset probe time gets its default. A first call
   // with 90,500,000 stores 91,000,000 for idle and 1,000,000 for the probe.
   CheckSocketCall(
         TrySetTimes(object, {idle, _times.probe < 0 ? kDefaultProbeTime : _times.probe}));
}

bool SocketOptions::TrySetProbeTime(StreamIoObject* object, int64_t time) {
   // Throws for a time out of range; only a failed socket call is reported as false.
   const int64_t probe = RoundToSeconds(time);
   const MutexLock lock(_mutex);
   return TrySetTimes(object, {_times.idle < 0 ? kDefaultIdleTime : _times.idle, probe});
}

bool SocketOptions::TrySetProbeCount(StreamIoObject* object, int32_t count) {
   // Goes straight to the socket and is not remembered, so it needs no lock but does need an open
   // socket.
   return CallWithSocket(
         object, [&](int32_t socket) { return Platform::SetKeepAliveProbeCount(socket, count); });
}

int64_t SocketOptions::GetIdleTime() const {
   const MutexLock lock(_mutex);
   return CheckSet(_times.idle);
}

int64_t SocketOptions::GetProbeTime() const {
   const MutexLock lock(_mutex);
   return CheckSet(_times.probe);
}

int32_t SocketOptions::GetProbeCount(StreamIoObject* object) {
   int32_t count = 0;
   CheckSocketCall(CallWithSocket(
         object, [&](int32_t socket) { return Platform::GetKeepAliveProbeCount(socket, count); }));
   return count;
}

int32_t SocketOptions::SetNativeOption(StreamIoObject* object, int32_t level, int32_t name,
                                       const char* value, int32_t length) {
   // Doesn't throw: the caller finds the reason in the last system error.
   return CallWithSocket(object,
                         [&](int32_t socket) {
                            return Platform::SetSocketOption(socket, level, name, value, length);
                         })
                ? 0
                : -1;
}

void ApplyKeepAliveSettings(TCPNativeOptions* options,
                            const Service::TcpKeepAliveSettings& settings, const char* who) {
   if (!settings.isEnabled) {
      return;
   }
   try {
      // Enabled first, so that the times reach the socket at once. An exception skips the rest but
      // leaves in force what was already set.
      options->EnableKeepAlive();
      options->SetKeepAliveIdleTime(settings.idleTime);
      options->SetKeepAliveProbeTime(settings.probeTime);
      options->SetKeepAliveProbeCount(settings.probeCount);
   } catch (const InvalidArgumentException& exception) {
      // CheckSocketCall throws this exception when there is no socket, hence the milder level: a
      // connection may close at any time.
      LogTo(ioLog, Logger::kWarning,
            "[%1] The TCP socket was closed or in an invalid state while applying Keep-Alive "
            "native "
            "options on object %2. The exception was (%3)",
            who, static_cast<const Object*>(options), static_cast<const Throwable*>(&exception));
   } catch (const Exception& exception) {
      LogTo(ioLog, Logger::kError,
            "[%1] TCP Keep-Alive configuration didn't apply: idleTime = %2 us, probeTime = %3 us, "
            "probeCount = %4 us,the exception was (%5) for the object %6",
            who, settings.idleTime, settings.probeTime, settings.probeCount,
            static_cast<const Throwable*>(&exception), static_cast<const Object*>(options));
   }
}

}  // namespace Tarvex::System
