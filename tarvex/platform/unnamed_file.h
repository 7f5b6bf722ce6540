#pragma once

#include <cstdint>
#include <string>

#include "tarvex/platform/file.h"

// Files that nobody sees until they are complete: when the process ends before, nothing is left.
namespace Tarvex::Platform {

// A file for writing without a name in a directory. Fails where the file system has none.
FileDescriptor CreateUnnamedFile(const std::string& directory, uint32_t mode);

// A file for reading and writing that nobody else can open, and that ends with its descriptor: on
// every file system, or in memory. The directory is a native path.
FileDescriptor CreateScratchFile(const std::string& directory);
FileDescriptor CreateMemoryFile();

// Gives it a name in that directory. A file that has the name goes, or it fails with 80.
bool NameFile(int descriptor, const std::string& path, bool replace = true);

}  // namespace Tarvex::Platform
