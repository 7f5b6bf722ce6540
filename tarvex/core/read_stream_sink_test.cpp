/*
 * Drives the sink with a stream held in memory whose reads complete on threads of their own. The
 * tests compare what each kind of buffer keeps, let the stream or the next read fail, and let a
 * writer fail while chunks are forwarded to it. The last test uses the circular buffer directly,
 * without a sink. The text has 25 letters, so a complete drain counts 25 bytes.
 */
#include "tarvex/core/read_stream_sink.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "tarvex/core/buffer.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

// Delivers a text in pieces, each completion on a thread of its own, then its end or an error.
class TextStream : public ObjectImpl, public virtual Stream {
public:
   TextStream(std::string text, int32_t piece) : _text(std::move(text)), _piece(piece) {}

   bool failAtEnd = false;
   // The number of reads served before one throws. With 1, the first read is served and the second
   // throws; from -1 the countdown moves away from 0, so no read is refused.
   int refuseAfter = -1;

   void AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) override {
      if (refuseAfter-- == 0) {
         throw InProgressException();
      }
      // The least of the room offered, the piece size and what is left. Given enough room, pieces
      // of 3 make eight reads of 3 bytes, one of 1, and then a 0 for the end.
      const auto count =
            std::min<int32_t>({length, _piece, static_cast<int32_t>(_text.size()) - _at});
      memcpy(buffer, _text.data() + _at, count);
      _at += count;
      const bool fail = count == 0 && failAtEnd;
      // The bytes and the position are settled before this thread starts, so the callback may
      // issue the next read at once. The thread is detached and may outlast the test's references,
      // hence its own. The error lives only as long as the callback runs.
      std::thread([self = Ref<TextStream>(this), callback, count, fail] {
         IOException error("cable cut");
         callback(self.Get(), fail ? &error : nullptr, count);
      }).detach();
   }

   void Write(const char*, int32_t) override {}
   void AsyncWrite(const char*, int32_t, const WriteCallback&) override {}
   int32_t Read(char*, int32_t) override { return 0; }
   void SetWriteTimeout(int64_t, int32_t, const char*) override {}
   void SetReadTimeout(int64_t, int32_t, const char*) override {}
   void Close() override {}
   bool GetNativeObject(const std::type_info&, Ref<BindingInfo>&, Ref<BindingInfo>&) override {
      return false;
   }

private:
   const std::string _text;
   const int32_t _piece;
   int32_t _at = 0;
};

const std::string kText = "abcdefghijklmnopqrstuvwxy";

}  // namespace

TEST(ReadStreamSink, KeepsWhatEachBufferKeeps) {
   using Choice = void (*)(ReadStreamSink&);
   // The basic buffers keep the first 10 letters, also when they start at 4 and have to grow. A
   // ring of 10 keeps the last 10, and a ring of 40 has room for all 25.
   const std::pair<Choice, std::string> cases[] = {
         {[](ReadStreamSink&) {}, ""},
         {[](ReadStreamSink& sink) { sink.UseInfiniteBuffer(4); }, kText},
         {[](ReadStreamSink& sink) { sink.UseBasicBuffer(10); }, "abcdefghij"},
         {[](ReadStreamSink& sink) { sink.UseBasicBuffer(4, 10); }, "abcdefghij"},
         {[](ReadStreamSink& sink) { sink.UseCircularBuffer(10); }, "pqrstuvwxy"},
         {[](ReadStreamSink& sink) { sink.UseCircularBuffer(40); }, kText},
   };
   for (const auto& [choose, expected] : cases) {
      Ref<ReadStreamSink> sink;
      CreateReadStreamSink(new TextStream(kText, 3), sink);
      choose(*sink);
      sink->Start();
      // These three throw however fast the reads complete: Start has left kSetUp, and kFinished
      // comes only with a wait.
      EXPECT_THROW(sink->Start(), InvalidStateException);
      EXPECT_THROW(sink->UseInfiniteBuffer(), InvalidStateException);
      EXPECT_THROW(sink->GetData(nullptr), InvalidStateException);
      sink->WaitForEnd();
      EXPECT_EQ(sink->GetBytesDrained(), 25);
      // The second round shows that GetData does not use up the data.
      for (int i = 0; i < 2; ++i) {
         int32_t length = -1;
         const char* data = sink->GetData(&length);
         // The data may be null when the length is 0, and a std::string must not be built from a
         // null pointer.
         EXPECT_EQ(std::string(data ? data : "", length), expected);
      }
   }
}

TEST(ReadStreamSink, EndsWithTheErrorOfTheStreamOrOfTheNextRead) {
   Ref<TextStream> broken(new TextStream(kText, 10));
   broken->failAtEnd = true;
   Ref<ReadStreamSink> sink;
   CreateReadStreamSink(broken.Get(), sink);
   sink->Start();
   EXPECT_THROW(sink->WaitForEnd(), IOException);

   Ref<TextStream> busy(new TextStream(kText, 10));
   // The second AsyncRead throws inside the completion of the first. The error has to come out of
   // WaitForEnd, and the ten bytes already committed have to stay readable.
   busy->refuseAfter = 1;
   CreateReadStreamSink(busy.Get(), sink);
   sink->UseInfiniteBuffer();
   sink->Start();
   EXPECT_THROW(sink->WaitForEnd(), InProgressException);
   std::string text;
   sink->GetString(text);
   EXPECT_EQ(text, "abcdefghij");
}

TEST(ReadStreamSink, ForwardsChunksUntilTheWriterFails) {
   class ChunkWriter : public ObjectImpl, public virtual Writer {
   public:
      std::vector<std::string> chunks;

      void Write(const char* data, int32_t length) override {
         chunks.emplace_back(data, length);
         // The chunk is recorded before the throw, so the third one is in the list as well.
         if (chunks.size() == 3) {
            throw IOException();
         }
      }
      void Close() override {}
   };
   const auto writer = MakeRef<ChunkWriter>();
   Ref<ReadStreamSink> sink;
   CreateReadStreamSink(new TextStream(kText, 100), sink);
   sink->UseWriterBuffer(writer.Get(), 4);
   sink->Start();
   // The writer's failure does not end the drain: WaitForEnd returns normally, and the remaining
   // 13 of the 25 bytes are counted but not forwarded.
   sink->WaitForEnd();
   EXPECT_EQ(writer->chunks, (std::vector<std::string>{"abcd", "efgh", "ijkl"}));
   EXPECT_EQ(sink->GetBytesDrained(), 25);
   EXPECT_EQ(sink->GetData(nullptr), nullptr);
}

TEST(CircularBuffer, ShowsItsDataWhileAReadIntoItIsPending) {
   Ref<CircularBuffer> buffer(new CircularBuffer(4));
   const auto write = [&](const std::string& text) {
      int32_t length = 0;
      char* space = buffer->GetFreeSpace(&length);
      std::string seen;
      // Reads the content between GetFreeSpace and Commit, the moment at which a read into the
      // buffer would be pending. It must not disturb the commit that follows.
      buffer->GetString(seen);
      memcpy(space, text.data(), text.size());
      buffer->Commit(static_cast<int32_t>(text.size()));
   };
   // The first two writes fill the ring of 4 with "abcd". The two bytes of "ef" then replace the
   // oldest two, which leaves "cdef".
   write("abc");
   write("d");
   write("ef");
   std::string text;
   buffer->GetString(text);
   EXPECT_EQ(text, "cdef");
   EXPECT_THROW(buffer->Commit(3), InvalidArgumentException);
   EXPECT_THROW(buffer->Commit(-1), InvalidArgumentException);
}
