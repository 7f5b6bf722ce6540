/*
 * Checks descriptor streams over real pipes and files: what Cancel ends, what stays usable after
 * it, who closes the descriptor, and how the end of a file and a transfer in the wrong direction
 * are reported. Wrap makes the streams through the system factory, and the fixture supplies the
 * folder and the read buffer.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <thread>

#include "tarvex/core/system_factory.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/stream_outcome.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

class DescriptorStreamTest : public FolderTest {
protected:
   DescriptorStreamTest() { JoinPool(); }

   static Ref<DescriptorStream> Wrap(int descriptor) {
      Ref<DescriptorStream> stream;
      GetSystemFactorySafe()->CreateDescriptorStream(
            reinterpret_cast<void*>(static_cast<intptr_t>(descriptor)), stream);
      return stream;
   }

   char _buffer[100];
};

}  // namespace

TEST_F(DescriptorStreamTest, CancelEndsWhatIsPendingAndLeavesTheStreamOpen) {
   int ends[2];
   ASSERT_EQ(pipe(ends), 0);
   const Ref<DescriptorStream> reader = Wrap(ends[0]);
   const Ref<DescriptorStream> writer = Wrap(ends[1]);
   reader->Cancel();  // nothing
   // The pipe is empty, so this read stays pending until it is cancelled.
   auto read = Read(reader.Get(), _buffer, sizeof _buffer);
   reader->Cancel();
   EXPECT_EQ(read.get().error, "Operation was canceled");

   // A write that goes on in many steps, so that the cancellation may come between two of them.
   std::string received;
   std::thread reading([&] {
      std::string piece(100'000, '\0');
      // Ends at 0 bytes, which come once the writer has closed its end.
      while (const int32_t length = reader->Read(piece.data(), piece.size())) {
         received.append(piece, 0, length);
      }
   });
   // Far more than a pipe holds or the reader takes in 10 milliseconds, so the write is still
   // going on when it is cancelled.
   const std::string much(200'000'000, 'x');
   auto written = Write(writer.Get(), much.data(), much.size());
   std::this_thread::sleep_for(std::chrono::milliseconds(10));
   writer->Cancel();
   EXPECT_EQ(written.get().error, "Operation was canceled");
   writer->Write("end", 3);
   writer->Close();
   reading.join();
   EXPECT_LT(received.size(), much.size());
   // Some of the x's and then "end": the stream took another write after the cancellation.
   EXPECT_TRUE(received.ends_with("xend"));
   reader->Close();
   // Close has closed the descriptor itself, so its number can no longer be wrapped.
   EXPECT_EQ(fcntl(ends[0], F_GETFD), -1);
   EXPECT_THROW(Wrap(ends[0]), Exception);
}

TEST_F(DescriptorStreamTest, ReadsFilesToTheEnd) {
   Put("file", "text");
   const Ref<DescriptorStream> file = Wrap(open(Path("file").c_str(), O_RDONLY));
   EXPECT_EQ(Read(file.Get(), nullptr, 0).get().error, "");
   EXPECT_EQ(Read(file.Get(), _buffer, sizeof _buffer).get().bytes, 4);
   const Outcome end = Read(file.Get(), _buffer, sizeof _buffer).get();
   EXPECT_EQ(end.error, "");
   EXPECT_EQ(end.bytes, 0);
   // A mistake, which "canceled" would hide.
   EXPECT_EQ(Write(file.Get(), "x", 1).get().error, "Invalid argument");
   const Ref<DescriptorStream> output = Wrap(open("/dev/null", O_WRONLY));
   EXPECT_EQ(Read(output.Get(), _buffer, 1).get().error, "Invalid argument");
}
