#pragma once

#include <cstddef>

namespace Tarvex::Xml {

// Memory for the nodes of trees. Those that a thread makes one after another lie side by side in
// small blocks, which makes large trees faster to build, to walk and to destroy. A block is freed
// with the last of its nodes, by whichever thread.
void* AllocateNode(size_t size);
void FreeNode(void* memory);

// The same for what a node keeps in a container.
template <typename T>
struct NodeAllocator {
   using value_type = T;

   NodeAllocator() = default;
   template <typename U>
   NodeAllocator(const NodeAllocator<U>&) {}

   T* allocate(size_t count) { return static_cast<T*>(AllocateNode(count * sizeof(T))); }
   void deallocate(T* memory, size_t) { FreeNode(memory); }
   bool operator==(const NodeAllocator&) const { return true; }
};

}  // namespace Tarvex::Xml
