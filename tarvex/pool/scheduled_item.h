#pragma once

#include <functional>

#include "tarvex/core/work_queue.h"

namespace Tarvex::System {

// Holds the object that the owner of a scheduled item attaches to it.
class ScheduledItemMixin : public virtual ScheduledItem {
public:
   Object* GetRef() override { return _attached.Get(); }
   void SetRef(Object* object) override { _attached = Ref<Object>(object); }

protected:
   ~ScheduledItemMixin() = default;

private:
   Ref<Object> _attached;
};

// A scheduled item whose cancellation is a function.
class CancellableItem : public ObjectImpl, public ScheduledItemMixin {
public:
   explicit CancellableItem(std::function<bool()> cancel) : _cancel(std::move(cancel)) {}
   bool Cancel() override { return _cancel(); }

private:
   const std::function<bool()> _cancel;
};

}  // namespace Tarvex::System
