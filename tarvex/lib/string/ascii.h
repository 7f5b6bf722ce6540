#pragma once

#include <algorithm>
#include <string_view>

// The characters of ASCII, whatever the locale. Bytes beyond it are neither digit nor letter and
// have no case.

inline constexpr char kLowerHexDigits[] = "0123456789abcdef";
inline constexpr char kUpperHexDigits[] = "0123456789ABCDEF";

constexpr bool Ascii_IsDigit(char c) {
   return c >= '0' && c <= '9';
}

constexpr bool Ascii_IsUpper(char c) {
   return c >= 'A' && c <= 'Z';
}

constexpr bool Ascii_IsLower(char c) {
   return c >= 'a' && c <= 'z';
}

constexpr bool Ascii_IsLetter(char c) {
   return Ascii_IsUpper(c) || Ascii_IsLower(c);
}

constexpr char Ascii_ToLower(char c) {
   return Ascii_IsUpper(c) ? static_cast<char>(c - 'A' + 'a') : c;
}

constexpr char Ascii_ToUpper(char c) {
   return Ascii_IsLower(c) ? static_cast<char>(c - 'a' + 'A') : c;
}

// -1 for what is no hex digit.
constexpr int Ascii_HexValue(char c) {
   if (Ascii_IsDigit(c)) {
      return c - '0';
   }
   const char lower = Ascii_ToLower(c);
   return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

constexpr bool Ascii_EqualIgnoringCase(std::string_view a, std::string_view b) {
   return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                     [](char x, char y) { return Ascii_ToLower(x) == Ascii_ToLower(y); });
}
