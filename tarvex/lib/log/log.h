#pragma once

#include <cstdarg>
#include <cstdint>

#include "tarvex/api.h"
#include "tarvex/lib/report/report.h"  // Log and Warning

// The log of the flat layer. A message begins with the name of the reporting function, a colon and
// a blank, and ends with a newline. Formats are those of lib/string/format.h.
//
// Until the first output is registered, messages up to level info wait in a 64 KB buffer whose
// oldest lines give way. Logging changes neither the thread's last system error nor errno, so that
// the error of a failed call can be read after the failure is logged.

enum LogLevel : int32_t {
   kLogAudit = 100,  // passes every threshold
   kLogPanic = 105,
   kLogError = 110,
   kLogWarning = 115,
   kLogNotice = 120,
   kLogInfo = 125,
   kLogVerbose = 130,
   kLogTrivia = 135,
   kLogDebug = 140,  // and debug1 to debug10 up to 150
};

// A level that is none of the above is taken as info.
TARVEX_API void Log_Level(int32_t level, const char* format, ...);
TARVEX_API void LogV(int32_t level, const char* format, va_list arguments);

// Gets each line of a message by itself, with its newline if it has one, and may change the text in
// place. Runs on the thread that logs, with no lock held; calls of different threads may overlap,
// and it may log itself.
using LogCallback = void (*)(int32_t level, char* line);

struct LogOutput;

// An output that hands lines up to `level` (-1 for none) to a callback. Null when the name is
// empty, the callback null or the level neither -1 nor within 100 to 150.
TARVEX_API LogOutput* Log_NewCustomOutput(const char* name, LogCallback callback, int32_t level);

// Registers an output for the rest of the process's life; the first one gets all that waits. False
// when its name is taken or ten are registered.
TARVEX_API bool Log_RegisterOutput(LogOutput* output);

// Frees an output that is not registered, and leaves a registered one alone.
TARVEX_API void Log_DisposeOutput(LogOutput* output);

// Makes and registers an output named "custom". Null when either fails.
TARVEX_API LogOutput* Log_RegisterCustomOutput(int32_t ignored, LogCallback callback,
                                               int32_t level);

// Keeps the identity of the product in the process's memory, for whoever reads its core dump. Each
// value is kept from the first call that gives it.
TARVEX_API void Log_SetIdentity(const char* productName, const char* version,
                                const char* buildNumber, const char* buildType);
