#pragma once

#include <cstdint>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/reader_writer.h"

namespace Tarvex::Service {

// Writes a log to the console as long as somebody reads it. A full pipe or a stopped terminal would
// otherwise stop every thread that logs: after a few seconds it is left alone until its reader goes
// on, who then sees that lines are missing. One thread at a time.
class ConsoleLogWriter : public ObjectImpl, public virtual Writer {
public:
   explicit ConsoleLogWriter(Writer* console) : _console(console) {}

   void Write(const char* data, int32_t length) override;
   void Close() override { _console->Close(); }

private:
   const Ref<Writer> _console;
   bool _isStuck = false;
};

}  // namespace Tarvex::Service
