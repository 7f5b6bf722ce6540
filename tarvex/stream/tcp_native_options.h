#pragma once

#include "tarvex/platform/mutex.h"
#include "tarvex/stream/generic_stream.h"
#include "tarvex/stream/keep_alive.h"

namespace Tarvex::System {

// Throws what the last system error means for a socket unless the call succeeded.
void CheckSocketCall(bool succeeded);

// The options of the socket that a stream has at the moment. Times that were set while keep-alive
// is off take effect when it is turned on.
class SocketOptions {
public:
   void EnableKeepAlive(StreamIoObject* object);
   void DisableKeepAlive(StreamIoObject* object);
   static bool IsKeepAliveEnabled(StreamIoObject* object);
   void SetIdleTime(StreamIoObject* object, int64_t time);
   // These two answer false, with the last system error, when the system refuses.
   bool TrySetProbeTime(StreamIoObject* object, int64_t time);
   static bool TrySetProbeCount(StreamIoObject* object, int32_t count);
   int64_t GetIdleTime() const;
   int64_t GetProbeTime() const;
   static int32_t GetProbeCount(StreamIoObject* object);
   static int32_t SetNativeOption(StreamIoObject* object, int32_t level, int32_t name,
                                  const char* value, int32_t length);

private:
   // Whole seconds in microseconds; -1 when not set.
   struct Times {
      int64_t idle = -1;
      int64_t probe = -1;
   };

   bool TrySetTimes(StreamIoObject* object, const Times& times) TARVEX_REQUIRES(_mutex);

   mutable Platform::Mutex _mutex;
   bool _enabled TARVEX_GUARDED_BY(_mutex) = false;
   Times _times TARVEX_GUARDED_BY(_mutex);
};

// Adds the options to a stream class.
template <typename StreamClass>
class TCPNativeOptionsImpl : public StreamClass, public virtual TCPNativeOptions {
public:
   using StreamClass::StreamClass;

   void EnableKeepAlive() override { _options.EnableKeepAlive(Socket().Get()); }
   void DisableKeepAlive() override { _options.DisableKeepAlive(Socket().Get()); }
   bool IsKeepAliveEnabled() override { return _options.IsKeepAliveEnabled(Socket().Get()); }
   void SetKeepAliveIdleTime(int64_t time) override { _options.SetIdleTime(Socket().Get(), time); }
   void SetKeepAliveProbeTime(int64_t time) override {
      CheckSocketCall(TrySetKeepAliveProbeTime(time));
   }
   bool TrySetKeepAliveProbeTime(int64_t time) override {
      return _options.TrySetProbeTime(Socket().Get(), time);
   }
   void SetKeepAliveProbeCount(int32_t count) override {
      CheckSocketCall(TrySetKeepAliveProbeCount(count));
   }
   bool TrySetKeepAliveProbeCount(int32_t count) override {
      return _options.TrySetProbeCount(Socket().Get(), count);
   }
   int64_t GetKeepAliveIdleTime() override { return _options.GetIdleTime(); }
   int64_t GetKeepAliveProbeTime() override { return _options.GetProbeTime(); }
   int32_t GetKeepAliveProbeCount() override { return _options.GetProbeCount(Socket().Get()); }
   int32_t SetNativeOption(int32_t level, int32_t name, const char* value,
                           int32_t length) override {
      return _options.SetNativeOption(Socket().Get(), level, name, value, length);
   }

private:
   Ref<StreamIoObject> Socket() const { return this->GetIoObject(); }

   SocketOptions _options;
};

// `who` is "client" or "server". Failures are logged.
void ApplyKeepAliveSettings(TCPNativeOptions* options,
                            const Service::TcpKeepAliveSettings& settings, const char* who);

}  // namespace Tarvex::System
