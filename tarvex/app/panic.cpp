/*
 * Prints a formatted message to stderr and ends the process with code 255, without running exit
 * handlers or destructors.
 */
#include "tarvex/lib/log/panic.h"

#include <cstdio>
#include <cstdlib>

#include "tarvex/lib/lock/mx_user.h"

void Panic(const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   Tarvex::Vpanic(format, arguments);
}

void Tarvex::Vpanic(const char* format, va_list arguments) {
   MXUser_SetInPanic();
   vfprintf(stderr, format, arguments);
   fflush(stderr);
   _Exit(255);
}
