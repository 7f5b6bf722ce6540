#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr size_t kSha256Size = 32;

void SHA256Digest(const void* data, size_t size, uint8_t digest[kSha256Size]);
