#pragma once

#include <cstdint>

#include "tarvex/lib/string/format.h"
#include "tarvex/lib/string/format_output.h"

namespace BsdFmt {

// kQuad and kSize are both 64 bits; only kLong and kQuad make a text wide.
enum class Length : uint8_t { kNone, kChar, kShort, kLong, kQuad, kSize };

// One conversion of a format, as "%-8.3lld" gives it.
struct Conversion {
   bool alternate = false;
   bool left = false;
   bool zeros = false;
   bool grouping = false;
   char sign = '\0';  // for values that are not negative
   Length length = Length::kNone;
   char letter = '\0';
   int width = 0;
   int precision = -1;

   bool Is64() const { return length == Length::kQuad || length == Length::kSize; }
   bool IsWide() const { return length == Length::kLong || length == Length::kQuad; }
};

// The type of the argument that the conversion takes; kNone for a letter that stands for itself.
BsdFmt_Type ArgumentType(const Conversion& c);

// False when the value cannot be converted.
bool WriteConversion(BsdFmt_Output& out, const Conversion& c, BsdFmt_Type type,
                     const BsdFmt_Argument& argument);

}  // namespace BsdFmt
