/*
 * Checks Base64, SHA-1 and the random number functions against known results and at the limits of
 * their buffers. Where an exact result exists it is compared; for random output the tests use
 * bounds wide enough that a sound generator practically never misses them. Texts and data that the
 * Base64 functions allocate are freed by the test after each successful call.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <set>
#include <string>

#include "tarvex/lib/digest/random.h"
#include "tarvex/lib/digest/sha1.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/string/base64.h"

namespace {

TEST(Base64, PublishedVectors) {
   const struct {
      std::string data;
      const char* text;
   } cases[] = {
         {"", ""},
         {"f", "Zg=="},
         {"fo", "Zm8="},
         {"foo", "Zm9v"},
         {"foob", "Zm9vYg=="},
         {"fooba", "Zm9vYmE="},
         {"foobar", "Zm9vYmFy"},
         {std::string("\xFB\xFF\0\xFE", 4), "+/8A/g=="},
   };
   for (const auto& c : cases) {
      char* text;
      ASSERT_TRUE(Base64_EncodeAlloc(c.data.data(), c.data.size(), &text));
      EXPECT_STREQ(c.text, text);
      free(text);
      uint8_t* data;
      size_t length;
      ASSERT_TRUE(Base64_DecodeAlloc(c.text, &data, &length)) << c.text;
      EXPECT_EQ(c.data, std::string(reinterpret_cast<char*>(data), length));
      EXPECT_EQ(length, Base64_DecodedLength(c.text, strlen(c.text)));
      free(data);
   }
}

TEST(Base64, KeepsToTheRoomGiven) {
   char text[6] = "#####";
   size_t length = 9;
   // Two bytes become four characters, and the terminator needs a fifth, so a room of 4 is refused
   // and the length is set to zero.
   EXPECT_FALSE(Base64_Encode("Ma", 2, text, 4, &length));
   EXPECT_EQ(0u, length);
   EXPECT_TRUE(Base64_Encode("Ma", 2, text, 5, &length));
   EXPECT_STREQ("TWE=", text);

   // White space is skipped, other foreign characters are refused, and so is a last group without
   // its padding. Decoding ends at the first padding, so "TQ==TQ==" gives one M. The room counts
   // data bytes only: "TWFu" fits into exactly 3.
   const struct {
      const char* text;
      size_t room;
      const char* expected;  // null when refused
   } cases[] = {
         {"TW E=\n", 2, "Ma"},   {"TWE=", 1, nullptr},   {"TW*E", 8, nullptr}, {"TWFu", 3, "Man"},
         {"TWFuTQ", 3, nullptr}, {"TW\xE9", 8, nullptr}, {"TQ==TQ==", 8, "M"},
   };
   for (const auto& c : cases) {
      // One byte more than the largest room and zeroed, so the decoded data always end in a zero
      // for the string comparison.
      char data[9] = {};
      EXPECT_EQ(c.expected != nullptr, Base64_Decode(c.text, data, c.room, &length)) << c.text;
      if (c.expected != nullptr) {
         EXPECT_STREQ(c.expected, data);
         EXPECT_EQ(strlen(c.expected), length);
      }
   }
   uint8_t* data;
   EXPECT_FALSE(Base64_DecodeAlloc("TWFuTQ", &data, &length));
   // After a failure the pointer is null, so there is nothing to free.
   EXPECT_EQ(nullptr, data);
}

TEST(Sha1, PublishedVectors) {
   const struct {
      std::string message;
      const char* digest;
   } cases[] = {
         {"", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
         {"abc", "a9993e364706816aba3e25717850c26c9cd0d89d"},
         {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
          "84983e441c3bd26ebaae4aa1f95129e5e54670f1"},
         {std::string(1'000'000, 'a'), "34aa973cd4c4daa4f61eeb2bdbad27316534016f"},
   };
   for (const auto& c : cases) {
      SHA1Context context;
      SHA1Init(&context);
      // Despite its name this is a third. The uneven cut makes the digest depend on bytes carried
      // over between updates: a million bytes split into 333333 and 666667, neither a multiple of
      // SHA-1's 64-byte block.
      const size_t half = c.message.size() / 3;
      SHA1Update(&context, c.message.data(), half);
      SHA1Update(&context, c.message.data() + half, c.message.size() - half);
      uint8_t digest[kSha1Size];
      SHA1Final(digest, &context);
      std::string text;
      for (uint8_t byte : digest) {
         char hex[3];
         snprintf(hex, sizeof hex, "%02x", byte);
         text += hex;
      }
      EXPECT_EQ(c.digest, text);
   }
}

TEST(Random, FillsTheWholeBuffer) {
   uint8_t first[1000] = {};
   uint8_t second[1000] = {};
   // One byte less than the buffer is asked for, so the last one must still be zero at the end.
   ASSERT_TRUE(Random_Crypto(sizeof first - 1, first));
   ASSERT_TRUE(Random_Crypto(sizeof second - 1, second));
   EXPECT_NE(0, memcmp(first, second, 16));
   // Looks at the 99 bytes at the end of the request, where about 80 different values are to be
   // expected; a part left unfilled would show just one.
   EXPECT_GT(std::set<uint8_t>(first + 900, first + 999).size(), 30u);
   EXPECT_EQ(0, first[999]);
   // The size is far beyond the buffer, so it must be refused before anything is written.
   EXPECT_FALSE(Random_Crypto(size_t{1} << 32, first));
}

TEST(Random, PublishedValuesOfTheMinimalStandard) {
   // A purely multiplicative generator would never leave zero, so that seed has to lead to another
   // value.
   EXPECT_EQ(1u, Random_SimpleNext(0));
   uint32_t value = 1;
   for (int i = 0; i < 10000; ++i) {
      value = Random_SimpleNext(value);
   }
   EXPECT_EQ(1043618065u, value);
}

TEST(Random, QuickNumbersSpreadAndFollowTheSeed) {
   Util_Owned<void> one(Random_QuickSeed(1));
   Util_Owned<void> same(Random_QuickSeed(1));
   Util_Owned<void> other(Random_QuickSeed(2));
   int buckets[16] = {};
   int equal = 0;
   // The top four bits choose one of 16 buckets, so each expects 160000 / 16 = 10000 numbers. The
   // limits of 500 either way are about five standard deviations. Two unrelated sequences should
   // hardly ever agree on a 32-bit number, so even ten matches would be far too many.
   for (int i = 0; i < 160'000; ++i) {
      const uint32_t number = Random_Quick(one.get());
      ASSERT_EQ(number, Random_Quick(same.get()));
      equal += number == Random_Quick(other.get());
      ++buckets[number >> 28];
   }
   EXPECT_LT(equal, 10);
   EXPECT_GT(*std::min_element(buckets, buckets + 16), 9'500);
   EXPECT_LT(*std::max_element(buckets, buckets + 16), 10'500);
}

}  // namespace
