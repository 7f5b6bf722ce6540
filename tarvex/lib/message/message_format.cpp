#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/lib/log/error_text.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/message/message.h"
#include "tarvex/lib/message/message_id.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/string/format.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/lib/unicode/codeset.h"

namespace {

constexpr int32_t kMalformed = -2;
constexpr uint32_t kLargestNumber = 0xCCCCCCC;

// Reads digits at the front of the text. False when the number is too large.
bool ReadNumber(std::string_view& text, uint32_t& number) {
   number = 0;
   bool fits = true;
   for (; !text.empty() && Ascii_IsDigit(text.front()); text.remove_prefix(1)) {
      fits = fits && number <= kLargestNumber / 10;
      number = fits ? number * 10 + (text.front() - '0') : 0;
   }
   return fits && number <= kLargestNumber;
}

// A specifier behind its position.
struct Specifier {
   int32_t _precision = -1;
   char _modifier = '\0';  // H for hh, L for ll, q, I64 and L, z for Z and I alone
   char _conversion = '\0';
   int32_t _status = 0;
};

// Takes one specifier from the front of the text, which may go on behind it.
Specifier TakeSpecifier(std::string_view& text) {
   Specifier specifier;
   const auto take = [&text](std::string_view prefix) {
      const bool found = text.starts_with(prefix);
      text.remove_prefix(found ? prefix.size() : 0);
      return found;
   };
   text.remove_prefix(std::min(text.find_first_not_of(" #'+-0"), text.size()));
   uint32_t number = 0;
   bool numbersFit = ReadNumber(text, number);
   if (take(".")) {
      numbersFit = ReadNumber(text, number) && numbersFit;
      specifier._precision = static_cast<int32_t>(number);
   }
   constexpr struct {
      std::string_view _text;
      char _modifier;
   } kModifiers[] = {{"hh", 'H'},  {"h", 'h'},    {"ll", 'L'}, {"l", 'l'}, {"L", 'L'},
                     {"q", 'L'},   {"j", 'j'},    {"t", 't'},  {"z", 'z'}, {"Z", 'z'},
                     {"I64", 'L'}, {"I32", '\0'}, {"I", 'z'}};
   for (const auto& modifier : kModifiers) {
      if (take(modifier._text)) {
         specifier._modifier = modifier._modifier;
         break;
      }
   }
   constexpr std::string_view kConversions = "ACEFGSXacdefginopsux";
   if (text.empty() || kConversions.find(text.front()) == std::string_view::npos) {
      specifier._status = kMalformed;
      return specifier;
   }
   specifier._conversion = text.front();
   text.remove_prefix(1);
   specifier._status = numbersFit ? 0 : kMalformed;
   return specifier;
}

MsgFmtType TypeOf(const Specifier& specifier) {
   const bool wide = strchr("Ljtz", specifier._modifier) != nullptr && specifier._modifier != '\0';
   switch (specifier._conversion) {
      case 'd':
      case 'i':
      case 'o':
      case 'u':
      case 'x':
      case 'X':
         return wide ? kMsgFmtInt64 : kMsgFmtInt;
      case 'c':
      case 'C':
         return kMsgFmtInt;
      case 'p':
         return kMsgFmtPointer;
      case 'S':
         return kMsgFmtWideString;
      case 's':
         return specifier._modifier != '\0' && strchr("Ljl", specifier._modifier) != nullptr
                      ? kMsgFmtWideString
                      : kMsgFmtString;
      default:
         return kMsgFmtDouble;
   }
}

// What a format asks for, position by position as the specifiers come.
struct Wanted {
   struct Entry {
      uint32_t _position;
      MsgFmtType _type;
      int32_t _precision;
   };
   std::vector<Entry> _entries;
   char* _error = nullptr;
};

int32_t MsgFmtGetArg1(void* clientData, const char* position, size_t positionLength,
                      const char* type, size_t typeLength) {
   Wanted& wanted = *static_cast<Wanted*>(clientData);
   const auto posLength = static_cast<int>(positionLength);
   const auto textLength = static_cast<int>(typeLength);
   std::string_view digits(position, positionLength);
   std::string_view rest(type, typeLength);
   auto number = static_cast<uint32_t>(wanted._entries.size() + 1);
   const bool positionFits = digits.empty() || ReadNumber(digits, number);
   const Specifier specifier = TakeSpecifier(rest);
   if (specifier._status != 0 || !positionFits) {
      wanted._error = Str_Asprintf(
            nullptr, "MsgFmtGetArg1: bad specifier, status %d, pos \"%.*s\", type \"%.*s\"",
            kMalformed, posLength, position, textLength, type);
      return -1;
   }
   if (specifier._conversion == 'n') {
      wanted._error =
            Str_Asprintf(nullptr, "MsgFmtGetArg1: %%n not supported, pos \"%.*s\", type \"%.*s\"",
                         posLength, position, textLength, type);
      return -1;
   }
   const MsgFmtType argument = TypeOf(specifier);
   if (argument == kMsgFmtDouble && (specifier._modifier == 'L' || specifier._modifier == 'j')) {
      wanted._error = Str_Asprintf(
            nullptr, "MsgFmtGetArg1: %%%c%c not supported, pos \"%.*s\", type \"%.*s\"",
            specifier._modifier, specifier._conversion, posLength, position, textLength, type);
      return -1;
   }
   for (const Wanted::Entry& entry : wanted._entries) {
      if (entry._position == number && entry._type != argument) {
         wanted._error =
               Str_Asprintf(nullptr,
                            "MsgFmtGetArg1: incompatible specifiers for argument %d, old "
                            "type %d, new type %d, pos \"%.*s\", type \"%.*s\"",
                            number, entry._type, argument, posLength, position, textLength, type);
         return -1;
      }
   }
   wanted._entries.push_back({number, argument, specifier._precision});
   return 0;
}

// A copy of the units up to the first zero, or as many as the precision says.
template <class Unit>
Unit* CopyString(const Unit* text, int32_t precision) {
   size_t length = 0;
   while ((precision < 0 || length < static_cast<size_t>(precision)) && text[length] != 0) {
      length++;
   }
   auto* copy = static_cast<Unit*>(Util_CallocOrPanic(length + 1, sizeof(Unit)));
   std::copy_n(text, length, copy);
   return copy;
}

// A precision counts bytes; drops a character that it has cut.
void DropPartialCharacter(char* text) {
   char* const end = text + strlen(text);
   char* last = end;
   while (last > text && end - last < 4 && (*--last & 0xC0) == 0x80) {
   }
   if (last < end && (*last & 0xC0) == 0xC0 && CodeSet_GetUtf8(last, end, nullptr) == 0) {
      *last = '\0';
   }
}

void Capture(MsgFmtArg& argument, const char* text) {
   if (text == nullptr) {
      argument.string = nullptr;
      return;
   }
   argument.string = CopyString(text, argument.precision);
   if (argument.precision >= 0) {
      DropPartialCharacter(argument.string);
   }
   const int32_t error = Err_String2Errno(text);
   if (error != -1) {
      argument.type = kMsgFmtErrorText;
      argument.errorKind = 2;
      argument.errorNumber = error;
   }
}

bool Fail(char** out, char* error) {
   if (out != nullptr) {
      *out = error;
   } else {
      free(error);
   }
   return false;
}

}  // namespace

int32_t MsgFmt_Parse(MsgFmt_Specifier specifier, void* clientData, const char* format) {
   enum { kUnknown, kPositional, kInOrder } style = kUnknown;
   std::string_view rest = format;
   for (;;) {
      const size_t percent = rest.find('%');
      if (percent == std::string_view::npos) {
         return 0;
      }
      rest.remove_prefix(percent + 1);
      if (rest.starts_with('%')) {
         rest.remove_prefix(1);
         continue;
      }
      const size_t digits = std::min(rest.find_first_not_of("0123456789"), rest.size());
      const bool positional = digits > 0 && rest.front() != '0' && rest.substr(digits, 1) == "$";
      const std::string_view position = rest.substr(0, positional ? digits + 1 : 0);
      rest.remove_prefix(position.size());
      const std::string_view type = rest;
      const Specifier parsed = TakeSpecifier(rest);
      const auto thisStyle = positional ? kPositional : kInOrder;
      if (parsed._conversion == '\0' || (style != kUnknown && style != thisStyle)) {
         return kMalformed;
      }
      style = thisStyle;
      if (specifier != nullptr) {
         const int32_t result = specifier(clientData, position.data(), position.size(), type.data(),
                                          type.size() - rest.size());
         if (result < 0) {
            return result;
         }
      }
   }
}

bool MsgFmt_GetArgs(const char* format, va_list arguments, MsgFmtArg** out, uint32_t* count,
                    char** error) {
   *out = nullptr;
   *count = 0;
   Wanted wanted;
   const int32_t status = MsgFmt_Parse(MsgFmtGetArg1, &wanted, format);
   if (status < 0) {
      return Fail(error, wanted._error != nullptr
                               ? wanted._error
                               : Util_StrdupOrPanic("MsgFmt_GetArgs: error in format string"));
   }
   auto& entries = wanted._entries;
   std::stable_sort(entries.begin(), entries.end(),
                    [](const auto& a, const auto& b) { return a._position < b._position; });
   // A string that is used twice is copied as far as its longest use reads it.
   std::vector<Wanted::Entry> merged;
   for (const Wanted::Entry& entry : entries) {
      if (!merged.empty() && merged.back()._position == entry._position) {
         int32_t& precision = merged.back()._precision;
         precision = std::min(precision, entry._precision) < 0
                           ? -1
                           : std::max(precision, entry._precision);
      } else if (entry._position != merged.size() + 1) {
         return Fail(error, Str_Asprintf(nullptr, "MsgFmt_GetArgs: gap in arguments at position %d",
                                         static_cast<int>(merged.size() + 1)));
      } else {
         merged.push_back(entry);
      }
   }
   if (merged.empty()) {
      return true;
   }
   auto* result = static_cast<MsgFmtArg*>(Util_CallocOrPanic(merged.size(), sizeof(MsgFmtArg)));
   for (size_t i = 0; i < merged.size(); i++) {
      MsgFmtArg& argument = result[i];
      argument.type = merged[i]._type;
      argument.precision = merged[i]._precision;
      switch (argument.type) {
         case kMsgFmtInt:
            argument.integer = va_arg(arguments, int32_t);
            break;
         case kMsgFmtInt64:
            argument.integer64 = va_arg(arguments, int64_t);
            break;
         case kMsgFmtDouble:
            argument.real = va_arg(arguments, double);
            break;
         case kMsgFmtPointer:
            argument.pointer = va_arg(arguments, const void*);
            break;
         case kMsgFmtString:
            Capture(argument, va_arg(arguments, const char*));
            break;
         case kMsgFmtWideString: {
            const auto* text = va_arg(arguments, const char16_t*);
            argument.wideString = text != nullptr ? CopyString(text, argument.precision) : nullptr;
            break;
         }
         default:
            NOT_REACHED();
      }
   }
   *out = result;
   *count = static_cast<uint32_t>(merged.size());
   return true;
}

void MsgFmt_FreeArgs(MsgFmtArg* arguments, uint32_t count) {
   for (uint32_t i = 0; i < count; i++) {
      if (arguments[i].type == kMsgFmtString || arguments[i].type == kMsgFmtErrorText ||
          arguments[i].type == kMsgFmtWideString) {
         free(arguments[i].string);
      }
   }
   free(arguments);
}

char* MsgFmt_Asprintf(size_t* length, const char* format, const MsgFmtArg* arguments,
                      uint32_t count) {
   std::vector<BsdFmt_Argument> values(count);
   for (uint32_t i = 0; i < count; i++) {
      const MsgFmtArg& argument = arguments[i];
      BsdFmt_Argument& value = values[i];
      switch (argument.type) {
         case kMsgFmtInt:
            value.type = BsdFmt_Type::kInt;
            value.integer = argument.integer;
            break;
         case kMsgFmtInt64:
            value.type = BsdFmt_Type::kInt64;
            value.integer = argument.integer64;
            break;
         case kMsgFmtDouble:
            value.type = BsdFmt_Type::kDouble;
            value.real = argument.real;
            break;
         case kMsgFmtPointer:
            value.type = BsdFmt_Type::kPointer;
            value.pointer = argument.pointer;
            break;
         case kMsgFmtString:
         case kMsgFmtErrorText:
            value.type = BsdFmt_Type::kString;
            value.pointer = argument.string != nullptr ? SkipMessageId(argument.string) : nullptr;
            break;
         case kMsgFmtWideString:
            value.type = BsdFmt_Type::kWideString;
            value.pointer = argument.wideString;
            break;
         default:
            return nullptr;
      }
   }
   char* text = nullptr;
   const int written = BsdFmt_FormatArguments(&text, 0, format, values.data(), values.size());
   if (written < 0) {
      return nullptr;
   }
   if (length != nullptr) {
      *length = written;
   }
   return text;
}
