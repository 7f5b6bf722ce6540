// A plugin that is linked into the program: logs a line at intervals.

#include <atomic>

#include "tarvex/tarvex.h"

using namespace Tarvex;
using Service::Logger;

namespace {

Service::StaticLogger heartbeatLog("Heartbeat");

class Heartbeat : public ObjectImpl, public virtual Service::Plugin {
public:
   std::string GetName() override { return "heartbeat"; }

   void Init() override {
      Ref<Service::Config::View> settings;
      Service::GetApp()->GetConfig()->GetRootView(settings);
      settings->Get("plugins/heartbeat/intervalSec", _seconds);
   }

   void Start() override { ScheduleNext(); }

   bool WaitForStop(int64_t) override {
      _isStopping = true;
      return true;
   }

private:
   void ScheduleNext() {
      // The callback holds the plugin for as long as it may still be called.
      Ref<System::ScheduledItem> item;
      Service::GetApp()->GetThreadPool()->ScheduleLongTaskAfter(
            [self = Ref<Heartbeat>(this)](System::ScheduledItem*) { self->Beat(); },
            _seconds * 1'000'000, item);
   }

   void Beat() {
      if (!_isStopping) {
         LogTo(heartbeatLog, Logger::kInfo, "Alive, beat %1", ++_beats);
         ScheduleNext();
      }
   }

   int64_t _seconds = 10;
   int64_t _beats = 0;
   std::atomic<bool> _isStopping{false};
};

}  // namespace

extern "C" __attribute__((visibility("default"))) void HeartbeatPluginEntry(
      void*, void*, Ref<Service::Plugin>* plugin) {
   *plugin = new Heartbeat;
}
