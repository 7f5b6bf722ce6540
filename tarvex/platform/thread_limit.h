#pragma once

#include <cstdint>
#include <string>

namespace Tarvex::Platform {

// How many threads the system lets this process have, or INT64_MAX. Others count too: the limit of
// a user is for all processes of that user, and the limit of a control group, or of one above it,
// for all in the group.
int64_t GetThreadLimit();

// The part of it that the control groups set. The root is another one than "/" in tests.
int64_t GetGroupThreadLimit(const std::string& root);

}  // namespace Tarvex::Platform
