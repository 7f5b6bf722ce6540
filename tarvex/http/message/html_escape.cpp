/*
 * Escapes text for HTML in one pass over the input, so the ampersand of an entity just written is
 * not escaped again.
 */
#include "tarvex/http/message/html_escape.h"

namespace Tarvex::Http {

namespace {

std::string Escape(const std::string& text, bool breakLines) {
   std::string result;
   result.reserve(2 * text.size());
   char previous = 0;
   for (const char c : text) {
      if (c == '"') {
         result += "&quot;";
      } else if (c == '&') {
         result += "&amp;";
      } else if (c == '<') {
         result += "&lt;";
      } else if (c == '>') {
         result += "&gt;";
      } else if (breakLines && (c == '\r' || c == '\n')) {
         // CR writes the break and an LF right behind it writes nothing, so CR LF gives one break,
         // but LF CR gives two.
         result += c == '\n' && previous == '\r' ? "" : "<br />";
      } else {
         result += c;
      }
      previous = c;
   }
   return result;
}

}  // namespace

std::string HTMLEscape(const std::string& text) {
   return Escape(text, false);
}

std::string HTMLEscapePreserveWhitespace(const std::string& text) {
   return Escape(text, true);
}

}  // namespace Tarvex::Http
