#include <gtest/gtest.h>

#include <string>

#include "tarvex/lib/memory/bit_vector.h"
#include "tarvex/lib/memory/dyn_buf.h"

namespace {

TEST(DynBuf, GrowsByDoublingThenInSteps) {
   DynBuf buffer;
   DynBuf_Init(&buffer);
   EXPECT_TRUE(DynBuf_Append(&buffer, nullptr, 0));
   EXPECT_EQ(0u, buffer.allocated);
   EXPECT_TRUE(DynBuf_Append(&buffer, "abc", 3));
   EXPECT_EQ(128u, buffer.allocated);

   const std::string block(1000, 'x');
   std::string expected = "abc";
   while (expected.size() < 700'000) {
      ASSERT_TRUE(DynBuf_Append(&buffer, block.data(), block.size()));
      expected += block;
   }
   EXPECT_LT(buffer.allocated, expected.size() + 262'144);
   EXPECT_EQ(expected, std::string(buffer.data, buffer.size));

   EXPECT_FALSE(DynBuf_Append(&buffer, block.data(), SIZE_MAX - 10));
   EXPECT_FALSE(DynBuf_Enlarge(&buffer, PTRDIFF_MAX));
   EXPECT_TRUE(DynBuf_Trim(&buffer));
   EXPECT_EQ(expected.size(), buffer.allocated);
   EXPECT_EQ(expected, std::string(buffer.data, buffer.size));

   void* data = DynBuf_Detach(&buffer);
   EXPECT_EQ(nullptr, buffer.data);
   DynBuf_Attach(&buffer, expected.size(), data);
   EXPECT_EQ(expected.size(), buffer.size);
   DynBuf_Destroy(&buffer);
}

TEST(BitVector, FindsTheNextBit) {
   BitVector* vector = BitVector_Alloc(70);
   for (uint32_t bit : {0u, 31u, 32u, 69u}) {
      vector->Set(bit);
   }
   const struct {
      uint32_t start;
      bool set;
      uint32_t found;  // 70: none
   } cases[] = {
         {0, true, 0},    {1, true, 31},   {32, true, 32}, {33, true, 69},  {0, false, 1},
         {31, false, 33}, {69, false, 70}, {70, true, 70}, {99, false, 70},
   };
   for (const auto& c : cases) {
      uint32_t index;
      EXPECT_EQ(c.found < 70, BitVector_NextBit(vector, c.start, c.set, &index)) << c.start;
      EXPECT_EQ(c.found, index) << c.start;
   }
   vector->Clear(69);
   uint32_t index;
   EXPECT_FALSE(BitVector_NextBit(vector, 33, true, &index));
   BitVector_Free(vector);
}

}  // namespace
