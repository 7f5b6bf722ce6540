#include <cstring>
#include <memory>

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/reader_writer.h"

namespace Tarvex {

namespace {

// Stands behind the newest text; what follows it, up to the first zero byte, is the oldest. Written
// with its zeros, so that a reader of a memory dump finds the seam.
constexpr char kMarker[13] = "**********\0\0";

// The ring is followed by room for a marker that begins at its very end.
class RingBufferWriterImpl : public System::LockableObjectImpl, public virtual RingBufferWriter {
public:
   explicit RingBufferWriterImpl(int32_t size)
         : _ring(std::make_unique<char[]>(size + sizeof kMarker)), _size(size) {}

   void Write(const char* data, int32_t length) override {
      if (length > _size) {
         throw NotSupportedException();
      }
      const int32_t room = _size - _position;
      if (length > room) {
         memcpy(&_ring[_position], data, room);
         memset(&_ring[_size], 0, sizeof kMarker);
         data += room;
         length -= room;
         _position = 0;
      }
      memcpy(&_ring[_position], data, length);
      _position += length;
      memcpy(&_ring[_position], kMarker, sizeof kMarker);
   }

   void Close() override { Reset(); }
   void Reset() override { _position = 0; }
   char* GetWritePosition() override { return &_ring[_position]; }
   char* GetBuffer() override { return _ring.get(); }

protected:
   std::unique_ptr<char[]> _ring;
   int32_t _position = 0;
   const int32_t _size;
};

class RingStringWriter : public RingBufferWriterImpl {
public:
   using RingBufferWriterImpl::RingBufferWriterImpl;

   std::string ToString() const override {
      std::string text;
      const int32_t older = _position + static_cast<int32_t>(sizeof kMarker);
      if (older < _size) {
         text.assign(&_ring[older], strnlen(&_ring[older], _size - older));
      }
      text.append(_ring.get(), _position);
      return text;
   }
};

}  // namespace

void CreateRingBufferWriter(int32_t size, Ref<RingBufferWriter>& out) {
   out = new RingBufferWriterImpl(size);
}

void CreateRingStringWriter(int32_t size, Ref<RingBufferWriter>& out) {
   out = new RingStringWriter(size);
}

}  // namespace Tarvex
