#pragma once

// Short ways to Panic. Not for hosts, whose own macros may have these names.

#include "tarvex/lib/report/report.h"

#define NOT_REACHED() Panic("NOT_REACHED %s:%d\n", __FILE_NAME__, __LINE__)
#define NOT_IMPLEMENTED() Panic("NOT_IMPLEMENTED %s:%d\n", __FILE_NAME__, __LINE__)
#define VERIFY(condition)                                  \
   do {                                                    \
      if (!(condition)) [[unlikely]] {                     \
         Panic("VERIFY %s:%d\n", __FILE_NAME__, __LINE__); \
      }                                                    \
   } while (0)
