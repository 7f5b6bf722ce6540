#pragma once

#include <string_view>

// One line of a dictionary file, taken apart. The parts refer to the line; the value is still
// escaped.
struct DictionaryLine {
   enum Kind { kEntry, kComment, kSyntaxError };
   Kind _kind;
   std::string_view _name;
   std::string_view _value;
};

DictionaryLine ParseDictionaryLine(std::string_view line);
