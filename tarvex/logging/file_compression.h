#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "tarvex/api.h"

namespace Tarvex::System {

// Turn a file into a gzip file and back. The source is deleted when all went well, the destination
// when not. They answer what happened as lines of text, and throw nothing: on success it is one
// line with the time taken. Levels are 0 to 9; -1 means 9. Compression gives up when the process
// ends.
inline constexpr std::string_view kCompressed = "compression of ";  // how success begins
TARVEX_API std::string CompressFile(const std::string& source, const std::string& destination,
                                    int32_t level);
// Expands the first member of the file.
TARVEX_API std::string DecompressFile(const std::string& source, const std::string& destination);

}  // namespace Tarvex::System
