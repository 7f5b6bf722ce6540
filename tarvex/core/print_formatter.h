#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "tarvex/core/object.h"

namespace Tarvex {

class Throwable;
class Writer;
namespace Xml {
class Node;
}

// One argument of the positional formatter. A message refers to its arguments by "%" and one digit
// from 1 to 9 and writes "%%" for a percent sign. Refers to texts and objects without copying them:
// made for one formatting call, it must not outlive its argument.
class TARVEX_API PrintFormatter {
public:
   union FormatValue {
      bool boolean;
      char character;
      int32_t int32;
      uint32_t uint32;
      int64_t int64;
      uint64_t uint64;
      float single;
      double real;
      const void* pointer;
   };

   // A second argument is a printf-style format for the value; kinds that need none ignore it.
   PrintFormatter(bool value, const char* format = nullptr);
   PrintFormatter(char value, const char* format = nullptr);
   PrintFormatter(signed char value, const char* format = nullptr);
   PrintFormatter(int value, const char* format = nullptr);
   PrintFormatter(unsigned int value, const char* format = nullptr);
   PrintFormatter(long value, const char* format = nullptr);
   PrintFormatter(unsigned long value, const char* format = nullptr);
   PrintFormatter(long long value, const char* format = nullptr);
   PrintFormatter(unsigned long long value, const char* format = nullptr);
   PrintFormatter(const char* value, const char* format = nullptr);
   PrintFormatter(const std::string& value, const char* format = nullptr);
   PrintFormatter(const std::string_view& value, const char* format = nullptr);
   // A text that only a conversion makes, of a path say, would not live until it is printed.
   PrintFormatter(std::string&& value, const char* format = nullptr) = delete;
   PrintFormatter(std::string_view&& value, const char* format = nullptr) = delete;
   PrintFormatter(const Object* value, const char* format = nullptr);
   PrintFormatter(const void* value, const char* format = nullptr);
   PrintFormatter(float value, const char* format = nullptr);
   PrintFormatter(double value, const char* format = nullptr);
   PrintFormatter(const Xml::Node* value, const char* format = nullptr);
   PrintFormatter(const std::exception* value, const char* format = nullptr);
   PrintFormatter(const Throwable* value, const char* format = nullptr);
   template <typename T>
   PrintFormatter(const Ref<T>& value) : PrintFormatter(value.Get()) {}

   void Print(Writer* writer) const;
   void PrintToString(std::string& out) const;
   void AppendToString(std::string& out) const;
   std::string ToString() const;
   // An estimate of the text's length, to grow a string once.
   size_t GetSize() const;

protected:
   using FormatFunction = void (*)(Writer* writer, const FormatValue& value, const char* format);

   // For custom formatters: `function` writes the value.
   PrintFormatter(FormatFunction function, FormatValue value, const char* format = nullptr);

private:
   friend struct FormatEngine;

   uint8_t _kind;
   FormatValue _value;
   FormatFunction _function = nullptr;
   const char* _format = nullptr;
};

// Prints the runtime's message for an errno value.
class TARVEX_API ErrnoFormatter : public PrintFormatter {
public:
   explicit ErrnoFormatter(int32_t code);
};

namespace Detail {

TARVEX_API std::string ASPrintInternal(const char* format, const PrintFormatter* arguments,
                                       size_t count);
TARVEX_API void AppendToStringInternal(std::string& out, const char* format,
                                       const PrintFormatter* arguments, size_t count);
TARVEX_API void PrintInternal(Writer* writer, const char* format, const PrintFormatter* arguments,
                              size_t count);

// The arguments of one call, wrapped.
template <size_t kCount>
struct FormatterArray {
   PrintFormatter items[kCount];
};

template <typename... Arguments>
FormatterArray<sizeof...(Arguments)> WrapArguments(const Arguments&... arguments) {
   static_assert(sizeof...(Arguments) <= 9, "a message refers to its arguments by one digit");
   return {{PrintFormatter(arguments)...}};
}

}  // namespace Detail

// Formats into a new string.
template <typename First, typename... Rest>
std::string ASPrint(const char* format, const First& first, const Rest&... rest) {
   const auto wrapped = Detail::WrapArguments(first, rest...);
   return Detail::ASPrintInternal(format, wrapped.items, 1 + sizeof...(Rest));
}

// Appends to a string.
template <typename First, typename... Rest>
void AppendToString(std::string& out, const char* format, const First& first, const Rest&... rest) {
   const auto wrapped = Detail::WrapArguments(first, rest...);
   Detail::AppendToStringInternal(out, format, wrapped.items, 1 + sizeof...(Rest));
}

// Writes to a writer.
template <typename First, typename... Rest>
void Print(Writer* writer, const char* format, const First& first, const Rest&... rest) {
   const auto wrapped = Detail::WrapArguments(first, rest...);
   Detail::PrintInternal(writer, format, wrapped.items, 1 + sizeof...(Rest));
}

}  // namespace Tarvex
