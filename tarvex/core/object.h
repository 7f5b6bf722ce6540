#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <type_traits>
#include <utility>

#include "tarvex/api.h"
#include "tarvex/core/atomic.h"

namespace Tarvex {

// The root of every interface. Always inherited virtually, so that a class may implement several
// interfaces and still be one object. Objects are held by Ref; any thread may take and release
// references.
class TARVEX_API Object {
public:
   virtual void IncRef() const = 0;
   // The release of the last reference destroys the object.
   virtual void DecRef() const = 0;
   // A text for logs and messages.
   virtual std::string ToString() const = 0;
   virtual int32_t GetRefCount() const = 0;

protected:
   Object() = default;
   Object(const Object&) = default;
   Object& operator=(const Object&) = default;
   ~Object() = default;
};

// The reference count behind every object; an object has exactly one ObjectImpl part. A new object
// has count 0 and lives until a Ref has taken and released a reference, so put it into a Ref at
// once, and make no Ref to `this` in a constructor.
class TARVEX_API ObjectImpl : public virtual Object {
public:
   ObjectImpl() = default;
   // A copy is an object of its own: it starts without references.
   ObjectImpl(const ObjectImpl&) : ObjectImpl() {}
   ObjectImpl& operator=(const ObjectImpl&) { return *this; }

   void IncRef() const override {
      if (_refCount.FetchAdd(1) == 0) [[unlikely]] {
         OnFirstIncRef();
      }
   }
   void DecRef() const override {
      if (_refCount.FetchSub(1) == 1) [[unlikely]] {
         Destroy();
      }
   }
   std::string ToString() const override;
   int32_t GetRefCount() const override;

protected:
   virtual ~ObjectImpl() = default;
   // Runs when the count goes from 0 to 1. If it throws, the object is destroyed and the exception
   // reaches the caller of IncRef.
   virtual void FirstIncRef() {}
   // Runs when the last reference has gone, before the object is destroyed. References taken here
   // must be released here.
   virtual void FinalDecRef() {}

   // Calls FinalDecRef and destroys the object. Only for a DecRef that took the count to 0.
   void Destroy() const;

private:
   friend class WeakLinkableImplPrivate;

   // What the count of a dying object starts from: a reference that its last hooks take and release
   // again does not bring it to 0 a second time.
   static constexpr int32_t kDying = -(1 << 30);

   void OnFirstIncRef() const;

   mutable Atomic<int32_t> _refCount;
};

// Owns one reference on an object, or holds nothing.
template <typename T>
class Ref {
public:
   Ref() = default;
   Ref(std::nullptr_t) {}
   Ref(T* object) : _object(object) {
      if (_object) {
         _object->IncRef();
      }
   }
   Ref(const Ref& other) : Ref(other._object) {}
   Ref(Ref&& other) noexcept : _object(std::exchange(other._object, nullptr)) {}
   template <typename U>
   requires std::is_convertible_v<U*, T*> Ref(const Ref<U>& other)
         : Ref(static_cast<T*>(other.Get())) {}
   ~Ref() {
      if (_object) {
         _object->DecRef();
      }
   }

   // The old object is released last, so that assigning what only the old object keeps alive is
   // safe.
   Ref& operator=(Ref other) noexcept {
      std::swap(_object, other._object);
      return *this;
   }

   // Takes over a reference that the caller has.
   static Ref Adopt(T* object) {
      Ref ref;
      ref._object = object;
      return ref;
   }

   T* Get() const { return _object; }
   T* operator->() const { return _object; }
   T& operator*() const { return *_object; }
   explicit operator bool() const { return _object != nullptr; }
   void Reset() { Ref().Swap(*this); }
   void Swap(Ref& other) noexcept { std::swap(_object, other._object); }

   template <typename U>
   bool operator==(const Ref<U>& other) const {
      return _object == other.Get();
   }
   bool operator==(const T* object) const { return _object == object; }
   bool operator==(std::nullptr_t) const { return _object == nullptr; }
   bool operator<(const Ref& other) const { return std::less<T*>()(_object, other._object); }

private:
   T* _object = nullptr;
};

// Makes an object and the first reference on it.
template <typename T, typename... Arguments>
Ref<T> MakeRef(Arguments&&... arguments) {
   return Ref<T>(new T(std::forward<Arguments>(arguments)...));
}

// A Ref in static storage that any thread may read and replace.
template <typename T>
class StaticAtomicRef {
public:
   constexpr StaticAtomicRef() = default;
   StaticAtomicRef(const StaticAtomicRef&) = delete;
   StaticAtomicRef& operator=(const StaticAtomicRef&) = delete;

   Ref<T> Read() const {
      Stripe stripe(this);
      return Ref<T>(_object);
   }
   void Write(Ref<T> object) { Exchange(object.Get()); }
   // Stores the object only when the slot is empty, and tells whether it did.
   bool SetIfEmpty(T* object) {
      Ref<T> kept(object);
      Stripe stripe(this);
      if (_object) {
         return false;
      }
      _object = object;
      if (_object) {
         _object->IncRef();
      }
      return true;
   }

private:
   struct Stripe {
      explicit Stripe(const void* address) : _stripe(AtomicGuard::Lock(address)) {}
      ~Stripe() { AtomicGuard::Unlock(_stripe); }
      void* _stripe;
   };

   void Exchange(T* object) {
      if (object) {
         object->IncRef();
      }
      T* old;
      {
         Stripe stripe(this);
         old = std::exchange(_object, object);
      }
      if (old) {
         old->DecRef();
      }
   }

   T* _object = nullptr;
};

}  // namespace Tarvex
