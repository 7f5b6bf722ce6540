/*
 * Tests the spool through whole bodies: each is filled past its beginning in memory, read back and
 * compared letter by letter. The first test does so with a folder that can hold the file and with
 * two that cannot, and checks that blocks and descriptors are given back. The second forks, to see
 * that a child neither takes blocks nor reads the parent's file.
 */
#include "tarvex/soap/body_spool.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <future>

#include "tarvex/core/exception.h"
#include "tarvex/testing/descriptors.h"
#include "tarvex/testing/joined_pool.h"

using namespace Tarvex;
using namespace Tarvex::Soap;

namespace {

// The first 16,384 letters use up the room in memory, so that each block after them needs an
// AddBlock of its own. With 3 blocks the body has 16,384 + 3 * 65,536 = 212,992 bytes.
void Fill(SpooledBody& body, char letter, int blocks) {
   const std::string text(16'384, letter);
   body.Add(text.data(), text.size());
   const std::string block(BodySpool::kBlockSize, letter);
   for (int i = 0; i < blocks; ++i) {
      ASSERT_EQ(BodySpool::Room::kTaken, body.AddBlock([] {}));
      body.Add(block.data(), block.size());
   }
}

std::string ReadAll(SpooledBody& body) {
   std::string text(body.GetLength(), ' ');
   body.Read(text.data(), static_cast<int32_t>(text.size()));
   return text;
}

TEST(BodySpool, KeepsBodiesOnDiskOrInMemory) {
   JoinPool();
   for (const char* folder : {"/var/tmp", "/proc", "/none"}) {
      const size_t descriptors = CountDescriptors();
      {
         const Ref<BodySpool> spool(new BodySpool(folder, 1 << 30));
         // Half of the limit may go to one body, so 128 MiB here needs a limit of at least 4,096
         // blocks, in memory as well.
         EXPECT_GE(spool->GetLongestBody(), 128U << 20) << folder;
         const Ref<SpooledBody> first(new SpooledBody(spool.Get())),
               second(new SpooledBody(spool.Get()));
         Fill(*first, 'a', 300);
         Fill(*second, 'b', 3);
         EXPECT_EQ(std::string(first->GetLength(), 'a'), ReadAll(*first));
         EXPECT_EQ(std::string(second->GetLength(), 'b'), ReadAll(*second));
         // Both bodies still exist here, so it is the reading that has freed their blocks, not
         // their destructors.
         EXPECT_EQ(0U, spool->CountTaken());
         std::promise<void> isEmptied;
         GetBodyQueue()->Post([&] { isEmptied.set_value(); });
         isEmptied.get_future().wait();
         const Ref<SpooledBody> third(new SpooledBody(spool.Get()));
         Fill(*third, 'c', 20);
         EXPECT_EQ(std::string(third->GetLength(), 'c'), ReadAll(*third));
      }
      EXPECT_EQ(descriptors, CountDescriptors());
   }
}

TEST(BodySpool, AForkedChildLeavesTheFileToItsParent) {
   const Ref<BodySpool> spool(new BodySpool("/var/tmp", 1 << 30));
   Ref<SpooledBody> body(new SpooledBody(spool.Get()));
   Fill(*body, 'a', 2);
   const pid_t child = fork();
   if (child == 0) {
      const Ref<SpooledBody> other(new SpooledBody(spool.Get()));
      bool isRefused = other->AddBlock([] {}) == BodySpool::Room::kNone;
      try {
         ReadAll(*body);
         isRefused = false;
      } catch (const IOException&) {
      }
      // Drops the child's last reference. The destructor must leave the count of blocks at the 2
      // that Fill took.
      body.Reset();
      // Unlike exit, _exit runs no exit handlers or static destructors, which belong to the
      // parent's test run.
      _exit(isRefused && spool->CountTaken() == 2 ? 0 : 1);
   }
   int status = -1;
   EXPECT_EQ(child, waitpid(child, &status, 0));
   EXPECT_EQ(0, status);
   EXPECT_EQ(std::string(body->GetLength(), 'a'), ReadAll(*body));
}

}  // namespace
