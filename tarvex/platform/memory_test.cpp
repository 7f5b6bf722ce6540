#include "tarvex/platform/memory.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "tarvex/testing/resident_pages.h"

namespace Tarvex::Platform {
namespace {

TEST(MemoryTest, SmallPiecesGoBackOnlyForWhoeverNeedsThat) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
   GTEST_SKIP() << "The sanitizers keep free memory themselves";
#endif
   constexpr int64_t kPieces = 12000;
   std::vector<std::unique_ptr<char[]>> blocks;
   for (int64_t i = 0; i < 2 * kPieces; ++i) {
      blocks.push_back(std::make_unique<char[]>(10000));
   }
   for (size_t i = 0; i < blocks.size(); i += 2) {
      blocks[i].reset();
   }
   const int64_t before = GetResidentPages();
   ReturnFreeMemoryIfCheap();
   EXPECT_GT(GetResidentPages(), before - kPieces / 2);
   ReturnFreeMemory();
   EXPECT_LT(GetResidentPages(), before - kPieces / 2);
}

}  // namespace
}  // namespace Tarvex::Platform
