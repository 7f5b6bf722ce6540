#pragma once

#include <cstdint>

namespace Tarvex::System {

// A key for thread-local values has its index in the low bits and a version, never 0, above them.
constexpr int32_t kTlsIndexBits = 17;

constexpr uint32_t TlsIndex(uint32_t key) {
   return key & ((1u << kTlsIndexBits) - 1);
}

constexpr uint32_t TlsVersion(uint32_t key) {
   return key >> kTlsIndexBits;
}

}  // namespace Tarvex::System
