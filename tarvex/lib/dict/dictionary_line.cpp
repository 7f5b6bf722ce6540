/*
 * Splits a line into name and raw value by taking pieces off the front of one view, so the order
 * of the calls in the parser is the grammar. Nothing is copied, so the parts live only as long as
 * the caller's text.
 */
#include "tarvex/lib/dict/dictionary_line.h"

#include <algorithm>

namespace {

using namespace std::string_view_literals;

constexpr std::string_view kBlanks = " \t";

void SkipBlanks(std::string_view& text) {
   // A text of blanks alone gives npos, which is cut down to the size because remove_prefix may
   // not go past the end.
   text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
}

// The front of the text up to any of the characters, taken off it.
std::string_view TakeUntil(std::string_view& text, std::string_view ends) {
   const std::string_view taken = text.substr(0, text.find_first_of(ends));
   text.remove_prefix(taken.size());
   return taken;
}

bool TakeCharacter(std::string_view& text, char character) {
   const bool found = text.starts_with(character);
   text.remove_prefix(found ? 1 : 0);
   return found;
}

}  // namespace

DictionaryLine ParseDictionaryLine(std::string_view line) {
   SkipBlanks(line);
   if (line.empty() || line.front() == '#') {
      return {DictionaryLine::kComment, {}, {}};
   }
   constexpr DictionaryLine kError{DictionaryLine::kSyntaxError, {}, {}};
   // The sv suffix keeps the leading NUL in the set, where a plain C string would end at once.
   DictionaryLine entry{DictionaryLine::kEntry, TakeUntil(line, "\0 \t#="sv), {}};
   SkipBlanks(line);
   if (entry._name.empty() || !TakeCharacter(line, '=')) {
      return kError;
   }
   SkipBlanks(line);
   if (TakeCharacter(line, '"')) {
      entry._value = TakeUntil(line, "\0\""sv);
      if (!TakeCharacter(line, '"')) {
         return kError;
      }
   } else {
      entry._value = TakeUntil(line, "\0 \t#"sv);
   }
   SkipBlanks(line);
   return line.empty() || line.front() == '#' ? entry : kError;
}
