#pragma once

#include <cstddef>

namespace Tarvex::Http {

// Finds the end of a message's head, the first empty line, in bytes that arrive in any pieces.
// Looks at each byte once. Every line has to end with CR LF, unless the kind says otherwise.
class HeadScanner {
public:
   enum class Kind {
      kRequest,      // passes over empty lines before the head: some clients send one behind a body
      kResponse,     // an empty first line is the end; the parser then refuses the head
      kOddResponse,  // lines may end with LF alone
   };

   // A head that is longer than `limit` bytes, empty lines before it included, never completes.
   HeadScanner(Kind kind, size_t limit) : _kind(kind), _limit(limit) {}

   // Takes the next bytes received and returns how many of them belong to the head; the others,
   // once it is complete, belong to what follows it. Throws MalformedHeaderException for an LF
   // without its CR.
   size_t Feed(const char* data, size_t length);

   bool IsComplete() const { return _complete; }
   // Whether the limit is reached without an end.
   bool IsTooLong() const { return !_complete && _length == _limit; }
   // Bytes taken so far, with the empty lines before the head, and the length of these alone: the
   // parsers want the head without them.
   size_t GetLength() const { return _length; }
   size_t GetLeadingLength() const { return _leadingLength; }

private:
   const Kind _kind;
   const size_t _limit;
   size_t _length = 0;
   size_t _leadingLength = 0;
   size_t _lineLength = 0;  // of the line under way
   char _last = 0;          // the last byte taken
   bool _complete = false;
};

}  // namespace Tarvex::Http
