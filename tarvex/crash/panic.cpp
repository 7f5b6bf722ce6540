/*
 * Marks the process as panicking before anything else, formats the message into 4096 bytes of
 * stack and passes it to PanicExit.
 */
#include "tarvex/lib/report/panic.h"

#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/system/exit.h"

void Panic(const char* format, ...) {
   MXUser_SetInPanic();
   va_list arguments;
   va_start(arguments, format);
   Tarvex::Vpanic(format, arguments);
}

void Tarvex::Vpanic(const char* format, va_list arguments) {
   MXUser_SetInPanic();
   char message[4096];
   Str_Vsnprintf(message, sizeof message, format, arguments);
   PanicExit(message);
}
