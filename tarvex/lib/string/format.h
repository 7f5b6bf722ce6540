#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

// The printf engine under every text that the flat layer formats. It follows C99 and the numbered
// arguments of POSIX ("%2$s"), with these differences, on which stored formats rely:
//  - %ld and %lu take 32 bits; 64 bits are %lld, %I64d, %Lu, %qd, and %zu, %Iu, %td, %jd;
//  - %p prints upper-case digits without a prefix;
//  - %ls and %S take UTF-16 (char16_t), printed as UTF-8; %lc takes one UTF-16 unit;
//  - a precision never splits a UTF-8 character.
// An int64_t is a `long` here, so that "%ld" cuts it: write %I64d or %lld.
//
// With a buffer in `*output`, writes at most `size` bytes to it, NUL included. With null in
// `*output`, allocates the text, ignores the size, and stores the text there on success; the caller
// frees it with free(). Returns the length of the full text, which may exceed the buffer, or -1 on
// failure (over 2,147,483,647 bytes, no memory, a value that cannot be converted).
int bsd_vsnprintf(char** output, size_t size, const char* format, va_list arguments) noexcept;

enum class BsdFmt_Type : uint8_t {
   kNone,
   kInt,         // 32 bits: integers, characters, and the "*" of a width or precision
   kInt64,       // 64 bits: every other integer
   kDouble,      //
   kPointer,     // %p
   kString,      // %s
   kWideString,  // %S, %ls: const char16_t*
   kCount,       // %n
};

struct BsdFmt_Argument {
   BsdFmt_Type type = BsdFmt_Type::kNone;
   union {
      int64_t integer = 0;
      double real;
      const void* pointer;
   };
};

// The same with the arguments in an array, the one of position 1 first. The call fails when a
// conversion asks for a position that is missing or holds another type.
int BsdFmt_FormatArguments(char** output, size_t size, const char* format,
                           const BsdFmt_Argument* arguments, size_t count) noexcept;
