#pragma once

#include <functional>
#include <tuple>
#include <type_traits>
#include <utility>

namespace Tarvex {

// Fills the parameter places that a callback does not take.
struct Nil {};

namespace Detail {

template <typename Result, typename Kept, typename... Rest>
struct FunctorType;

template <typename Result, typename... Kept>
struct FunctorType<Result, std::tuple<Kept...>> {
   using Type = std::function<Result(Kept...)>;
};

template <typename Result, typename... Kept, typename Next, typename... Rest>
struct FunctorType<Result, std::tuple<Kept...>, Next, Rest...>
      : std::conditional_t<std::is_same_v<Next, Nil>,
                           FunctorType<Result, std::tuple<Kept...>, Rest...>,
                           FunctorType<Result, std::tuple<Kept..., Next>, Rest...>> {};

}  // namespace Detail

// The callback type of asynchronous operations: a value that is copied with what it holds.
template <typename Result, typename... Arguments>
using Functor = typename Detail::FunctorType<Result, std::tuple<>, Arguments...>::Type;

// Calls a function when the scope is left.
class ScopeGuard {
public:
   explicit ScopeGuard(std::function<void()> function) : _function(std::move(function)) {}
   ScopeGuard(const ScopeGuard&) = delete;
   ScopeGuard& operator=(const ScopeGuard&) = delete;
   ~ScopeGuard() noexcept(false) {
      if (_function) {
         _function();
      }
   }

private:
   std::function<void()> _function;
};

}  // namespace Tarvex
