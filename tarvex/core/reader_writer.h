#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/object.h"

namespace Tarvex {

// Where bytes and text go. One thread at a time, unless an implementation says otherwise.
class TARVEX_API Writer : public virtual Object {
public:
   virtual void Write(const char* data, int32_t length) = 0;
   virtual void Close() = 0;
   virtual void Flush() {}
};

// Where bytes come from.
class TARVEX_API Reader : public virtual Object {
public:
   // Returns the number of bytes placed, at most `length`; 0 when nothing is there now; -1 at the
   // end.
   virtual int32_t Read(char* buffer, int32_t length) = 0;
   virtual void Close() = 0;
};

class TARVEX_API StringReader : public virtual Reader {
public:
   // Starts anew over a copy of the text.
   virtual void SetString(const std::string& text) = 0;
};

// Close empties it.
class TARVEX_API StringWriter : public virtual Writer {
public:
   virtual void Clear() = 0;
   virtual int32_t GetLength() const = 0;
   virtual const std::string& GetString() const = 0;
   virtual void Reserve(size_t size) = 0;
};

class TARVEX_API BufferedReader : public virtual Reader {
public:
   // Takes one line without its end (LF, CR or CR LF). False when the input is exhausted.
   virtual bool ReadLine(std::string& line) = 0;
};

// What it holds is lost without Flush, or Close, which also closes the destination.
class TARVEX_API BufferedWriter : public virtual Writer {};

// Keeps the newest text in a fixed amount of memory.
class TARVEX_API RingBufferWriter : public virtual Writer {
public:
   virtual void Reset() = 0;
   virtual char* GetWritePosition() = 0;
   virtual char* GetBuffer() = 0;
};

// Is written first and read afterwards; the first read ends the writing for good.
class TARVEX_API WriteReadBuffer : public virtual Writer, public virtual Reader {
public:
   virtual int32_t GetLength() const = 0;
   // Reads from the start again.
   virtual void Rewind() = 0;
   void Close() override = 0;
};

// Discards everything.
class TARVEX_API NullWriter : public ObjectImpl, public virtual Writer {
public:
   void Write(const char*, int32_t) override {}
   void Close() override {}
};

// Counts the bytes and discards them.
class TARVEX_API CountingWriter : public ObjectImpl, public virtual Writer {
public:
   void Write(const char*, int32_t length) override { _count += length; }
   void Close() override {}
   virtual uint64_t GetCount() const { return _count; }

private:
   uint64_t _count = 0;
};

TARVEX_API void CreateStringReader(const std::string& text, Ref<StringReader>& out);
TARVEX_API Ref<StringWriter> CreateStringWriter();
// A size below 1 means 1024.
TARVEX_API void CreateBufferedReader(Reader* source, int32_t size, Ref<BufferedReader>& out);
// With size 0 every write goes straight through.
TARVEX_API void CreateBufferedWriter(int32_t size, Writer* destination, Ref<BufferedWriter>& out);
// Writes to both; to the one that is given when the other is null.
TARVEX_API void CreateDoubleWriter(Writer* first, Writer* second, Ref<Writer>& out);
TARVEX_API void CreateRingBufferWriter(int32_t size, Ref<RingBufferWriter>& out);
// A ring whose text form is what it holds, oldest first.
TARVEX_API void CreateRingStringWriter(int32_t size, Ref<RingBufferWriter>& out);
TARVEX_API void CreateWriteReadBuffer(Ref<WriteReadBuffer>& out);

}  // namespace Tarvex
