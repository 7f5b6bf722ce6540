#pragma once

#include <cstdint>

#include "tarvex/api.h"

// The host and the running process.

// The host's name as a new text, which the caller frees; null when there is none. With its domain
// where the name services know it.
TARVEX_API char* Hostinfo_HostName();

// The path of the running program as a new text. The privilege, 0 or 1, makes no difference; any
// other value gives null.
TARVEX_API char* Hostinfo_GetModulePath(uint32_t privilege);

// Microseconds since 1970, in steps of a millisecond.
TARVEX_API void Hostinfo_GetTimeOfDayMicros(int64_t* time);

// A clock that never goes back.
TARVEX_API uint64_t Hostinfo_TimerNanoseconds();

// The system's release: major, minor and build number for 0, 1 and 2; 0 for any other index.
TARVEX_API uint32_t Hostinfo_OSVersion(uint32_t index);

// Always 99999: the table of codes does not know this system, and callers take that for a recent
// one.
TARVEX_API uint32_t Hostinfo_OSVersionCode();

// 1 when the process exists, 0 when it does not (one that has ended but was not collected by its
// parent among them), 2 when this cannot be told.
TARVEX_API int32_t Hostinfo_QueryProcessExistence(int32_t processId);

// Two numbers that together tell this machine from others: a hash of its name and the address of a
// network adapter. Either is 0 when the system does not tell it. Fixed for the process's life.
TARVEX_API void Hostinfo_MachineID(uint32_t* hostNameHash, uint64_t* hardwareId);
