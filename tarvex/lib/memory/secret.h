#pragma once

#include <cstring>
#include <memory>
#include <string>
#include <vector>

// Overwrites a text that held a secret when the scope ends. The text must have had its full room
// from the start: what it outgrew is not overwritten.
class SecretWiper {
public:
   explicit SecretWiper(std::string& text) : _text(text) {}
   ~SecretWiper() { explicit_bzero(_text.data(), _text.capacity()); }
   SecretWiper(const SecretWiper&) = delete;
   SecretWiper& operator=(const SecretWiper&) = delete;

private:
   std::string& _text;
};

// Overwrites what it frees.
template <typename T>
struct WipingAllocator : std::allocator<T> {
   WipingAllocator() = default;
   template <typename U>
   WipingAllocator(const WipingAllocator<U>&) {}

   void deallocate(T* memory, size_t count) {
      explicit_bzero(memory, count * sizeof(T));
      std::allocator<T>::deallocate(memory, count);
   }
   template <typename U>
   struct rebind {
      using other = WipingAllocator<U>;
   };
};

// Bytes that leave no trace in memory, also when they outgrow their room.
using SecretBytes = std::vector<unsigned char, WipingAllocator<unsigned char>>;
