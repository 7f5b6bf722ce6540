#pragma once

namespace Tarvex::Platform {

// How the process's current locale writes numbers. Safe to ask from any thread; the grouping text
// lives as long as the locale stays set.
struct NumericLocale {
   char decimalPoint;
   char thousandsSeparator;  // NUL when the locale has none
   const char* grouping;     // sizes of the groups from the last digit on; empty for no grouping
};

NumericLocale CurrentNumericLocale();

}  // namespace Tarvex::Platform
