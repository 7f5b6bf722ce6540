#include "tarvex/lib/memory/hash_table.h"

#include <bit>
#include <cstring>

#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/string/ascii.h"

namespace {

struct Entry {
   Entry* next;
   const void* key;
   void* data;
};

constexpr uint32_t kKeyKind = 7;

}  // namespace

struct HashTable {
   uint32_t bits;  // of a bucket's index
   uint32_t flags;
   void (*freeData)(void*);
   std::atomic<Entry*>* buckets;

   uint32_t Count() const { return 1u << bits; }
   bool CopiesKeys() const {
      return (flags & kHashCopyKeys) != 0 && (flags & kKeyKind) != kHashIntegerKey;
   }

   uint32_t Hash(const void* key) const {
      uint32_t hash = 0;
      switch (flags & kKeyKind) {
         case kHashTextKey:
            for (auto* p = static_cast<const char*>(key); *p != '\0'; ++p) {
               hash = std::rotl(hash ^ static_cast<uint8_t>(*p), 5);
            }
            break;
         case kHashTextKeyNoCase:
            for (auto* p = static_cast<const char*>(key); *p != '\0'; ++p) {
               hash = std::rotl(hash ^ static_cast<uint8_t>(Ascii_ToLower(*p)), 5);
            }
            break;
         case kHashIntegerKey: {
            auto number = reinterpret_cast<uintptr_t>(key);
            hash = static_cast<uint32_t>(((number >> 32) ^ number) * 48271);
            break;
         }
         default:
            NOT_REACHED();
      }
      const uint32_t mask = Count() - 1;
      while (hash > mask) {
         hash = bits == 0 ? 0 : (hash >> bits) ^ (hash & mask);
      }
      return hash;
   }

   bool Equal(const void* a, const void* b) const {
      switch (flags & kKeyKind) {
         case kHashTextKey:
            return strcmp(static_cast<const char*>(a), static_cast<const char*>(b)) == 0;
         case kHashTextKeyNoCase:
            return Ascii_EqualIgnoringCase(static_cast<const char*>(a),
                                           static_cast<const char*>(b));
         default:
            return a == b;
      }
   }

   Entry* Find(Entry* entry, const void* key) const {
      while (entry != nullptr && !Equal(entry->key, key)) {
         entry = entry->next;
      }
      return entry;
   }

   Entry* NewEntry(const void* key, void* data) const {
      auto* entry = static_cast<Entry*>(Util_MallocOrPanic(sizeof(Entry)));
      *entry = {nullptr, key, data};
      if (CopiesKeys()) {
         entry->key = Util_StrdupOrPanic(static_cast<const char*>(key));
      }
      return entry;
   }

   void FreeEntry(Entry* entry) const {
      if (CopiesKeys()) {
         free(const_cast<void*>(entry->key));
      }
      free(entry);
   }

   // The entry of the key, or null when it was absent and has been inserted.
   Entry* FindOrInsert(const void* key, void* data) {
      std::atomic<Entry*>& bucket = buckets[Hash(key)];
      Entry* head = bucket.load(std::memory_order_acquire);
      Entry* added = nullptr;
      for (;;) {
         if (Entry* found = Find(head, key)) {
            if (added != nullptr) {
               FreeEntry(added);
            }
            return found;
         }
         if (added == nullptr) {
            added = NewEntry(key, data);
         }
         added->next = head;
         if ((flags & kHashAtomic) == 0) {
            bucket.store(added, std::memory_order_relaxed);
            return nullptr;
         }
         if (bucket.compare_exchange_strong(head, added, std::memory_order_acq_rel)) {
            return nullptr;
         }
      }
   }
};

HashTable* HashTable_Alloc(uint32_t buckets, uint32_t flags, void (*freeData)(void*)) {
   if (!std::has_single_bit(buckets)) {
      Panic("%s only takes powers of 2 \n", "HashTable_Alloc");
   }
   auto* table = static_cast<HashTable*>(Util_MallocOrPanic(sizeof(HashTable)));
   auto* storage = Util_CallocOrPanic(buckets, sizeof(std::atomic<Entry*>));
   *table = {static_cast<uint32_t>(std::countr_zero(buckets)), flags, freeData,
             static_cast<std::atomic<Entry*>*>(storage)};
   return table;
}

HashTable* HashTable_AllocOnce(std::atomic<HashTable*>* table, uint32_t buckets, uint32_t flags,
                               void (*freeData)(void*)) {
   HashTable* current = table->load(std::memory_order_acquire);
   if (current == nullptr) {
      HashTable* made = HashTable_Alloc(buckets, flags, freeData);
      if (table->compare_exchange_strong(current, made, std::memory_order_acq_rel)) {
         return made;
      }
      HashTable_Free(made);
   }
   return current;
}

bool HashTable_Insert(HashTable* table, const void* key, void* data) {
   return table->FindOrInsert(key, data) == nullptr;
}

bool HashTable_Lookup(const HashTable* table, const void* key, void** data) {
   Entry* head = table->buckets[table->Hash(key)].load(std::memory_order_acquire);
   Entry* found = table->Find(head, key);
   if (found != nullptr && data != nullptr) {
      *data = found->data;
   }
   return found != nullptr;
}

void* HashTable_LookupOrInsert(HashTable* table, const void* key, void* data) {
   Entry* present = table->FindOrInsert(key, data);
   return present != nullptr ? present->data : data;
}

void HashTable_Clear(HashTable* table) {
   for (uint32_t i = 0; i < table->Count(); ++i) {
      while (Entry* entry = table->buckets[i].load(std::memory_order_relaxed)) {
         table->buckets[i].store(entry->next, std::memory_order_relaxed);
         if (table->freeData != nullptr) {
            table->freeData(entry->data);
         }
         table->FreeEntry(entry);
      }
   }
}

void HashTable_Free(HashTable* table) {
   if (table != nullptr) {
      HashTable_Clear(table);
      free(table->buckets);
      free(table);
   }
}
