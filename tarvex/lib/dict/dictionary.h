#pragma once

#include <cstdint>

#include "tarvex/api.h"

// A set of named values read from a text file of lines like
//
//    name = "value"   # comment
//
// A value without blanks needs no quotes; "|" and two hexadecimal digits stand for a byte. Names
// that differ only in case are the same name. A line such as `config.encoding = "windows-1252"`
// declares the encoding of the values, which the dictionary holds as UTF-8.
//
// A value is text until it is first asked for with a type. That answer stays: one that is malformed
// for the type keeps the default of the first caller who met it. A dictionary has no lock of its
// own.

struct Dictionary;
struct MsgList;

enum DictionaryType : int32_t {
   kDictionaryAny = 0,       // const char*
   kDictionaryString = 1,    // const char*
   kDictionaryBool = 2,      // bool
   kDictionaryInt = 3,       // int32_t; decimal, 0x hexadecimal or 0 octal
   kDictionaryDouble = 4,    // double
   kDictionaryTristate = 5,  // int32_t: 1 true, 0 false, -1 default
   kDictionaryInt64 = 6,     // int64_t
};

TARVEX_API Dictionary* Dictionary_Create();
TARVEX_API void Dictionary_Free(Dictionary* dictionary);
TARVEX_API void Dictionary_Clear(Dictionary* dictionary);

// Replaces the contents by those of a file, "-" for standard input. Values are in the encoding of
// the process's locale unless the file says otherwise. False when the file cannot be read, or not
// without error; what was read until then stays. Of two lines with one name the first counts, and
// the load goes on but returns false. Reasons go to `messages`, which may be null.
TARVEX_API bool Dictionary_Load(Dictionary* dictionary, const char* path, MsgList** messages);
// The same with a choice of the encoding, and of keeping what the dictionary holds.
TARVEX_API bool DictionaryLoad(Dictionary* dictionary, const char* path, bool clear,
                               int32_t defaultEncoding, MsgList** messages);

TARVEX_API bool Dictionary_IsDefined(const Dictionary* dictionary, const char* name);

// Points to the value as the type that the enumeration gives, valid until the dictionary is
// cleared. `defaultValue` points to a value of that type, or is null for an empty one. When the
// name is missing, a default that is not empty becomes its value; booleans never do.
TARVEX_API const void* Dictionary_Get(Dictionary* dictionary, const void* defaultValue,
                                      int32_t type, const char* name, MsgList** messages = nullptr);
