#pragma once

#include <cstdint>
#include <fstream>

// How much memory the process takes.
inline int64_t GetResidentPages() {
   int64_t all = 0, resident = 0;
   std::ifstream("/proc/self/statm") >> all >> resident;
   return resident;
}
