#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

namespace Tarvex::Http {

// Both readers go through the field lines of a complete head, from behind its first line up to and
// with the empty line. What they answer refers to the text they were given. They throw
// MalformedHeaderException and keep no limit: the head's length has been limited before.

struct FieldLine {
   std::string_view name;
   std::string_view value;  // without blanks around it
   std::string_view line;   // the whole line with its end
};

// For requests. Others on the way may have read the head before, so there must be one way to read
// it: a name is a token directly followed by ":", no line is folded, and CR, LF and NUL stand
// nowhere but in a line's end.
class RequestFieldReader {
public:
   explicit RequestFieldReader(std::string_view text)
         : _next(text.data()), _end(text.data() + text.size()) {}

   // False at the empty line, which has to be the end.
   bool Next(FieldLine& out);

private:
   [[noreturn]] void RefuseName(const char* stop) const;

   const char* _next;
   const char* const _end;
};

// For responses, which old and odd servers send: a line may be folded and need not have a ":", and
// blanks may surround a name. Folds and control bytes become blanks in the text itself. An LF
// without its CR is refused, since servers that send one may mean a line's end.
class ResponseFieldReader {
public:
   ResponseFieldReader(char* text, size_t length) : _next(text), _end(text + length) {}

   bool Next(FieldLine& out);

private:
   // Finds the end of the line that begins at `line` and blanks what it passes.
   char* FindLineEnd(char* line) const;

   char* _next;
   char* const _end;
};

// A length made of digits only and below 2^63.
std::optional<int64_t> ParseLength(std::string_view text);

}  // namespace Tarvex::Http
