/*
 * Keeps the reference count of a weakly linkable object in its link, where only a positive count
 * lets Resolve make a new strong reference and a negative one marks the target as dying.
 */
#include "tarvex/core/weak_link.h"

namespace Tarvex {

bool WeakLinkImpl::Resolve(Ref<Object>& out) {
   int32_t references = _references.load(std::memory_order_relaxed);
   while (references > 0) {
      // Succeeds only if the count is still the one seen, so zero never becomes one here; a
      // failure reloads `references` for the next test.
      if (_references.compare_exchange_weak(references, references + 1)) {
         out = Ref<Object>::Adopt(_target);
         return true;
      }
   }
   out.Reset();
   return false;
}

bool WeakLinkImpl::IsExpired() const {
   return _references < 0;
}

WeakLinkableImplPrivate::~WeakLinkableImplPrivate() {
   Expire();
}

// Takes over the references that constructors of the target's bases have given out.
void WeakLinkableImplPrivate::Init(ObjectImpl* target) {
   _link = MakeRef<WeakLinkImpl>(target);
   _link->_references = target->_refCount.Read();
}

void WeakLinkableImplPrivate::GetLink(Ref<WeakLink>& out) const {
   out = _link;
}

bool WeakLinkableImplPrivate::HasLink(const WeakLink* link) const {
   return static_cast<const WeakLink*>(_link.Get()) == link;
}

int32_t WeakLinkableImplPrivate::GetRefCount() const {
   const int32_t count = _link->_references;
   // References taken while dying count up from kDying: kDying + 2 is reported as 2.
   return count < 0 ? count - ObjectImpl::kDying : count;
}

void WeakLinkableImplPrivate::OnFirstIncRef() const {
   ObjectImpl* const target = _link->_target;
   try {
      target->FirstIncRef();
   } catch (...) {
      Expire();
      target->_refCount.Write(ObjectImpl::kDying);
      // This object is a member of the target, so nothing of it may be used after the delete.
      delete target;
      throw;
   }
}

void WeakLinkableImplPrivate::Expire() const {
   if (_link && _link->_references >= 0) {
      _link->_references = ObjectImpl::kDying;
   }
}

}  // namespace Tarvex
