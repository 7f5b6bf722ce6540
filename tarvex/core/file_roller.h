#pragma once

#include "tarvex/core/reader_writer.h"

struct FileIODescriptor;

namespace Tarvex::System {

// Makes the next file of a numbered series and keeps the series within its limits.
class TARVEX_API FileRoller : public virtual Object {
public:
   virtual void RollWriter(Ref<Writer>& out) = 0;
   // Leaves the new file open in `out`, which the caller closes.
   virtual void RollFileIO(FileIODescriptor* out) = 0;
};

}  // namespace Tarvex::System
