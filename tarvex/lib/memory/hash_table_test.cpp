#include "tarvex/lib/memory/hash_table.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace {

using Table = std::unique_ptr<HashTable, decltype(&HashTable_Free)>;

Table Make(uint32_t buckets, uint32_t flags, void (*freeData)(void*) = nullptr) {
   return {HashTable_Alloc(buckets, flags, freeData), &HashTable_Free};
}

void* Number(uintptr_t number) {
   return reinterpret_cast<void*>(number);
}

TEST(HashTable, HoldsMoreKeysThanBuckets) {
   for (uint32_t buckets : {1u, 2u, 128u}) {
      Table texts = Make(buckets, kHashTextKey | kHashCopyKeys);
      Table numbers = Make(buckets, kHashIntegerKey);
      for (uintptr_t i = 0; i < 1000; ++i) {
         EXPECT_TRUE(HashTable_Insert(texts.get(), std::to_string(i).c_str(), Number(i)));
         EXPECT_TRUE(HashTable_Insert(numbers.get(), Number(i << 28), Number(i)));
      }
      for (uintptr_t i = 0; i < 1000; ++i) {
         void* data = nullptr;
         EXPECT_TRUE(HashTable_Lookup(texts.get(), std::to_string(i).c_str(), &data));
         EXPECT_EQ(Number(i), data);
         EXPECT_TRUE(HashTable_Lookup(numbers.get(), Number(i << 28), &data));
         EXPECT_EQ(Number(i), data);
      }
      EXPECT_FALSE(HashTable_Lookup(texts.get(), "1000", nullptr));
   }
}

TEST(HashTable, KeepsTheFirstValueOfAKey) {
   Table exact = Make(16, kHashTextKey);
   Table anyCase = Make(16, kHashTextKeyNoCase);
   EXPECT_TRUE(HashTable_Insert(exact.get(), "PATH", Number(1)));
   EXPECT_FALSE(HashTable_Insert(exact.get(), "PATH", Number(2)));
   EXPECT_EQ(Number(1), HashTable_LookupOrInsert(exact.get(), "PATH", Number(3)));
   EXPECT_EQ(Number(4), HashTable_LookupOrInsert(exact.get(), "path", Number(4)));
   EXPECT_TRUE(HashTable_Insert(anyCase.get(), "PATH", Number(1)));
   EXPECT_FALSE(HashTable_Insert(anyCase.get(), "path", Number(2)));
}

TEST(HashTable, FreesEveryValueWhenCleared) {
   static int freed;
   freed = 0;
   Table table = Make(4, kHashTextKey | kHashCopyKeys, [](void* data) {
      delete static_cast<int*>(data);
      ++freed;
   });
   for (int i = 0; i < 20; ++i) {
      HashTable_Insert(table.get(), std::to_string(i).c_str(), new int(i));
   }
   HashTable_Clear(table.get());
   EXPECT_EQ(20, freed);
   EXPECT_FALSE(HashTable_Lookup(table.get(), "5", nullptr));
   EXPECT_TRUE(HashTable_Insert(table.get(), "5", new int(5)));
}

TEST(HashTable, TakesInsertionsFromManyThreads) {
   std::atomic<HashTable*> shared = nullptr;
   std::atomic<int> inserted = 0;
   std::vector<std::thread> threads;
   for (uintptr_t t = 0; t < 4; ++t) {
      threads.emplace_back([&, t] {
         HashTable* table =
               HashTable_AllocOnce(&shared, 8, kHashTextKey | kHashAtomic | kHashCopyKeys, nullptr);
         for (uintptr_t i = 0; i < 500; ++i) {
            inserted += HashTable_Insert(table, std::to_string(i).c_str(), Number(t));
            EXPECT_TRUE(HashTable_Lookup(table, std::to_string(i).c_str(), nullptr));
         }
      });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
   EXPECT_EQ(500, inserted);
   HashTable_Free(shared);
}

TEST(HashTableDeathTest, TakesOnlyPowersOfTwo) {
   EXPECT_DEATH(HashTable_Alloc(100, kHashTextKey, nullptr), "");
}

}  // namespace
