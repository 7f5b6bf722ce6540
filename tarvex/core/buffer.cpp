/*
 * Collects incoming bytes and keeps the first, the last, all or none of them, or passes them to a
 * writer. The caller repeats GetFreeSpace, a write into that space, and Commit; `_bufPos` marks
 * where the free part starts. Growth happens in GetFreeSpace and may move the storage, so pointers
 * from before that call no longer hold.
 */
#include "tarvex/core/buffer.h"

#include <algorithm>
#include <limits>

#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"

namespace Tarvex::System {

namespace {

void SetLength(int32_t* out, int32_t length) {
   if (out) {
      *out = length;
   }
}

// An address as the text forms show it.
PrintFormatter Address(const void* address) {
   return PrintFormatter(reinterpret_cast<uint64_t>(address), "%I64x");
}

}  // namespace

void Buffer::GetString(std::string& out) {
   int32_t length = 0;
   const char* data = GetData(&length);
   out.assign(data ? data : "", data ? length : 0);
}

const char* Buffer::GetData(int32_t* length) {
   SetLength(length, _bufPos);
   return _buf.empty() ? nullptr : _buf.data();
}

char* Buffer::GetFreeSpace(int32_t* length) {
   const int32_t free = GetSize() - _bufPos;
   SetLength(length, free);
   return free == 0 ? nullptr : _buf.data() + _bufPos;
}

void Buffer::Commit(int32_t count) {
   if (count < 0 || count > GetSize() - _bufPos) {
      throw InvalidArgumentException();
   }
   _bufPos += count;
}

BasicBuffer::BasicBuffer(int32_t initialSize, int32_t maxSize)
      : Buffer(initialSize), _initialSize(std::max(initialSize, 0)), _maxSize(maxSize) {}

char* BasicBuffer::GetFreeSpace(int32_t* length) {
   // Grows only once full, with the last step cut to the maximum: 4 and 10 give sizes 4, 8, 10,
   // and then null. An initial size of 0 never grows.
   if (_bufPos == GetSize() && _bufPos < _maxSize) {
      _buf.resize(_buf.size() + std::min(_initialSize, _maxSize - _bufPos));
   }
   return Buffer::GetFreeSpace(length);
}

std::string BasicBuffer::ToString() const {
   return ASPrint("BasicBuffer(_buf=%1, _bufSize=%2, _bufPos=%3)\n", Address(GetAddress()),
                  GetSize(), _bufPos);
}

void CircularBuffer::GetString(std::string& out) {
   const auto newest = _buf.begin() + _bufPos;
   out.clear();
   // Once the ring has filled, its oldest byte lies at `_bufPos`. With size 4, "abcd" and then
   // "ef" leave "efcd" and position 2, read as "cd" plus "ef". Before that, the tail holds nothing
   // committed and is left out.
   if (_bytesAccumulated >= GetSize()) {
      out.append(newest, _buf.end());
   }
   out.append(_buf.begin(), newest);
}

const char* CircularBuffer::GetData(int32_t* length) {
   GetString(_ordered);
   SetLength(length, static_cast<int32_t>(_ordered.size()));
   return _buf.empty() ? nullptr : _ordered.data();
}

void CircularBuffer::Commit(int32_t count) {
   Buffer::Commit(count);
   _bytesAccumulated += count;
   // The base refuses a count beyond the end of the storage, so a commit can reach the end but not
   // cross it.
   if (_bufPos == GetSize()) {
      _bufPos = 0;
   }
}

std::string CircularBuffer::ToString() const {
   return ASPrint("CircularBuffer(_buf=%1, _bufSize=%2, _bufPos=%3, _bytesAccumulated=%4)\n",
                  Address(GetAddress()), GetSize(), _bufPos, _bytesAccumulated);
}

char* InfiniteBuffer::GetFreeSpace(int32_t* length) {
   if (_bufPos == GetSize()) {
      // Subtracting keeps the check itself from overflowing, and throwing before the resize leaves
      // the stored data as it was.
      if (_bufIncrement > std::numeric_limits<int32_t>::max() - GetSize()) {
         throw NotSupportedException("A buffer holds no more than 2 GB");
      }
      _buf.resize(_buf.size() + _bufIncrement);
   }
   return Buffer::GetFreeSpace(length);
}

std::string InfiniteBuffer::ToString() const {
   return ASPrint("InfiniteBuffer(_buf=%1, _bufSize=%2, _bufPos=%3, _bufIncrement=%4)\n",
                  Address(GetAddress()), GetSize(), _bufPos, _bufIncrement);
}

const char* ScratchBuffer::GetData(int32_t* length) {
   SetLength(length, 0);
   return nullptr;
}

std::string ScratchBuffer::ToString() const {
   return ASPrint("ScratchBuffer(_buf=%1, _bufSize=%2)\n", Address(GetAddress()), GetSize());
}

const char* WriterBuffer::GetData(int32_t* length) {
   SetLength(length, 0);
   return nullptr;
}

void WriterBuffer::Commit(int32_t count) {
   // `_bufPos` stays 0 here, so each chunk may fill the whole storage and overwrites the one
   // before.
   if (count < 0 || count > GetSize()) {
      throw InvalidArgumentException();
   }
   if (!_writer) {
      return;
   }
   try {
      _writer->Write(_buf.data(), count);
   } catch (const Exception& exception) {
      Service::LogDefault(Service::Logger::kError, "WriterBuffer Write failed. Exception: %1",
                          static_cast<const Throwable*>(&exception));
      // Without a writer, later commits with a valid count return quietly, so whoever fills the
      // buffer can carry on.
      _writer.Reset();
   }
}

}  // namespace Tarvex::System
