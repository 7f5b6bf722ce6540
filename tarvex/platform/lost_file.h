#pragma once

#include <cstdint>

// For a process in a crash: these neither allocate nor lock. Paths are native.
namespace Tarvex::Platform {

// Makes the folders in which the path lies, as far as they are missing. A failure shows when the
// path is used. The text is changed meanwhile.
void MakeParentFolders(char* path);

// When the file that the descriptor is open for no longer has the path's name, the descriptor leads
// to the end of a file that has it, made if need be. Otherwise, or on failure, nothing changes.
void ReplaceLostFile(int32_t descriptor, const char* path);

}  // namespace Tarvex::Platform
