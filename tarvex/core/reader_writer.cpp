/*
 * Implements readers and writers that keep text in memory, buffer another reader or writer, or
 * pass output on to two writers. The classes are local to this file, and the functions at its end
 * create them and hand them out as interfaces. The buffering and doubling classes hold references
 * to what they wrap, and closing them closes it too. None of the methods takes a lock, so an
 * object shared between threads needs outside ordering.
 */
#include "tarvex/core/reader_writer.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"

namespace Tarvex {

namespace {

class StringReaderImpl : public ObjectImpl, public virtual StringReader {
public:
   explicit StringReaderImpl(const std::string& text) : _text(text) {}

   void SetString(const std::string& text) override {
      _text = text;
      _position = 0;
   }

   int32_t Read(char* buffer, int32_t length) override {
      // Tested before the length, so an empty text gives -1 on the first read, even for a length
      // of 0. A text of 5 bytes read 3 at a time returns 3, 2 and then -1.
      if (_position == _text.size()) {
         return -1;
      }
      // A negative length has to become 0 first; converted to size_t, it would turn into a huge
      // number and copy the whole rest.
      const size_t count = std::min<size_t>(std::max(length, 0), _text.size() - _position);
      memcpy(buffer, _text.data() + _position, count);
      _position += count;
      return static_cast<int32_t>(count);
   }

   void Close() override {}

private:
   std::string _text;
   size_t _position = 0;
};

class StringWriterImpl : public ObjectImpl, public virtual StringWriter {
public:
   std::string ToString() const override { return _text; }
   void Write(const char* data, int32_t length) override {
      // Each growth copies the text into fresh memory. A text of some megabytes grows by more than
      // a string would by itself; what it does not fill costs only addresses.
      constexpr size_t kMegabyte = 1 << 20;
      // The capacity quadruples from 1 up to 64 megabytes: a full text of 1 megabyte goes to 4,
      // then 16, then 64. Below and above that range, append decides the growth. If four times the
      // capacity is still too small for the new data, append enlarges it again.
      const size_t capacity = _text.capacity();
      if (_text.size() + length > capacity && capacity >= kMegabyte && capacity < 64 * kMegabyte) {
         _text.reserve(4 * capacity);
      }
      _text.append(data, length);
   }
   void Close() override { Clear(); }
   // Gives the memory back, too.
   void Clear() override { std::string().swap(_text); }
   int32_t GetLength() const override { return static_cast<int32_t>(_text.size()); }
   // Returns the text itself, not a copy: a later Write, Clear or Reserve changes it or may move
   // its memory.
   const std::string& GetString() const override { return _text; }
   void Reserve(size_t size) override {
      if (size > _text.capacity()) {
         _text.reserve(size);
      }
   }

private:
   std::string _text;
};

// The unread bytes are those of the buffer from _next up to _end; when the two are equal, Fill has
// to fetch more.
class BufferedReaderImpl : public System::LockableObjectImpl, public virtual BufferedReader {
public:
   BufferedReaderImpl(Reader* source, int32_t size) : _source(source), _buffer(size) {}

   // Goes on reading the source until the length is reached or the source ends. An end in between
   // gives a short count, and the next call returns -1.
   int32_t Read(char* buffer, int32_t length) override {
      if (!Fill()) {
         return -1;
      }
      int32_t done = 0;
      while (done < length && Fill()) {
         const int32_t count = std::min(length - done, _end - _next);
         memcpy(buffer + done, _buffer.data() + _next, count);
         _next += count;
         done += count;
      }
      return done;
   }

   // A line may span several fills, so its parts are appended one by one. A last line without a
   // line end still counts: "a\r\nb" gives "a", then "b", then false.
   bool ReadLine(std::string& line) override {
      line.clear();
      if (!Fill()) {
         return false;
      }
      do {
         const char* begin = _buffer.data() + _next;
         const char* end = _buffer.data() + _end;
         const char* stop = std::find_if(begin, end, [](char c) { return c == '\n' || c == '\r'; });
         line.append(begin, stop);
         _next += static_cast<int32_t>(stop - begin);
         if (stop != end) {
            ++_next;
            // The LF of a CR LF may be the first byte of the next block, so Fill may have to read
            // again. The character at stop must be tested before that, because Fill overwrites the
            // buffer. A line that ends in CR is therefore returned only when the next byte or the
            // end of the source is known.
            if (*stop == '\r' && Fill() && _buffer[_next] == '\n') {
               ++_next;
            }
            return true;
         }
      } while (Fill());
      return true;
   }

   // Drops the unread bytes and gives up the source before closing it. Later reads then report the
   // end, and a second Close does nothing.
   void Close() override {
      _next = _end = 0;
      if (const Ref<Reader> source = std::move(_source)) {
         source->Close();
      }
   }

private:
   // Makes sure that a byte is there. False at the end of the source, and once closed.
   bool Fill() {
      if (_next < _end) {
         return true;
      }
      if (!_source) {
         return false;
      }
      _next = _end = 0;
      int32_t count = 0;
      // A source returns 0 when nothing is there now, so it is asked again until bytes or the end
      // come. The buffer must not be empty, or a read of length 0 could repeat forever.
      while (count == 0) {
         count = _source->Read(_buffer.data(), static_cast<int32_t>(_buffer.size()));
      }
      // The -1 at the end becomes 0, which leaves the range empty instead of negative.
      _end = std::max(count, 0);
      return count > 0;
   }

   Ref<Reader> _source;
   std::vector<char> _buffer;
   int32_t _next = 0;
   int32_t _end = 0;
};

class BufferedWriterImpl : public ObjectImpl, public virtual BufferedWriter {
public:
   BufferedWriterImpl(int32_t size, Writer* destination)
         : _buffer(std::max(size, 0)), _destination(destination) {}

   // With a size of 8 and 6 bytes held, a write of 4 first flushes the 6 and then holds the 4. A
   // write of 20 also flushes first and then goes straight to the destination, so the bytes keep
   // their order.
   void Write(const char* data, int32_t length) override {
      const auto size = static_cast<int32_t>(_buffer.size());
      if (length > size - _held) {
         Flush();
      }
      if (length > size) {
         _destination->Write(data, length);
         return;
      }
      std::copy_n(data, length, _buffer.data() + _held);
      _held += length;
   }

   // The count is reset only after the destination has taken the bytes, so they are still held if
   // its Write throws. The destination's own Flush is not called here; Close does that.
   void Flush() override {
      if (_held > 0) {
         _destination->Write(_buffer.data(), _held);
         _held = 0;
      }
   }

   // The destination is closed even if flushing fails, and the caller then gets the error of the
   // flush.
   void Close() override {
      try {
         Flush();
         _destination->Flush();
      } catch (...) {
         _destination->Close();
         throw;
      }
      _destination->Close();
   }

private:
   std::vector<char> _buffer;
   int32_t _held = 0;
   Ref<Writer> _destination;
};

class DoubleWriterImpl : public ObjectImpl, public virtual Writer {
public:
   DoubleWriterImpl(Writer* first, Writer* second) : _first(first), _second(second) {}

   void Write(const char* data, int32_t length) override {
      Both([&](Writer* writer) { writer->Write(data, length); });
   }
   void Close() override {
      Both([](Writer* writer) { writer->Close(); });
   }

private:
   // A failure of the first does not keep the second from its turn; it is the one reported.
   template <typename Function>
   void Both(Function function) {
      // If both fail, the second error is dropped. If only the second fails, its error reaches the
      // caller from the last line.
      try {
         function(_first.Get());
      } catch (...) {
         try {
            function(_second.Get());
         } catch (...) {
         }
         throw;
      }
      function(_second.Get());
   }

   Ref<Writer> _first;
   Ref<Writer> _second;
};

// Keeps the bytes in chunks of 1024, so growing never copies what is already stored. The position
// divided by 1024 gives the chunk, and the remainder the offset in it. Writing and reading share
// this one position, which is why the first read ends the writing.
class WriteReadBufferImpl : public ObjectImpl, public virtual WriteReadBuffer {
public:
   WriteReadBufferImpl() {
      _chunks.reserve(10);
      AddChunk();
   }

   void Write(const char* data, int32_t length) override {
      if (_reading) {
         throw InvalidStateException();
      }
      while (length > 0) {
         const int32_t count =
               CopyRun(length, [&](char* chunk, int32_t run) { memcpy(chunk, data, run); });
         data += count;
         length -= count;
         // Adds the next chunk as soon as the last one is full, so the position always lies in an
         // existing chunk. From position 1000, a write of 100 bytes puts 24 into the first chunk
         // and 76 into a new one, and ends at 1100.
         if (_position == _chunks.size() * kChunkSize) {
            AddChunk();
         }
      }
      _length = _position;
   }

   int32_t Read(char* buffer, int32_t length) override {
      // The first read turns the buffer around: the position stops marking the end of the writing
      // and goes back to the start, while _length keeps the end.
      if (!_reading) {
         _reading = true;
         _position = 0;
      }
      if (_position == _length) {
         return -1;
      }
      if (length < 1) {
         return length;
      }
      const auto wanted = static_cast<int32_t>(std::min<size_t>(length, _length - _position));
      for (int32_t done = 0; done < wanted;) {
         done += CopyRun(wanted - done, [&](const char* chunk, int32_t run) {
            memcpy(buffer + done, chunk, run);
         });
      }
      return wanted;
   }

   int32_t GetLength() const override { return static_cast<int32_t>(_length); }

   void Rewind() override {
      // Before the first read, the position is where the next write goes; setting it to 0 then
      // would let new bytes overwrite old ones.
      if (!_reading) {
         throw InvalidStateException();
      }
      _position = 0;
   }

   void Close() override {}

private:
   static constexpr size_t kChunkSize = 1024;

   // The memory is left uninitialized. Read stops at _length, so it hands out only bytes that were
   // written.
   void AddChunk() { _chunks.push_back(std::make_unique_for_overwrite<char[]>(kChunkSize)); }

   // Hands over the part of the current chunk from the position on, and moves past it.
   template <typename Function>
   int32_t CopyRun(int32_t length, Function copy) {
      // A run ends at the end of its chunk at the latest, so it may be shorter than asked, and the
      // callers loop until they have everything.
      const size_t offset = _position % kChunkSize;
      const auto run = static_cast<int32_t>(std::min<size_t>(length, kChunkSize - offset));
      copy(_chunks[_position / kChunkSize].get() + offset, run);
      _position += run;
      return run;
   }

   bool _reading = false;
   size_t _position = 0;
   size_t _length = 0;
   std::vector<std::unique_ptr<char[]>> _chunks;
};

}  // namespace

void CreateStringReader(const std::string& text, Ref<StringReader>& out) {
   out = new StringReaderImpl(text);
}

Ref<StringWriter> CreateStringWriter() {
   return new StringWriterImpl;
}

void CreateBufferedReader(Reader* source, int32_t size, Ref<BufferedReader>& out) {
   // The replacement for sizes below 1 also keeps the buffer from being empty, which Fill relies
   // on.
   out = new BufferedReaderImpl(source, size < 1 ? 1024 : size);
}

void CreateBufferedWriter(int32_t size, Writer* destination, Ref<BufferedWriter>& out) {
   out = new BufferedWriterImpl(size, destination);
}

void CreateDoubleWriter(Writer* first, Writer* second, Ref<Writer>& out) {
   if (first && second) {
      out = new DoubleWriterImpl(first, second);
   } else {
      // When both are null, the result is null as well.
      out = first ? first : second;
   }
}

void CreateWriteReadBuffer(Ref<WriteReadBuffer>& out) {
   out = new WriteReadBufferImpl;
}

}  // namespace Tarvex
