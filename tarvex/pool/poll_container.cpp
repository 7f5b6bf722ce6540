#include "tarvex/pool/poll_container.h"

#include <utility>

#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/thread.h"
#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

using Service::LogDefault;
using Service::Logger;

PollableItem::~PollableItem() {
   if (WorkItem* work = _work) {
      FreeWorkItem(work);  // it was never watched
   }
}

void PollableItem::Fire() {
   if (WorkItem* work = _work.exchange(nullptr)) {
      PostToItsQueue(work);
   }
}

bool PollableItem::Cancel() {
   WorkItem* work = _work.exchange(nullptr);
   if (!work) {
      return false;
   }
   work->callback = [unused = std::move(work->callback)] {};
   PostToItsQueue(work);
   return true;
}

PollContainer::PollContainer(ThreadControl* control) : _control(control) {
   _control->CreateWakeEvent(_waitHandle, _signalHandle);
}

// The pool keeps its containers, but for one whose thread could not be started.
PollContainer::~PollContainer() {
   const Platform::FileDescriptor first(_waitHandle);
   const Platform::FileDescriptor second(_signalHandle == _waitHandle ? -1 : _signalHandle);
}

bool PollContainer::Add(PollableItem* item) {
   const Synchronized lock(this);
   std::erase_if(_items, [](const auto& known) { return known->IsDone(); });
   // One place belongs to the wake event.
   if (_stopped || static_cast<int32_t>(_items.size()) + 2 > _control->GetMaxWaitHandles()) {
      return false;
   }
   _items.emplace_back(item);
   _control->SignalWakeEvent(_signalHandle);
   return true;
}

bool PollContainer::Cancel(PollableItem* item) {
   if (!item->Cancel()) {
      return false;
   }
   const Synchronized lock(this);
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
   const Synchronized lock(this);
   std::erase_if(_items, [](const auto& item) { return item->IsDone(); });
   for (const auto& item : _items) {
      entries.push_back(item->GetEntry());
   }
   entries.push_back({_waitHandle, 0});
   return _items;
}

// After a wait that the system refused: finds the handles that cannot be waited on.
void PollContainer::DropBroken(const std::vector<Ref<PollableItem>>& items) {
   _control->SignalWakeEvent(_signalHandle);  // ends each of these waits at once
   bool found = false;
   for (const auto& item : items) {
      try {
         std::vector<int32_t> signalled;
         _control->WaitForHandles({item->GetEntry(), {_waitHandle, 0}}, signalled);
      } catch (const Exception& exception) {
         LogDefault(Logger::kError,
                    "Handle %1 is no longer watched, since waiting for it fails: %2",
                    item->GetEntry().handle, static_cast<const Throwable*>(&exception));
         item->Cancel();
         found = true;
      }
   }
   if (!found) {
      Platform::Sleep(std::chrono::milliseconds(100));  // it is not about a handle, and may pass
   }
}

void PollContainer::Run() {
   while (true) {
      std::vector<WaitEntry> entries;
      const std::vector<Ref<PollableItem>> items = TakeSnapshot(entries);
      std::vector<int32_t> signalled;
      try {
         _control->WaitForHandles(entries, signalled);
      } catch (const Exception&) {
         DropBroken(items);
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
            items[position]->Fire();
         }
      }
   }
}

}  // namespace Tarvex::System
