#pragma once

#include <cerrno>
#include <cstdint>
#include <string>

#include "tarvex/platform/file.h"

// What the sources of file.h share.
namespace Tarvex::Platform {

// Repeats a system call for as long as signals interrupt it.
template <typename Call>
auto Uninterrupted(Call call) {
   auto result = call();
   while (result == -1 && errno == EINTR) {
      result = call();
   }
   return result;
}

// Sets the last error from errno for a failed operation on a native path. Always false.
bool FailForPath(const std::string& native);

FileType TypeFromMode(uint32_t mode);

}  // namespace Tarvex::Platform
