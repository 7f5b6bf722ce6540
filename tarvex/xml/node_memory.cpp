#include "tarvex/xml/node_memory.h"

#include <atomic>
#include <cstdint>
#include <new>

namespace Tarvex::Xml {

namespace {

// One node that lives on keeps its block, so a block holds a dozen or so. The address sanitizer
// needs each node in an allocation of its own.
#ifdef __SANITIZE_ADDRESS__
constexpr size_t kBlockSize = 0;
#else
constexpr size_t kBlockSize = 2000;
#endif

// Stands for the thread that still fills the block.
constexpr int64_t kFilling = int64_t{1} << 32;

struct Block {
   std::atomic<int64_t> users{kFilling};

   void Release(int64_t count) {
      if (users.fetch_sub(count, std::memory_order_acq_rel) == count) {
         this->~Block();
         ::operator delete(this);
      }
   }
};

// In front of each node.
struct Header {
   Block* block;
};

class Filler {
public:
   ~Filler() { Finish(); }

   void* Allocate(size_t size) {
      size += sizeof(Header);
      if (size > _left) {
         Finish();
         const size_t capacity = size > kBlockSize ? size : kBlockSize;
         _block = new (::operator new(sizeof(Block) + capacity)) Block;
         _next = reinterpret_cast<char*>(_block + 1);
         _left = capacity;
      }
      auto* header = new (_next) Header{_block};
      _next += size;
      _left -= size;
      ++_count;
      return header + 1;
   }

private:
   void Finish() {
      if (_block) {
         _block->Release(kFilling - _count);
      }
      _block = nullptr;
      _left = 0;
      _count = 0;
   }

   Block* _block = nullptr;
   char* _next = nullptr;
   size_t _left = 0;
   int64_t _count = 0;  // nodes made in the block
};

}  // namespace

void* AllocateNode(size_t size) {
   static thread_local Filler filler;
   return filler.Allocate(size);
}

void FreeNode(void* memory) {
   (static_cast<Header*>(memory) - 1)->block->Release(1);
}

}  // namespace Tarvex::Xml
