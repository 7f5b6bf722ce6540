#pragma once

#include <sys/procfs.h>

#include <cstdint>

#include "tarvex/platform/error.h"

// The form of a core file. For core_file.cpp, which decides when one is written and by whom.
namespace Tarvex::Platform {

struct ThreadRegisters {
   int32_t id;
   elf_gregset_t values;
};

// Writes the memory of the calling process to an empty file, with these threads of the process
// `processId`; the first is the one that a debugger shows. Allocates nothing and uses nothing but
// system calls. One call at a time.
Errno WriteCoreImage(int descriptor, int32_t processId, const ThreadRegisters* threads,
                     int32_t threadCount);

}  // namespace Tarvex::Platform
