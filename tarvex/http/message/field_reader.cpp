/*
 * Splits the field lines of a message's head into names and values, one line per call of Next, by
 * moving a pointer through the text and copying nothing. Both readers first ask IsAtEnd whether
 * only the closing empty line is left. The request reader refuses what departs from its one strict
 * form, while the response reader overwrites folds and control bytes with blanks before it cuts a
 * line up. ParseLength stands apart and turns digits into a number.
 */
#include "tarvex/http/message/field_reader.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "tarvex/http/message/exceptions.h"
#include "tarvex/http/message/header_text.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

// Bytes from 128 up stay false, so a name such as "A\x80" is refused. Lookups need an unsigned
// char, since a negative char would index before the table.
constexpr auto kIsTokenCharacter = [] {
   std::array<bool, 256> table{};
   for (int c = 0; c < 128; ++c) {
      table[c] = Ascii_IsDigit(static_cast<char>(c)) || Ascii_IsLetter(static_cast<char>(c));
   }
   for (const char c : std::string_view("!#$%&'*+-.^_`|~")) {
      table[static_cast<unsigned char>(c)] = true;
   }
   return table;
}();

constexpr bool IsBlank(char c) {
   return c == ' ' || c == '\t';
}

std::string_view Trim(const char* begin, const char* end) {
   while (begin != end && IsBlank(*begin)) {
      ++begin;
   }
   while (begin != end && IsBlank(end[-1])) {
      --end;
   }
   return {begin, end};
}

// Whether the text is at its closing empty line.
bool IsAtEnd(const char* next, const char* end) {
   // Three bytes or more are never the closing CR LF alone; if they begin with one, the readers
   // report "Empty chunk".
   if (end - next >= 3) {
      return false;
   }
   if (std::string_view(next, end) != "\r\n") {
      throw MalformedHeaderException("Last CRLF not found");
   }
   return true;
}

}  // namespace

bool RequestFieldReader::Next(FieldLine& out) {
   if (IsAtEnd(_next, _end)) {
      return false;
   }
   const char* const name = _next;
   const char* colon = name;
   while (colon != _end && kIsTokenCharacter[static_cast<unsigned char>(*colon)]) {
      ++colon;
   }
   if (colon == name || colon == _end || *colon != ':') {
      RefuseName(colon);
   }
   const char* stop = FindControl(colon + 1, _end);
   while (stop != _end && *stop != '\r' && *stop != '\n' && *stop != '\0') {
      stop = FindControl(stop + 1, _end);
   }
   if (stop == _end) {
      throw MalformedHeaderException("Next CRLF not found");
   }
   if (*stop != '\r' || stop + 1 == _end || stop[1] != '\n') {
      throw MalformedHeaderException("CR, LF or NUL inside a field");
   }
   out.name = {name, colon};
   out.value = Trim(colon + 1, stop);
   out.line = {name, stop + 2};
   _next = stop + 2;
   return true;
}

void RequestFieldReader::RefuseName(const char* stop) const {
   // Has to come first, as the checks below read *stop and nothing stands at _end.
   if (stop == _end) {
      throw MalformedHeaderException("Next CRLF not found");
   }
   if (stop != _next) {
      throw MalformedHeaderException("Field name without colon");
   }
   throw MalformedHeaderException(*stop == '\r'    ? "Empty chunk"
                                  : *stop == ':'   ? "Empty field name"
                                  : IsBlank(*stop) ? "Folded field"
                                                   : "Invalid field name");
}

bool ResponseFieldReader::Next(FieldLine& out) {
   if (IsAtEnd(_next, _end)) {
      return false;
   }
   char* const begin = _next;
   char* stop = FindLineEnd(begin);
   if (stop == begin) {
      throw MalformedHeaderException("Empty chunk");
   }
   // A next line that starts with a blank continues this one, so the CR LF between them becomes
   // two blanks. IsAtEnd is called only for its exception: "A: b\r\n " has one byte left and gives
   // "Last CRLF not found".
   while (stop + 2 != _end && IsBlank(stop[2])) {
      stop[0] = stop[1] = ' ';
      IsAtEnd(stop + 2, _end);
      stop = FindLineEnd(stop + 2);
   }
   // Without a colon the whole line is the name and the value is empty.
   const char* const colon = std::find(begin, stop, ':');
   out.name = Trim(begin, colon);
   if (out.name.empty()) {
      throw MalformedHeaderException("Empty field name");
   }
   out.value = colon == stop ? std::string_view() : Trim(colon + 1, stop);
   out.line = {begin, stop + 2};
   _next = stop + 2;
   return true;
}

char* ResponseFieldReader::FindLineEnd(char* line) const {
   while (true) {
      line += FindControl(line, _end) - line;
      if (line == _end) {
         throw MalformedHeaderException("Next CRLF not found");
      }
      if (*line == '\n') {
         throw MalformedHeaderException("Line feed without carriage return");
      }
      // A CR without its LF is blanked like other control bytes.
      if (*line == '\r' && line + 1 != _end && line[1] == '\n') {
         return line;
      }
      *line++ = ' ';
   }
}

std::optional<int64_t> ParseLength(std::string_view text) {
   int64_t value = 0;
   const char* const end = text.data() + text.size();
   // from_chars takes a leading minus, so "-5" has to be refused here. Below, a number from 2^63
   // up sets ec, and "0x5" leaves ptr behind the 0.
   if (text.empty() || !Ascii_IsDigit(text[0])) {
      return std::nullopt;
   }
   const auto result = std::from_chars(text.data(), end, value);
   return result.ec == std::errc() && result.ptr == end ? std::optional(value) : std::nullopt;
}

}  // namespace Tarvex::Http
