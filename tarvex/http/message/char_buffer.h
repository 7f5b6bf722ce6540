#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>

#include "tarvex/core/stream.h"

namespace Tarvex::Http {

// Bytes that are collected behind a reserve, into which a head can be put at the end. Append, Flip,
// then read; afterwards Compact keeps what has not been read and Clear forgets all. Positions count
// from the start of the storage; data is read from `Position` to `Limit`. One owner at a time, who
// leaves the buffer alone while an AsyncWrite is under way.
class TARVEX_API CharBuffer : public virtual Object {
public:
   using Sink = std::function<void(const char*, int)>;
   // Null for success; the stream may be null.
   using Completion = System::WriteCallback;
   // Starts to write all of the bytes and completes once.
   using AsyncWriter = std::function<void(const char*, int, const Completion&)>;

   virtual uint64_t Capacity() const = 0;
   virtual uint64_t PrependReserve() const = 0;
   virtual uint64_t Position() const = 0;
   virtual uint64_t PrependPosition() const = 0;
   virtual uint64_t Limit() const = 0;
   virtual void Clear() = 0;
   virtual void Flip() = 0;
   virtual void Compact() = 0;
   // Answer how many bytes they took. When the room in front is too small, the first bytes count.
   virtual uint64_t Append(const char* data, uint64_t length) = 0;
   virtual uint64_t Prepend(const char* data, uint64_t length) = 0;
   virtual uint64_t Get(char* out, uint64_t length) = 0;
   // Hand over all that can be read.
   virtual void Write(const Sink& sink) = 0;
   // The callback runs once, on a pool thread and never inside this call.
   virtual void AsyncWrite(const AsyncWriter& writer, const Completion& callback) = 0;
};

// The positions, which are the same for every storage.
class TARVEX_API CharBufferBase : public ObjectImpl, public virtual CharBuffer {
public:
   uint64_t PrependReserve() const override { return _prependReserve; }
   uint64_t Position() const override { return _position; }
   uint64_t PrependPosition() const override { return _prependPosition; }
   uint64_t Limit() const override { return _limit; }
   void Clear() override;
   void Flip() override;
   uint64_t Prepend(const char* data, uint64_t length) override;
   uint64_t Get(char* out, uint64_t length) override;

protected:
   explicit CharBufferBase(uint64_t prependReserve) : _prependReserve(prependReserve) {}

   // The bytes from `position` on that lie side by side, at most `length`.
   struct Piece {
      char* data;
      uint64_t length;
   };
   virtual Piece PieceAt(uint64_t position, uint64_t length) const = 0;

   void CopyIn(uint64_t position, const char* data, uint64_t length);
   // Continues to append behind what has not been read.
   void EndCompact();
   // Calls back, through the pool when the caller of AsyncWrite is still on the stack.
   void Finish(Exception* exception, bool post);

   const uint64_t _prependReserve;
   uint64_t _position = 0;
   uint64_t _prependPosition = 0;
   uint64_t _limit = 0;
   Completion _callback;  // of the write under way; it may hold what holds this buffer
};

// Grows without bound in chunks of one size and never moves what it holds.
class TARVEX_API DynamicCharBuffer : public CharBufferBase {
public:
   // Throws InvalidArgumentException for size 0 and for a reserve beyond the size.
   DynamicCharBuffer(uint64_t allocationSize, uint64_t prependReserve);

   uint64_t Capacity() const override { return _allocationSize * _chunks.size(); }
   void Clear() override;
   void Compact() override;
   uint64_t Append(const char* data, uint64_t length) override;
   // One call for each chunk, none without data.
   void Write(const Sink& sink) override;
   void AsyncWrite(const AsyncWriter& writer, const Completion& callback) override;

private:
   Piece PieceAt(uint64_t position, uint64_t length) const override;
   Piece NextPiece() const { return PieceAt(_position, _limit - _position); }
   void AddChunk();
   void WriteNextPiece(bool first);
   void OnPieceWritten(Exception* exception);

   const uint64_t _allocationSize;
   std::deque<std::unique_ptr<char[]>> _chunks;
   AsyncWriter _writer;
};

// Has room for a fixed number of bytes.
class TARVEX_API FixedCharBuffer : public CharBufferBase {
public:
   // Throws InvalidArgumentException for a reserve beyond the capacity.
   FixedCharBuffer(uint64_t capacity, uint64_t prependReserve);

   uint64_t Capacity() const override { return _capacity; }
   void Compact() override;
   uint64_t Append(const char* data, uint64_t length) override;
   // One call with everything, also when that is nothing.
   void Write(const Sink& sink) override;
   void AsyncWrite(const AsyncWriter& writer, const Completion& callback) override;

private:
   Piece PieceAt(uint64_t position, uint64_t length) const override;

   const uint64_t _capacity;
   std::unique_ptr<char[]> _data;
};

}  // namespace Tarvex::Http
