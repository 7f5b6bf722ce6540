#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdlib>
#include <limits>

#include "tarvex/core/string_util.h"

namespace Tarvex::StringUtil {

namespace {

constexpr bool IsSpace(char c) {
   return c == ' ' || (c >= '\t' && c <= '\r');
}

// Converts with strtol's manners: leading white space and a sign are accepted; behind the number
// only blanks and line ends may stand.
template <typename T>
T ParseWithBase(const std::string& text, int base) {
   char* stop = nullptr;
   errno = 0;
   const long long value = strtoll(text.c_str(), &stop, base);
   // A minus sign negates an unsigned number modulo 2 to the 32nd.
   constexpr long long kMost = std::is_unsigned_v<T> ? UINT32_MAX : INT32_MAX;
   constexpr long long kLeast = std::is_unsigned_v<T> ? -kMost : INT32_MIN;
   // A number past 32 bits is out of range whatever follows it.
   if (errno == ERANGE || value < kLeast || value > kMost) {
      throw NumberRangeException();
   }
   const char* end = text.data() + text.size();
   while (stop != end && (*stop == '\t' || *stop == '\n' || *stop == '\r' || *stop == ' ')) {
      ++stop;
   }
   if (stop != end) {
      throw NumberFormatException();
   }
   if constexpr (sizeof(T) < sizeof(int32_t)) {
      if (value < std::numeric_limits<T>::min() || value > std::numeric_limits<T>::max()) {
         throw NumberRangeException();
      }
   }
   return static_cast<T>(value);
}

// Whether a number that does not fit is too small and not too large: whether its first digit other
// than 0 stands behind the point, once the exponent has moved that.
bool IsNextToZero(const char* text, const char* end) {
   const char* const exponent =
         std::find_if(text, end, [](char c) { return c == 'e' || c == 'E'; });
   const char* const point = std::find(text, exponent, '.');
   const char* const first =
         std::find_if(text, exponent, [](char c) { return c >= '1' && c <= '9'; });
   const int64_t place = first < point ? point - first : point - first + 1;
   const char* moved = exponent == end ? end : exponent + 1;
   const bool isNegative = moved != end && *moved == '-';
   moved += moved != end && (*moved == '-' || *moved == '+') ? 1 : 0;
   int64_t distance = 0;
   if (std::from_chars(moved, end, distance).ec == std::errc::result_out_of_range) {
      return isNegative;
   }
   return (isNegative ? -distance : distance) + place <= 0;
}

// Blanks around a number are no part of it, but nothing of the text may be left over otherwise.
template <typename T>
T ParseReal(const std::string& text) {
   const char* begin = text.data();
   const char* end = begin + text.size();
   if (begin != end && *begin == '+' && begin + 1 != end && begin[1] != '-') {
      ++begin;
   }
   T value{};
   const auto result = std::from_chars(begin, end, value);
   if (result.ec == std::errc::result_out_of_range && result.ptr == end &&
       IsNextToZero(begin, end)) {
      return *begin == '-' ? -T{0} : T{0};
   }
   if (result.ec != std::errc() || result.ptr != end) {
      throw NumberFormatException();
   }
   return value;
}

}  // namespace

int32_t ParseInt(const std::string& text) {
   return ParseWithBase<int32_t>(text, 10);
}

int32_t ParseInt16(const std::string& text) {
   return ParseWithBase<int32_t>(text, 16);
}

uint32_t ParseUInt(const std::string& text) {
   return ParseWithBase<uint32_t>(text, 10);
}

int16_t ParseShort(const std::string& text) {
   return ParseWithBase<int16_t>(text, 10);
}

uint16_t ParseUShort(const std::string& text) {
   return ParseWithBase<uint16_t>(text, 10);
}

signed char ParseByte(const std::string& text) {
   return ParseWithBase<signed char>(text, 10);
}

int64_t ParseLong(const std::string& text) {
   const char* begin = text.data();
   const char* end = begin + text.size();
   if (begin != end && *begin == '+') {
      ++begin;
      if (begin != end && *begin == '-') {
         throw NumberFormatException();
      }
   }
   if (begin == end || (*begin == '-' && begin + 1 == end)) {
      return 0;
   }
   int64_t value = 0;
   const auto result = std::from_chars(begin, end, value);
   if (result.ptr != end || result.ec == std::errc::invalid_argument) {
      throw NumberFormatException();
   }
   if (result.ec == std::errc::result_out_of_range) {
      throw NumberRangeException();
   }
   return value;
}

uint64_t ParseHexToUInt64(const std::string& text) {
   const char* next = text.data();
   const char* end = next + text.size();
   while (next != end && IsSpace(*next)) {
      ++next;
   }
   if (next == end) {
      return 0;
   }
   const bool negative = *next == '-';
   if (negative || *next == '+') {
      ++next;
   }
   if (end - next >= 2 && next[0] == '0' && (next[1] == 'x' || next[1] == 'X')) {
      next += 2;
   }
   if (next == end) {
      throw NumberFormatException();
   }
   uint64_t value = 0;
   const auto result = std::from_chars(next, end, value, 16);
   if (result.ec == std::errc::result_out_of_range) {
      throw NumberRangeException();
   }
   for (next = result.ptr; next != end; ++next) {
      if (!IsSpace(*next)) {
         throw NumberFormatException();
      }
   }
   return negative ? -value : value;
}

float ParseFloat(const std::string& text) {
   return ParseReal<float>(text);
}

double ParseDouble(const std::string& text) {
   return ParseReal<double>(text);
}

}  // namespace Tarvex::StringUtil
