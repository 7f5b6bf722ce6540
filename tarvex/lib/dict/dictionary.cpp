#include "tarvex/lib/dict/dictionary.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <limits>

#include "tarvex/lib/dict/dictionary_internal.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/message/message.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/lib/string/yes_no.h"

namespace {

constexpr int32_t kTypeMask = 0xFFF;

std::string LowerCase(std::string_view name) {
   std::string lower(name);
   std::transform(lower.begin(), lower.end(), lower.begin(), Ascii_ToLower);
   return lower;
}

const char* TristateName(int32_t value) {
   return value == 1 ? "TRUE" : value == 0 ? "FALSE" : "default";
}

template <class Value>
Value DefaultOr(const void* defaultValue, Value otherwise) {
   return defaultValue != nullptr ? *static_cast<const Value*>(defaultValue) : otherwise;
}

// The parsers below follow the C library's rules for blanks, signs and prefixes. A text that is not
// a number as a whole is reported, and gives the default or else as much as could be read.

int32_t ParseInt(const char* text, const char* name, const void* defaultValue, MsgList** messages) {
   char* end = nullptr;
   errno = 0;
   const int64_t value = strtoll(text, &end, 0);
   // Values up to the largest unsigned number are the bits of a signed one.
   const bool fits = errno == 0 && value >= std::numeric_limits<int32_t>::min() &&
                     value <= std::numeric_limits<uint32_t>::max();
   if (fits && *end == '\0') {
      return static_cast<int32_t>(value);
   }
   const int32_t used = DefaultOr(defaultValue, static_cast<int32_t>(fits ? value : -1));
   MsgList_Append(
         messages,
         fits ? "@&!*@*@(msg.dictionary.notInteger)Value \"%s\" for variable \"%s\" is not "
                "a valid integer value. Using value \"%d\".\n"
              : "@&!*@*@(msg.dictionary.integerTooBig)Value \"%s\" for variable \"%s\" is "
                "too large. Using value \"%d\".\n",
         text, name, used);
   return used;
}

int64_t ParseInt64(const char* text, const char* name, const void* defaultValue,
                   MsgList** messages) {
   char* end = nullptr;
   errno = 0;
   const auto value = static_cast<int64_t>(strtoull(text, &end, 0));
   const bool fits = errno == 0;
   if (fits && *end == '\0') {
      return value;
   }
   const int64_t used = DefaultOr(defaultValue, value);
   MsgList_Append(messages,
                  fits ? "@&!*@*@(msg.dictionary.notInteger64)Value \"%s\" for variable \"%s\" is "
                         "not a valid integer value. Using value \"%I64d\".\n"
                       : "@&!*@*@(msg.dictionary.integer64TooBig)Value \"%s\" for variable \"%s\" "
                         "is too large. Using value \"%I64d\".\n",
                  text, name, used);
   return used;
}

double ParseDouble(const char* text, const char* name, const void* defaultValue,
                   MsgList** messages) {
   // Not strtod: the decimal point must not depend on the host's locale.
   const char* start = text + strspn(text, " \t");
   start += *start == '+' ? 1 : 0;
   const char* const last = start + strlen(start);
   double value = 0;
   const std::from_chars_result result = std::from_chars(start, last, value);
   if (result.ptr == last && (result.ec == std::errc{} || start == last)) {
      return value;
   }
   const double used = DefaultOr(defaultValue, value);
   MsgList_Append(messages,
                  "@&!*@*@(msg.dictionary.notFloat)Value \"%s\" for variable \"%s\" is not a valid "
                  "floating point value. Using value \"%f\".\n",
                  text, name, used);
   return used;
}

bool ParseBool(const char* text, const char* name, const void* defaultValue, MsgList** messages) {
   bool failed = false;
   const bool value = Util_ParseBool(text, &failed);
   if (!failed) {
      return value;
   }
   const bool used = DefaultOr(defaultValue, value);
   MsgList_Append(
         messages,
         "@&!*@*@(msg.dictionary.notBoolean)Value \"%s\" for variable \"%s\" is not a valid "
         "boolean value. Using value \"%s\".\n",
         text, name, used ? "TRUE" : "FALSE");
   return used;
}

int32_t ParseTristate(const char* text, const char* name, const void* defaultValue,
                      MsgList** messages) {
   bool failed = false;
   const int32_t value = Util_ParseTriState(text, &failed);
   if (!failed) {
      return value;
   }
   const int32_t used = DefaultOr(defaultValue, value);
   MsgList_Append(messages,
                  "@&!*@*@(msg.dictionary.notTristate)Value \"%s\" for variable \"%s\" is not a "
                  "valid tristate value. Using value \"%s\".\n",
                  text, name, TristateName(used));
   return used;
}

// The value of one type, made from the text when it is first asked for.
const void* Convert(DictionaryEntry& entry, int32_t type, const void* defaultValue,
                    MsgList** messages) {
   const uint32_t bit = 1U << type;
   const bool isNew = (entry._converted & bit) == 0;
   const char* const text = entry._text.get();
   const char* const name = entry._name.get();
   entry._converted |= bit;
   switch (type) {
      case kDictionaryAny:
      case kDictionaryString:
         entry._string = text;
         return &entry._string;
      case kDictionaryBool:
         entry._bool = isNew ? ParseBool(text, name, defaultValue, messages) : entry._bool;
         return &entry._bool;
      case kDictionaryInt:
         entry._int = isNew ? ParseInt(text, name, defaultValue, messages) : entry._int;
         return &entry._int;
      case kDictionaryDouble:
         entry._double = isNew ? ParseDouble(text, name, defaultValue, messages) : entry._double;
         return &entry._double;
      case kDictionaryTristate:
         entry._tristate =
               isNew ? ParseTristate(text, name, defaultValue, messages) : entry._tristate;
         return &entry._tristate;
      case kDictionaryInt64:
         entry._int64 = isNew ? ParseInt64(text, name, defaultValue, messages) : entry._int64;
         return &entry._int64;
      default:
         NOT_REACHED();
   }
}

// The text of a default that becomes an entry; null for one that does not.
char* TextOfDefault(const void* defaultValue, int32_t type) {
   if (defaultValue == nullptr) {
      return nullptr;
   }
   switch (type) {
      case kDictionaryAny:
      case kDictionaryString:
         return Util_StrdupOrPanic(*static_cast<const char* const*>(defaultValue));
      case kDictionaryInt: {
         const int32_t value = *static_cast<const int32_t*>(defaultValue);
         return value == 0 || value == -1 ? nullptr : Str_SafeAsprintf(nullptr, "%d", value);
      }
      case kDictionaryDouble: {
         const double value = *static_cast<const double*>(defaultValue);
         char digits[32];
         *std::to_chars(digits, digits + sizeof digits - 1, value).ptr = '\0';
         return value == 0 ? nullptr : Util_StrdupOrPanic(digits);
      }
      case kDictionaryTristate: {
         const int32_t value = *static_cast<const int32_t*>(defaultValue);
         return value == 0 || value == -1 ? nullptr : Util_StrdupOrPanic(TristateName(value));
      }
      case kDictionaryInt64: {
         const int64_t value = *static_cast<const int64_t*>(defaultValue);
         return value == 0 ? nullptr : Str_SafeAsprintf(nullptr, "%I64d", value);
      }
      default:
         return nullptr;
   }
}

const void* ConstantOf(const void* defaultValue, int32_t type) {
   static constexpr const char* kNoText = nullptr;
   static constexpr bool kBools[] = {false, true};
   static constexpr int32_t kInts[] = {0, -1};
   static constexpr double kZero = 0;
   static constexpr int64_t kZero64 = 0;
   switch (type) {
      case kDictionaryBool:
         return &kBools[DefaultOr(defaultValue, false) ? 1 : 0];
      case kDictionaryInt:
      case kDictionaryTristate:
         return &kInts[DefaultOr(defaultValue, 0) == 0 ? 0 : 1];
      case kDictionaryDouble:
         return &kZero;
      case kDictionaryInt64:
         return &kZero64;
      default:
         return &kNoText;
   }
}

}  // namespace

DictionaryEntry* Dictionary::Find(std::string_view name) const {
   const auto found = _byName.find(LowerCase(name));
   return found == _byName.end() ? nullptr : found->second;
}

DictionaryEntry& Dictionary::Add(std::string_view name, char* text) {
   DictionaryEntry& entry = _entries.emplace_back();
   entry._name.reset(Util_StrndupOrPanic(name.data(), name.size()));
   entry._text.reset(text);
   _byName.emplace(LowerCase(name), &entry);
   return entry;
}

void Dictionary::Clear() {
   _byName.clear();
   _entries.clear();
   _encoding = kEncodingUnknown;
}

Dictionary* Dictionary_Create() {
   return new Dictionary;
}

void Dictionary_Free(Dictionary* dictionary) {
   delete dictionary;
}

void Dictionary_Clear(Dictionary* dictionary) {
   dictionary->Clear();
}

bool Dictionary_IsDefined(const Dictionary* dictionary, const char* name) {
   return dictionary->Find(name) != nullptr;
}

const void* Dictionary_Get(Dictionary* dictionary, const void* defaultValue, int32_t type,
                           const char* name, MsgList** messages) {
   type &= kTypeMask;
   if (type > kDictionaryInt64) {
      NOT_REACHED();
   }
   DictionaryEntry* entry = dictionary->Find(name);
   if (entry == nullptr) {
      char* text = TextOfDefault(defaultValue, type);
      if (text == nullptr) {
         return ConstantOf(defaultValue, type);
      }
      entry = &dictionary->Add(name, text);
   }
   return Convert(*entry, type, defaultValue, messages);
}
