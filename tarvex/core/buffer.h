#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tarvex/core/reader_writer.h"

namespace Tarvex::System {

// Memory that is filled from behind: ask for free space, write into it, commit what was written.
// Used by one thread at a time.
class TARVEX_API Buffer : public ObjectImpl {
public:
   // A copy of what the buffer holds.
   virtual void GetString(std::string& out);
   // What the buffer holds, valid until the next call; null when there is no storage. `length` may
   // be null.
   virtual const char* GetData(int32_t* length);
   // Null, with length 0, when there is no room.
   virtual char* GetFreeSpace(int32_t* length);
   // Marks `count` more bytes as written. InvalidArgumentException when there is no room for them.
   virtual void Commit(int32_t count);
   // Whether Commit calls code of the buffer's user.
   virtual bool CallsOut() const { return false; }

protected:
   explicit Buffer(int32_t size) : _buf(size > 0 ? size : 0) {}

   int32_t GetSize() const { return static_cast<int32_t>(_buf.size()); }
   const void* GetAddress() const { return _buf.empty() ? nullptr : _buf.data(); }

   std::vector<char> _buf;
   int32_t _bufPos = 0;  // the bytes before it hold data
};

// Keeps the first bytes: grows in steps of its first size, up to a maximum.
class TARVEX_API BasicBuffer : public Buffer {
public:
   BasicBuffer(int32_t initialSize, int32_t maxSize);
   char* GetFreeSpace(int32_t* length) override;
   std::string ToString() const override;

private:
   const int32_t _initialSize;
   const int32_t _maxSize;
};

// Keeps the last bytes.
class TARVEX_API CircularBuffer : public Buffer {
public:
   explicit CircularBuffer(int32_t size) : Buffer(size) {}
   void GetString(std::string& out) override;
   // Oldest byte first. The ring itself stays as it is, since a read into it may be pending.
   const char* GetData(int32_t* length) override;
   void Commit(int32_t count) override;
   std::string ToString() const override;

private:
   int64_t _bytesAccumulated = 0;
   std::string _ordered;
};

// Keeps everything; GetFreeSpace throws when that no longer fits.
class TARVEX_API InfiniteBuffer : public Buffer {
public:
   explicit InfiniteBuffer(int32_t increment) : Buffer(0), _bufIncrement(increment) {}
   char* GetFreeSpace(int32_t* length) override;
   std::string ToString() const override;

private:
   const int32_t _bufIncrement;
};

// Room to read what nobody wants.
class TARVEX_API ScratchBuffer : public Buffer {
public:
   explicit ScratchBuffer(int32_t size) : Buffer(size) {}
   const char* GetData(int32_t* length) override;
   void Commit(int32_t) override {}
   std::string ToString() const override;
};

// Passes each chunk on to a writer. A writer that throws gets no more.
class TARVEX_API WriterBuffer : public Buffer {
public:
   WriterBuffer(Writer* writer, int32_t size) : Buffer(size), _writer(writer) {}
   const char* GetData(int32_t* length) override;
   void Commit(int32_t count) override;
   bool CallsOut() const override { return true; }
   std::string ToString() const override { return "WriterBuffer"; }

private:
   Ref<Writer> _writer;
};

}  // namespace Tarvex::System
