#include "tarvex/pool/poll_container.h"

#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"

namespace Tarvex::System {

using Service::LogDefault;
using Service::Logger;

PollContainer::PollContainer(ThreadControl* control) : _control(control) {
   _control->CreateWakeEvent(_waitHandle, _signalHandle);
}

bool PollContainer::Add(PollableItem* item) {
   const Synchronized lock(this);
   // One place belongs to the wake event.
   if (_stopped || _pending + 2 > _control->GetMaxWaitHandles()) {
      return false;
   }
   _items.emplace_back(item);
   ++_pending;
   _control->SignalWakeEvent(_signalHandle);
   return true;
}

bool PollContainer::Cancel(PollableItem* item) {
   if (!item->Fire()) {
      return false;
   }
   const Synchronized lock(this);
   --_pending;
   // The caller may close the handle next, so the thread must first leave a wait that has it.
   const uint64_t pass = _passes;
   while (!_stopped && _passes == pass) {
      _control->SignalWakeEvent(_signalHandle);
      Wait();
   }
   return true;
}

void PollContainer::Stop() {
   const Synchronized lock(this);
   _stopped = true;
   _control->SignalWakeEvent(_signalHandle);
   Broadcast();
}

std::vector<Ref<PollableItem>> PollContainer::TakeSnapshot(std::vector<WaitEntry>& entries) {
   std::vector<Ref<PollableItem>> items;
   std::list<Ref<PollableItem>> fired;  // released without the lock
   const Synchronized lock(this);
   for (auto next = _items.begin(); next != _items.end();) {
      const auto item = next++;
      if ((*item)->HasFired()) {
         fired.splice(fired.end(), _items, item);
      } else {
         items.push_back(*item);
         entries.push_back((*item)->GetEntry());
      }
   }
   entries.push_back({_waitHandle, 0});
   return items;
}

void PollContainer::Fire(PollableItem* item) {
   if (!item->Fire()) {
      return;
   }
   {
      const Synchronized lock(this);
      --_pending;
   }
   item->Post();
}

void PollContainer::Run() {
   while (true) {
      std::vector<WaitEntry> entries;
      const std::vector<Ref<PollableItem>> items = TakeSnapshot(entries);
      std::vector<int32_t> signalled;
      try {
         _control->WaitForHandles(entries, signalled);
      } catch (const Exception& exception) {
         // A wait that the system refuses would fail again at once, so nothing here can be watched.
         LogDefault(Logger::kError, "Failed to wait for handles, which are dropped: %1",
                    static_cast<const Throwable*>(&exception));
         for (const auto& item : items) {
            if (item->Fire()) {
               const Synchronized lock(this);
               --_pending;
            }
         }
      }
      {
         const Synchronized lock(this);
         ++_passes;
         Broadcast();
         if (_stopped) {
            return;
         }
         _control->ClearWakeEvent(_waitHandle);
      }
      for (const int32_t position : signalled) {
         if (position < static_cast<int32_t>(items.size())) {
            Fire(items[position].Get());
         }
      }
   }
}

}  // namespace Tarvex::System
