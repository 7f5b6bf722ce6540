#pragma once

#include <cstddef>
#include <cstdint>

#include "tarvex/api.h"

// Identifiers of the host, and new random ones.
//
// A UUID is written in one of two forms. Spaced: "33 22 11 00 55 44 77 66-88 99 aa bb cc dd ee ff".
// Joined: "33221100-5544-7766-8899-aabbccddeeff". Both hold the 16 bytes in the same order.
// Functions that return a plain char* return a new text, which the caller frees.

TARVEX_API char* UUID_FormatSpaced(const uint8_t bytes[16]);

// Writes the joined form of a spaced text, cut to the buffer, which may be the text's own. Null,
// with nothing written, when the text is not of the spaced form.
TARVEX_API char* UUID_FormatRfc4122(const char* text, char* buffer, size_t size);

// A digest of the host, the time and random bytes; false when there are no random bytes.
[[nodiscard]] TARVEX_API bool UUID_CreateRandomBytes(uint8_t digest[20]);

// A new UUID in the spaced form, whose first byte is 0x52. Panics when there are no random bytes.
TARVEX_API char* UUID_CreateRandom();

// The id of this installation in the joined form, the same for every user and after a restart. Made
// from the host's name and network address where the system keeps none; empty when these are
// missing too.
TARVEX_API const char* UUID_GetMachineGuid();
TARVEX_API char* UUID_GetHostUuidText();

// The same id in the spaced form, in the byte order of firmware tables, in which the first three
// fields are turned round.
TARVEX_API const char* UUID_GetHardwareUuid();
TARVEX_API char* UUID_GetHardwareUuidText();

// The name and vendor that the machine's firmware gives, and the installation's id. Each
// out-parameter may be null. False, with all of them null, when the firmware does not tell what is
// asked.
TARVEX_API bool WMI_GetComputerSystemProduct(char** name, char** uuid, char** vendor);
