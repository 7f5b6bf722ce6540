/*
 * Turns the words of a setting into a bool or a three-way value by comparing them with fixed
 * lists. The three-way parser tries the bool words first and looks at its own only when those
 * fail.
 */
#include "tarvex/lib/string/yes_no.h"

#include <algorithm>
#include <initializer_list>

#include "tarvex/lib/string/ascii.h"

namespace {

bool IsOneOf(const char* text, std::initializer_list<const char*> words) {
   return std::any_of(words.begin(), words.end(),
                      [text](const char* word) { return Ascii_EqualIgnoringCase(text, word); });
}

}  // namespace

bool Util_ParseBool(const char* text, bool* failed) {
   const bool yes = text != nullptr && IsOneOf(text, {"", "true", "t", "yes", "y", "on", "1"});
   const bool no = text != nullptr && IsOneOf(text, {"false", "f", "no", "n", "off", "0"});
   if (failed != nullptr) {
      *failed = !yes && !no;
   }
   return yes;
}

int Util_ParseTriState(const char* text, bool* failed) {
   // The outcome is read back through the pointer, so it must not be null here.
   const bool value = Util_ParseBool(text, failed);
   if (*failed && text != nullptr && IsOneOf(text, {"default", "dontcare", "auto"})) {
      *failed = false;
      return -1;
   }
   return value ? 1 : 0;
}
