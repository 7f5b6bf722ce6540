#pragma once

#include "tarvex/core/reader_writer.h"

namespace Tarvex::Service {

// Writes the line that stands at the top of every log file: time, program, version and process.
void WriteLogHeader(Writer* out);

}  // namespace Tarvex::Service
