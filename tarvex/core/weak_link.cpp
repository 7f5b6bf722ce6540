#include "tarvex/core/weak_link.h"

namespace Tarvex {

bool WeakLinkImpl::Resolve(Ref<Object>& out) {
   ObjectImpl* target;
   {
      const Platform::MutexLock lock(_mutex);
      target = _target;
      // The pin keeps the target alive until the proper reference below. A count of 0 or less
      // belongs to a target whose last reference has gone.
      if (target && target->_refCount.FetchAdd(1) <= 0) {
         target->_refCount.FetchSub(1);
         target = nullptr;
      }
   }
   if (!target) {
      out.Reset();
      return false;
   }
   Ref<Object> strong(target);
   target->_refCount.FetchSub(1);
   out = std::move(strong);
   return true;
}

bool WeakLinkImpl::IsExpired() const {
   return _target == nullptr;
}

WeakLinkableImplPrivate::~WeakLinkableImplPrivate() {
   Expire();
}

void WeakLinkableImplPrivate::Init(ObjectImpl* target) {
   _link = MakeRef<WeakLinkImpl>(target);
}

void WeakLinkableImplPrivate::GetLink(Ref<WeakLink>& out) const {
   out = _link;
}

bool WeakLinkableImplPrivate::HasLink(const WeakLink* link) const {
   return static_cast<const WeakLink*>(_link.Get()) == link;
}

bool WeakLinkableImplPrivate::WeakDecRef(const ObjectImpl* target) const {
   if (target->_refCount.FetchSub(1) != 1) {
      return false;
   }
   Expire();
   return true;
}

void WeakLinkableImplPrivate::Expire() const {
   if (_link) {
      const Platform::MutexLock lock(_link->_mutex);
      _link->_target = nullptr;
   }
}

}  // namespace Tarvex
