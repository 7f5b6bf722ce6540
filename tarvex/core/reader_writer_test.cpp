/*
 * Checks readers and writers through their factory functions, with two hand-made ends: a source
 * that delivers scripted pieces and a destination that records the calls that reach it. Put under
 * the buffered and double classes, they show how data is joined, held back or passed on. The other
 * classes are checked by what they return or throw.
 */
#include "tarvex/core/reader_writer.h"

#include <gtest/gtest.h>

#include "tarvex/core/exception.h"

using namespace Tarvex;

namespace {

// Hands out one piece a call; an empty piece is a moment without data.
class PieceReader : public ObjectImpl, public virtual Reader {
public:
   explicit PieceReader(std::vector<std::string> pieces) : _pieces(std::move(pieces)) {}

   // The requested length is not looked at, so the pieces must fit the buffer of whoever calls. An
   // empty piece returns 0, unlike the -1 after the last one.
   int32_t Read(char* buffer, int32_t) override {
      if (_next == _pieces.size()) {
         return -1;
      }
      const std::string& piece = _pieces[_next++];
      piece.copy(buffer, piece.size());
      return static_cast<int32_t>(piece.size());
   }
   void Close() override { _closed = true; }

   bool _closed = false;

private:
   std::vector<std::string> _pieces;
   size_t _next = 0;
};

// Remembers every call as one text.
class CallRecorder : public ObjectImpl, public virtual Writer {
public:
   void Write(const char* data, int32_t length) override { Note(std::string(data, length)); }
   void Close() override { Note("close"); }
   void Flush() override { Note("flush"); }

   std::vector<std::string> _calls;
   bool _fails = false;

private:
   void Note(const std::string& call) {
      // Noted before the throw, so that a failed call shows up in the list as well.
      _calls.push_back(call);
      if (_fails) {
         throw IOException();
      }
   }
};

using Calls = std::vector<std::string>;

// The alphabet over and over, from a chosen place on: Letters(24, 4) is "yzab".
std::string Letters(int32_t first, int32_t count) {
   std::string text;
   for (int32_t i = first; i < first + count; ++i) {
      text += static_cast<char>('a' + i % 26);
   }
   return text;
}

}  // namespace

TEST(ReaderWriter, StringReaderEndsWithMinusOne) {
   Ref<StringReader> reader;
   CreateStringReader("abc", reader);
   char buffer[2];
   EXPECT_EQ(reader->Read(buffer, 2), 2);
   EXPECT_EQ(reader->Read(buffer, 2), 1);
   EXPECT_EQ(buffer[0], 'c');
   EXPECT_EQ(reader->Read(buffer, 2), -1);
   reader->SetString("d");
   EXPECT_EQ(reader->Read(buffer, 2), 1);
}

TEST(ReaderWriter, ReadsLinesWithAnyEndAcrossPieces) {
   // The first text ends its lines in three ways, and its last line counts without an end. An
   // empty line is returned as such, but a source without pieces gives no line.
   const struct {
      std::vector<std::string> pieces;
      Calls lines;
   } cases[] = {
         {{"a\r\nb\rc\nd"}, {"a", "b", "c", "d"}},
         {{"a\r", "", "\nb"}, {"a", "b"}},  // one end, split by a pause
         {{"lo", "ng\n", "\n"}, {"long", ""}},
         {{}, {}},
   };
   for (const auto& c : cases) {
      Ref<BufferedReader> reader;
      CreateBufferedReader(new PieceReader(c.pieces), 0, reader);
      Calls lines;
      for (std::string line; reader->ReadLine(line);) {
         lines.push_back(line);
      }
      EXPECT_EQ(lines, c.lines) << testing::PrintToString(c.pieces);
   }
}

TEST(ReaderWriter, BufferedReaderJoinsPiecesAndEndsOnClose) {
   auto source = MakeRef<PieceReader>(std::vector<std::string>{"ab", "", "cde"});
   Ref<BufferedReader> reader;
   CreateBufferedReader(source.Get(), 8, reader);
   char buffer[8];
   // The empty piece does not end the read. The "e" left over from "cde" is not handed out after
   // Close.
   EXPECT_EQ(reader->Read(buffer, 4), 4);
   EXPECT_EQ(std::string(buffer, 4), "abcd");
   reader->Close();
   EXPECT_TRUE(source->_closed);
   EXPECT_EQ(reader->Read(buffer, 4), -1);
   std::string line;
   EXPECT_FALSE(reader->ReadLine(line));
}

TEST(ReaderWriter, BufferedWriterHoldsWhatFits) {
   auto destination = MakeRef<CallRecorder>();
   Ref<BufferedWriter> writer;
   CreateBufferedWriter(4, destination.Get(), writer);
   writer->Write("abc", 3);
   EXPECT_EQ(destination->_calls, Calls());
   // Three held bytes and three more exceed the four, so "abc" goes out and "def" is held. The
   // next five are too many by themselves and arrive in one call, behind "def"; "l" waits for
   // Close.
   writer->Write("def", 3);
   EXPECT_EQ(destination->_calls, Calls({"abc"}));
   writer->Write("ghijk", 5);
   writer->Write("l", 1);
   writer->Close();
   EXPECT_EQ(destination->_calls, Calls({"abc", "def", "ghijk", "l", "flush", "close"}));
}

TEST(ReaderWriter, DoubleWriterServesTheSecondWhenTheFirstFails) {
   auto first = MakeRef<CallRecorder>();
   auto second = MakeRef<CallRecorder>();
   first->_fails = true;
   Ref<Writer> both;
   CreateDoubleWriter(first.Get(), second.Get(), both);
   // The failure reaches the caller, yet the second writer has had its turn.
   EXPECT_THROW(both->Write("x", 1), IOException);
   EXPECT_THROW(both->Close(), IOException);
   EXPECT_EQ(second->_calls, Calls({"x", "close"}));

   CreateDoubleWriter(nullptr, second.Get(), both);
   EXPECT_EQ(both, second);
}

TEST(ReaderWriter, RingKeepsTheNewestText) {
   constexpr int32_t kSize = 100;
   // Must equal the size of the marker in the ring's source, which can cover that many old bytes.
   constexpr int32_t kMarkerSize = 13;
   Ref<RingBufferWriter> ring;
   CreateRingStringWriter(kSize, ring);
   EXPECT_THROW(ring->Write(std::string(kSize + 1, 'x').data(), kSize + 1), NotSupportedException);

   // Every place of the seam, in steps that also end exactly at the ring's end.
   const std::string all = Letters(0, 7 * kSize);
   int32_t written = 0;
   for (int32_t step = 30; written + step < static_cast<int32_t>(all.size()); step = 1) {
      ring->Write(&all[written], step);
      written += step;
      const std::string held = ring->ToString();
      EXPECT_GE(static_cast<int32_t>(held.size()), std::min(written, kSize - kMarkerSize));
      // A lap of 100 is no multiple of 26, so a letter left from the lap before cannot pass for
      // the right one.
      EXPECT_EQ(held, all.substr(written - held.size(), held.size()));
   }
   // The loop ends with 699 bytes written, one place before the ring's end, so these 80 split into
   // 1 and 79. With the 8 bytes behind the marker 87 are held, and the newest 80 start at 7.
   ring->Write(all.data(), 80);
   EXPECT_EQ(ring->ToString().substr(kSize - kMarkerSize - 80), all.substr(0, 80));
}

TEST(ReaderWriter, WriteReadBufferIsWrittenThenRead) {
   const std::string text = Letters(0, 3000);
   Ref<WriteReadBuffer> buffer;
   CreateWriteReadBuffer(buffer);
   EXPECT_THROW(buffer->Rewind(), InvalidStateException);
   buffer->Write(text.data(), 1024);
   buffer->Write(&text[1024], 1976);
   EXPECT_EQ(buffer->GetLength(), 3000);
   // The reads are cut at other places than the writes. Rewind gives the same bytes again, but
   // does not reopen the buffer for writing.
   for (int round = 0; round < 2; ++round) {
      std::string read(4000, '\0');
      EXPECT_EQ(buffer->Read(read.data(), 1500), 1500);
      EXPECT_EQ(buffer->Read(&read[1500], 2500), 1500);
      EXPECT_EQ(read.substr(0, 3000), text);
      EXPECT_EQ(buffer->Read(read.data(), 1), -1);
      buffer->Rewind();
   }
   EXPECT_THROW(buffer->Write("x", 1), InvalidStateException);
}
