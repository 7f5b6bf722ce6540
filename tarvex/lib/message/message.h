#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#include "tarvex/api.h"

// Messages for users, kept with their arguments so that the caller of a failing function decides
// what becomes of them. A format that begins with "@&!*@*@(msg.some.id)" carries that id; the rest
// is a format of lib/string/format.h, with positional arguments or without.

struct MsgFmtArg;

// A list that its caller owns, the newest message first. An empty one is null.
struct MsgList {
   MsgList* next;
   char* id;
   char* format;  // what follows the id
   MsgFmtArg* arguments;
   uint32_t count;
};

// Puts a message at the front. Without a list it is dropped. A text without an id is kept as it
// stands, percent signs included, under the id "msg.literal". The format must come from the
// program: one that cannot be parsed panics.
TARVEX_API void MsgList_Append(MsgList** list, const char* format, ...);
TARVEX_API void MsgList_VAppend(MsgList** list, const char* format, va_list arguments);
TARVEX_API void MsgList_Free(MsgList* list);
TARVEX_API void MsgList_Log(const MsgList* list);

enum MsgFmtType : int32_t {
   kMsgFmtNone = 0,
   kMsgFmtInt = 1,  // characters too
   kMsgFmtInt64 = 2,
   kMsgFmtPointer = 4,
   kMsgFmtDouble = 5,
   kMsgFmtString = 6,
   kMsgFmtWideString = 7,
   kMsgFmtErrorText = 9,  // a string that Err_CodeToString returned
};

// One argument; the position is its index plus 1. Strings are copies, or null.
struct MsgFmtArg {
   MsgFmtType type = kMsgFmtNone;
   int32_t precision = -1;  // a string's, while it is captured
   int32_t errorKind = 0;   // 2 for an error text, and the number it stands for
   int32_t errorNumber = 0;
   union {
      int32_t integer;
      int64_t integer64 = 0;
      double real;
      const void* pointer;
      char* string;
      char16_t* wideString;
   };
};

// Copies the arguments that the format asks for. On failure stores a text in `error`, if given,
// which the caller frees.
TARVEX_API bool MsgFmt_GetArgs(const char* format, va_list arguments, MsgFmtArg** out,
                               uint32_t* count, char** error);
TARVEX_API void MsgFmt_FreeArgs(MsgFmtArg* arguments, uint32_t count);

// A new text; null when the arguments do not fit the format. Of a string that carries a message id
// only the text behind the id is printed.
TARVEX_API char* MsgFmt_Asprintf(size_t* length, const char* format, const MsgFmtArg* arguments,
                                 uint32_t count);

// Receives the position ("2$" or nothing) and the rest of a specifier without "%" ("-5s"). A
// negative result ends the parse, which returns it.
using MsgFmt_Specifier = int32_t (*)(void* clientData, const char* position, size_t positionLength,
                                     const char* type, size_t typeLength);

// Calls back for each specifier. -2 for a malformed format, else 0.
TARVEX_API int32_t MsgFmt_Parse(MsgFmt_Specifier specifier, void* clientData, const char* format);
