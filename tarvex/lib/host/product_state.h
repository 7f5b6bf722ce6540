#pragma once

#include <cstdint>

#include "tarvex/api.h"

// The product that hosts the library. Built-in values stand until the host sets its own, once.
// Texts stay valid until the process ends.

// Keeps copies of the texts; a null text leaves the built-in one. A second call changes nothing and
// logs a warning.
TARVEX_API void ProductState_Set(uint32_t product, const char* name, const char* version,
                                 uint32_t buildNumber, uint32_t ignored = 0,
                                 const char* ignoredText1 = nullptr,
                                 const char* ignoredText2 = nullptr,
                                 const char* ignoredText3 = nullptr);

// The product code is a set of bits; the second form is true when it has any bit of the mask.
TARVEX_API uint32_t ProductState_GetProduct();
TARVEX_API bool ProductState_IsProduct(uint32_t mask);

TARVEX_API const char* ProductState_GetName();
TARVEX_API const char* ProductState_GetVersion();
TARVEX_API uint32_t ProductState_GetBuildNumber();
TARVEX_API const char* ProductState_GetBuildType();

// These two are made from the values of the first request, and stay when the state is set later.
TARVEX_API const char* ProductState_GetBuildNumberString();
TARVEX_API const char* ProductState_GetRegistryPath();

// The same path for another product; the caller frees it.
TARVEX_API char* ProductState_GetRegistryPathForName(const char* name);
