#pragma once

#include <cstddef>
#include <functional>
#include <new>
#include <type_traits>
#include <utility>

namespace Tarvex {

template <typename Signature>
class UniqueFunction;

// A callback that is moved, never copied, so it may hold what has one owner. Small ones cost no
// allocation. Calling an empty one is an error.
template <typename... Arguments>
class UniqueFunction<void(Arguments...)> {
public:
   UniqueFunction() = default;
   UniqueFunction(std::nullptr_t) {}
   template <typename Function>
   requires(!std::is_same_v<std::decay_t<Function>, UniqueFunction> &&
            std::is_invocable_v<std::decay_t<Function>&, Arguments...>)
         UniqueFunction(Function&& function) {
      using Held = std::decay_t<Function>;
      if constexpr (kFitsInside<Held>) {
         new (_storage) Held(std::forward<Function>(function));
         _operations = &kInside<Held>;
      } else {
         new (_storage) Held*(new Held(std::forward<Function>(function)));
         _operations = &kOutside<Held>;
      }
   }
   UniqueFunction(UniqueFunction&& other) noexcept { Take(other); }
   UniqueFunction& operator=(UniqueFunction&& other) noexcept {
      if (this != &other) {
         // What it holds may lead back here, so it goes when this one is whole again.
         const UniqueFunction old(std::move(*this));
         Take(other);
      }
      return *this;
   }
   ~UniqueFunction() {
      if (_operations) {
         _operations->destroy(_storage);
      }
   }

   explicit operator bool() const { return _operations != nullptr; }
   void operator()(Arguments... arguments) {
      if (!_operations) {
         throw std::bad_function_call();
      }
      _operations->call(_storage, std::forward<Arguments>(arguments)...);
   }

private:
   struct Operations {
      void (*call)(void* storage, Arguments&&... arguments);
      void (*move)(void* from, void* to);  // leaves nothing behind
      void (*destroy)(void* storage);
   };

   static constexpr size_t kSize = 5 * sizeof(void*);

   template <typename Held>
   static constexpr bool kFitsInside =
         sizeof(Held) <= kSize &&
         alignof(Held) <= alignof(void*) && std::is_nothrow_move_constructible_v<Held>;

   template <typename Held>
   static constexpr Operations kInside = {
         [](void* storage, Arguments&&... arguments) {
            (*static_cast<Held*>(storage))(std::forward<Arguments>(arguments)...);
         },
         [](void* from, void* to) {
            new (to) Held(std::move(*static_cast<Held*>(from)));
            static_cast<Held*>(from)->~Held();
         },
         [](void* storage) { static_cast<Held*>(storage)->~Held(); }};

   template <typename Held>
   static constexpr Operations kOutside = {
         [](void* storage, Arguments&&... arguments) {
            (**static_cast<Held**>(storage))(std::forward<Arguments>(arguments)...);
         },
         [](void* from, void* to) { new (to) Held*(*static_cast<Held**>(from)); },
         [](void* storage) { delete *static_cast<Held**>(storage); }};

   void Take(UniqueFunction& other) {
      _operations = std::exchange(other._operations, nullptr);
      if (_operations) {
         _operations->move(other._storage, _storage);
      }
   }

   const Operations* _operations = nullptr;
   alignas(void*) std::byte _storage[kSize];
};

}  // namespace Tarvex
