#pragma once

#include <cstdint>

// Sleeps at least this long, in steps of whole milliseconds.
void Util_SleepMicroseconds(int32_t count);

// The calling thread's name for log lines, valid while the thread lives.
const char* Util_GetThreadName();
