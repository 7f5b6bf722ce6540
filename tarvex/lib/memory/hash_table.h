#pragma once

#include <atomic>
#include <cstdint>

// A chained hash table from texts or integers to pointers. It has a fixed number of buckets and
// only grows until it is cleared: keys are never removed one by one.
//
// With kHashAtomic any number of threads may insert and look up at once, without a lock. Clearing
// and freeing must not overlap any other use; other tables are for one thread at a time.
struct HashTable;

enum HashTableFlags : uint32_t {
   kHashTextKey = 0,
   kHashTextKeyNoCase = 1,  // ASCII letters compare equal in either case
   kHashIntegerKey = 2,     // the pointer itself is the key
   kHashAtomic = 0x8,
   kHashCopyKeys = 0x10,  // else the caller keeps the texts alive
};

// `buckets` must be a power of two. `freeData`, if any, runs on every value when the table is
// cleared.
HashTable* HashTable_Alloc(uint32_t buckets, uint32_t flags, void (*freeData)(void*));

// The table stored in `*table`, made now if there is none. Safe to call from any thread.
HashTable* HashTable_AllocOnce(std::atomic<HashTable*>* table, uint32_t buckets, uint32_t flags,
                               void (*freeData)(void*));

// False, with nothing changed, when the key is present.
bool HashTable_Insert(HashTable* table, const void* key, void* data);

// `data` may be null.
bool HashTable_Lookup(const HashTable* table, const void* key, void** data);

// The value of the key; `data` itself when it had none.
void* HashTable_LookupOrInsert(HashTable* table, const void* key, void* data);

void HashTable_Clear(HashTable* table);
void HashTable_Free(HashTable* table);
