#pragma once

#include <cstdint>

#include "tarvex/core/reader_writer.h"

namespace Tarvex::Service {

// Writes a log to standard output for as long as somebody reads it. A full pipe or a stopped
// terminal would otherwise stop every thread that logs: after a few seconds it is left alone until
// its reader goes on, who then sees that lines are missing. One thread at a time.
class ConsoleLogWriter : public ObjectImpl, public virtual Writer {
public:
   void Write(const char* data, int32_t length) override;
   void Close() override {}

private:
   bool _isStuck = false;
};

}  // namespace Tarvex::Service
