#include "tarvex/http/message/char_buffer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "tarvex/core/process_pool.h"

namespace Tarvex::Http {

void CharBufferBase::Clear() {
   _position = _prependPosition = _prependReserve;
   _limit = Capacity();
}

void CharBufferBase::Flip() {
   _limit = _position;
   _position = _prependPosition;
}

uint64_t CharBufferBase::Prepend(const char* data, uint64_t length) {
   const uint64_t count = std::min(length, _prependPosition);
   _prependPosition -= count;
   CopyIn(_prependPosition, data, count);
   return count;
}

uint64_t CharBufferBase::Get(char* out, uint64_t length) {
   const uint64_t count = std::min(length, _limit - _position);
   for (uint64_t done = 0; done < count;) {
      const Piece piece = PieceAt(_position, count - done);
      memcpy(out + done, piece.data, piece.length);
      done += piece.length;
      _position += piece.length;
   }
   _prependPosition = _position;
   return count;
}

void CharBufferBase::CopyIn(uint64_t position, const char* data, uint64_t length) {
   while (length > 0) {
      const Piece piece = PieceAt(position, length);
      memcpy(piece.data, data, piece.length);
      position += piece.length;
      data += piece.length;
      length -= piece.length;
   }
}

void CharBufferBase::EndCompact() {
   _prependPosition = _position;
   _position = _limit;
   _limit = Capacity();
}

void CharBufferBase::Finish(Exception* exception, bool post) {
   const Completion callback = std::exchange(_callback, nullptr);
   System::ThreadPool* const pool = post ? System::GetProcessPool() : nullptr;
   if (!pool) {
      callback(nullptr, exception);
      return;
   }
   pool->PostCompletion(exception ? exception->Clone() : nullptr, 0,
                        [callback, kept = Ref<CharBufferBase>(this)](Exception* result, int32_t) {
                           callback(nullptr, result);
                        });
}

DynamicCharBuffer::DynamicCharBuffer(uint64_t allocationSize, uint64_t prependReserve)
      : CharBufferBase(prependReserve), _allocationSize(allocationSize) {
   if (prependReserve > allocationSize) {
      throw InvalidArgumentException("Prepend reserve exceeds allocation size");
   }
   if (allocationSize == 0) {
      throw InvalidArgumentException("Allocation size must be non-zero");
   }
   AddChunk();
   CharBufferBase::Clear();
}

void DynamicCharBuffer::Clear() {
   _chunks.resize(1);
   CharBufferBase::Clear();
}

void DynamicCharBuffer::Compact() {
   // The reserve has to fit in front of what has not been read.
   while (_position > _allocationSize && _position >= _allocationSize + _prependReserve) {
      _chunks.pop_front();
      _position -= _allocationSize;
      _limit -= _allocationSize;
   }
   EndCompact();
}

uint64_t DynamicCharBuffer::Append(const char* data, uint64_t length) {
   while (_position + length > _limit) {
      AddChunk();
      _limit = Capacity();
   }
   CopyIn(_position, data, length);
   _position += length;
   return length;
}

void DynamicCharBuffer::Write(const Sink& sink) {
   while (_position < _limit) {
      const Piece piece = NextPiece();
      sink(piece.data, static_cast<int>(piece.length));
      _position += piece.length;
   }
   _prependPosition = _position;
}

void DynamicCharBuffer::AsyncWrite(const AsyncWriter& writer, const Completion& callback) {
   _writer = writer;
   _callback = callback;
   WriteNextPiece(true);
}

CharBufferBase::Piece DynamicCharBuffer::PieceAt(uint64_t position, uint64_t length) const {
   const uint64_t offset = position % _allocationSize;
   return {_chunks[position / _allocationSize].get() + offset,
           std::min(length, _allocationSize - offset)};
}

void DynamicCharBuffer::AddChunk() {
   _chunks.push_back(std::make_unique_for_overwrite<char[]>(_allocationSize));
}

void DynamicCharBuffer::WriteNextPiece(bool first) {
   if (_position >= _limit) {
      _prependPosition = _position;
      _writer = nullptr;
      Finish(nullptr, first);
      return;
   }
   const Piece piece = NextPiece();
   try {
      _writer(piece.data, static_cast<int>(piece.length),
              [self = Ref<DynamicCharBuffer>(this)](System::Stream*, Exception* exception) {
                 self->OnPieceWritten(exception);
              });
   } catch (Exception& exception) {
      _writer = nullptr;
      Finish(&exception, first);
   }
}

void DynamicCharBuffer::OnPieceWritten(Exception* exception) {
   if (exception) {
      _writer = nullptr;
      Finish(exception, false);
      return;
   }
   _position += NextPiece().length;
   WriteNextPiece(false);
}

FixedCharBuffer::FixedCharBuffer(uint64_t capacity, uint64_t prependReserve)
      : CharBufferBase(prependReserve),
        _capacity(capacity),
        _data(std::make_unique_for_overwrite<char[]>(capacity)) {
   if (prependReserve > capacity) {
      throw InvalidArgumentException("Prepend reserve exceeds capacity");
   }
   Clear();
}

void FixedCharBuffer::Compact() {
   if (_position > _prependReserve) {
      memmove(_data.get() + _prependReserve, _data.get() + _position, _limit - _position);
      _limit -= _position - _prependReserve;
      _position = _prependReserve;
   }
   EndCompact();
}

uint64_t FixedCharBuffer::Append(const char* data, uint64_t length) {
   const uint64_t count = std::min(length, _capacity - _position);
   CopyIn(_position, data, count);
   _position += count;
   return count;
}

void FixedCharBuffer::Write(const Sink& sink) {
   sink(_data.get() + _position, static_cast<int>(_limit - _position));
   _position = _prependPosition = _limit;
}

void FixedCharBuffer::AsyncWrite(const AsyncWriter& writer, const Completion& callback) {
   _callback = callback;
   try {
      writer(_data.get() + _position, static_cast<int>(_limit - _position),
             [self = Ref<FixedCharBuffer>(this)](System::Stream*, Exception* exception) {
                if (!exception) {
                   self->_position = self->_prependPosition = self->_limit;
                }
                self->Finish(exception, false);
             });
   } catch (Exception& exception) {
      Finish(&exception, true);
   }
}

CharBufferBase::Piece FixedCharBuffer::PieceAt(uint64_t position, uint64_t length) const {
   return {_data.get() + position, length};
}

}  // namespace Tarvex::Http
