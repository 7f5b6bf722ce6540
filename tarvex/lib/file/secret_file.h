#pragma once

#include <string>

#include "tarvex/lib/memory/secret.h"

// Reads a whole file that may hold secrets. A failure is the last error; a file of 2 GB or more is
// refused.
bool File_ReadSecret(const std::string& path, SecretBytes& bytes);
