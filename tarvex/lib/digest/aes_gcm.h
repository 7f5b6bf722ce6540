#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// Encryption by AES-256-GCM, whose tag proves both the data and the text sealed with them, which is
// not stored. A nonce must never serve one key twice.
inline constexpr size_t kAesGcmKeySize = 32;
inline constexpr size_t kAesGcmNonceSize = 12;
inline constexpr size_t kAesGcmTagSize = 16;

// Writes as many bytes as `data` has, and the tag.
[[nodiscard]] bool AesGcm_Encrypt(std::string_view key, const uint8_t* nonce,
                                  std::string_view sealed, std::string_view data, uint8_t* out,
                                  uint8_t* tag);

// False, with nothing of the data left in `out`, when they or what was sealed have changed.
[[nodiscard]] bool AesGcm_Decrypt(std::string_view key, const uint8_t* nonce,
                                  std::string_view sealed, std::string_view data,
                                  const uint8_t* tag, uint8_t* out);
