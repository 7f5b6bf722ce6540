#pragma once

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

#include "tarvex/lib/dict/dictionary.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/message/message.h"
#include "tarvex/lib/unicode/unicode.h"

// Values may be passwords: their memory is cleared before it goes back.
struct WipeAndFree {
   void operator()(char* text) const {
      for (volatile char* next = text; *next != '\0'; next++) {
         *next = '\0';
      }
      free(text);
   }
};
using DictionaryText = std::unique_ptr<char, WipeAndFree>;

// The text, and beside it the value of every type that was asked for. Each is made from the text,
// so that the order of the questions does not matter.
struct DictionaryEntry {
   DictionaryText _name;
   DictionaryText _text;
   const char* _string = nullptr;  // points to the text
   bool _encoded = false;          // the text is still as the file has it
   uint32_t _converted = 0;        // a bit for each type whose value below is set
   bool _bool = false;
   int32_t _int = 0;
   double _double = 0;
   int32_t _tristate = 0;
   int64_t _int64 = 0;
};

struct Dictionary {
   std::deque<DictionaryEntry> _entries;
   std::unordered_map<std::string, DictionaryEntry*> _byName;  // by the name in lower case
   std::string _path;                                          // while a file is being read
   int32_t _line = 0;
   int32_t _encoding = kEncodingUnknown;

   DictionaryEntry* Find(std::string_view name) const;
   DictionaryEntry& Add(std::string_view name, char* text);
   void Clear();
};

// Decodes what was read so far and everything that follows. Fails when the dictionary has another
// encoding already or holds a text that is not valid in this one; it is unchanged then.
bool SetDictionaryEncoding(Dictionary& dictionary, int32_t encoding, MsgList** messages);
bool SetDictionaryEncoding(Dictionary& dictionary, const char* name, MsgList** messages);

// New UTF-8, null when the text is not valid in the encoding.
char* DecodeDictionaryText(const char* text, int32_t encoding);
void ReportBadText(const Dictionary& dictionary, const char* text, const char* name,
                   int32_t encoding, MsgList** messages);

Util_Owned<> EscapedText(std::string_view text);

// Messages differ by what is known of the place: file and line, the file alone, or nothing.
template <class... Arguments>
void Report(const Dictionary& dictionary, MsgList** messages, const char* withLine,
            const char* withFile, const char* withNothing, Arguments... arguments) {
   const char* path = dictionary._path.c_str();
   if (dictionary._path.empty()) {
      MsgList_Append(messages, withNothing, arguments...);
   } else if (dictionary._line == 0) {
      MsgList_Append(messages, withFile, path, arguments...);
   } else {
      MsgList_Append(messages, withLine, path, dictionary._line, arguments...);
   }
}
