#pragma once

#include <cstdint>
#include <vector>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/reader_writer.h"

namespace Tarvex::Service {

// The last places that threads passed, to be read after a failure. Any thread may record and dump.
class TARVEX_API TraceHistory : public System::LockableObjectImpl {
public:
   explicit TraceHistory(int32_t capacity);

   // Ignores address 0, which marks an empty entry.
   void Record(uint64_t threadId, uint64_t address);
   // All entries as they lie in memory.
   void DumpAll(Writer* out);
   // The newest first, one less than the capacity at most.
   void DumpRecent(Writer* out);

private:
   struct Entry {
      uint64_t threadId;
      uint64_t address;
   };

   std::vector<Entry> _entries TARVEX_GUARDED_BY(this);
   size_t _current TARVEX_GUARDED_BY(this) = 0;  // where the next one goes; always empty
};

}  // namespace Tarvex::Service
