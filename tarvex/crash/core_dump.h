#pragma once

#include <cstdint>
#include <string>

#include "tarvex/api.h"

// Core dumps of the running process: files that a debugger opens together with the program. They
// are numbered ("name-1.dmp") in a folder of their own and readable by the owner only, since they
// hold all that the process knew.
namespace Tarvex::System {

enum class CompressionType : int32_t { kNone = 0, kCompressOlder = 1 };

// Writes a dump, and returns when it is complete or has failed, which is logged. Returns at once
// when another dump is being written. Other threads stand still for a moment: system calls in which
// they wait, such as pause, may end early, as after any signal.
TARVEX_API void GenerateCoreDump();

// Where dumps go: by default to the user's data folder, under the program's name. These settings
// belong to start-up; the limit and the compression no longer change after the first dump.
TARVEX_API void SetErrorLocation(const std::string& baseName, const std::string& directory);
TARVEX_API bool SetCoreDumpDirectory(const std::string& directory);
TARVEX_API void SetCoreDumpMaxFiles(int32_t count);  // -1: no limit
TARVEX_API void SetCoreDumpCompression(CompressionType type);
// Kept for hosts that set it: a dump always holds the whole process.
TARVEX_API void SetCoreDumpParameters(int32_t type);

}  // namespace Tarvex::System
