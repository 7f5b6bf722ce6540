#pragma once

#include "tarvex/core/object.h"

namespace Tarvex {

// A weak reference to an object: it does not keep the object alive, and resolves to nothing once
// the last strong reference has gone. The target owns its link; so does everyone who holds it. Safe
// to call from any thread.
class TARVEX_API WeakLink : public virtual Object {
public:
   // Takes a reference on the target if it still lives. Returns false, with `out` empty, otherwise.
   virtual bool Resolve(Ref<Object>& out) = 0;
   virtual bool IsExpired() const = 0;
};

// An object that hands out a weak link to itself.
class TARVEX_API WeakLinkable : public virtual Object {
public:
   virtual void GetLink(Ref<WeakLink>& out) = 0;
   virtual bool HasLink(const WeakLink* link) const = 0;
};

// Counts the references on its target in the target's place, since it outlives it: so a reference
// can be taken in one step, without a lock that keeps the target from going meanwhile.
class TARVEX_API WeakLinkImpl : public ObjectImpl, public virtual WeakLink {
public:
   explicit WeakLinkImpl(ObjectImpl* target) : _target(target) {}

   bool Resolve(Ref<Object>& out) override;
   bool IsExpired() const override;

private:
   friend class WeakLinkableImplPrivate;

   std::atomic<int32_t> _references{0};  // negative once the target is dying
   ObjectImpl* const _target;
};

// The member that gives an object its weak link.
class TARVEX_API WeakLinkableImplPrivate {
public:
   WeakLinkableImplPrivate() = default;
   WeakLinkableImplPrivate(const WeakLinkableImplPrivate&) = delete;
   WeakLinkableImplPrivate& operator=(const WeakLinkableImplPrivate&) = delete;
   ~WeakLinkableImplPrivate();

   void Init(ObjectImpl* target);
   void GetLink(Ref<WeakLink>& out) const;
   bool HasLink(const WeakLink* link) const;

   void IncRef() const {
      if (_link->_references.fetch_add(1) == 0) [[unlikely]] {
         OnFirstIncRef();
      }
   }
   // Returns true when the reference was the last: the link has expired then, and the caller
   // destroys the target.
   bool WeakDecRef() const {
      if (_link->_references.fetch_sub(1) != 1) {
         return false;
      }
      Expire();
      return true;
   }
   int32_t GetRefCount() const;
   // Also for a target that is destroyed without a last release.
   void Expire() const;

private:
   void OnFirstIncRef() const;

   Ref<WeakLinkImpl> _link;
};

// Adds weak links to an implementation base (ObjectImpl or one derived from it).
template <typename Base>
class WeakLinkableImpl : public Base, public virtual WeakLinkable {
public:
   template <typename... Arguments>
   explicit WeakLinkableImpl(Arguments&&... arguments)
         : Base(std::forward<Arguments>(arguments)...) {
      _weak.Init(this);
   }

   void IncRef() const override { _weak.IncRef(); }
   void DecRef() const override {
      if (_weak.WeakDecRef()) {
         this->Destroy();
      }
   }
   int32_t GetRefCount() const override { return _weak.GetRefCount(); }
   void GetLink(Ref<WeakLink>& out) override { _weak.GetLink(out); }
   bool HasLink(const WeakLink* link) const override { return _weak.HasLink(link); }

protected:
   // Also reached when the first reference fails, so that nobody resolves to freed memory.
   ~WeakLinkableImpl() override { _weak.Expire(); }

private:
   WeakLinkableImplPrivate _weak;
};

}  // namespace Tarvex
