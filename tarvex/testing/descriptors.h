#pragma once

#include <algorithm>
#include <filesystem>

// How many descriptors the process has open.
inline size_t CountDescriptors() {
   return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}
