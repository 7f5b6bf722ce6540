#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>
#include <string_view>

namespace Tarvex::Http {

// Bytes that have been read from a connection and not used yet: a head, the beginning of a body, or
// the next request. Has memory only from Prepare to Release.
class InputBuffer {
public:
   static constexpr size_t kCapacity = 20'480;

   std::string_view GetData() const { return {_data.get() + _begin, _end - _begin}; }
   bool IsEmpty() const { return _begin == _end; }
   void Consume(size_t count) { _begin += count; }

   // Room behind the data, which moves to the front for it.
   void Prepare() {
      if (!_data) {
         _data = std::make_unique_for_overwrite<char[]>(kCapacity);
      }
      if (_begin > 0) {
         memmove(_data.get(), _data.get() + _begin, _end - _begin);
         _end -= _begin;
         _begin = 0;
      }
   }
   char* GetRoom() { return _data.get() + _end; }
   size_t GetRoomSize() const { return kCapacity - _end; }
   void Add(size_t count) { _end += count; }

   // Copies out what is there.
   size_t Take(char* out, size_t length) {
      const size_t count = std::min(length, _end - _begin);
      if (count > 0) {
         memcpy(out, _data.get() + _begin, count);
      }
      _begin += count;
      return count;
   }

   void Release() {
      _data.reset();
      _begin = _end = 0;
   }

private:
   std::unique_ptr<char[]> _data;
   size_t _begin = 0;
   size_t _end = 0;
};

}  // namespace Tarvex::Http
