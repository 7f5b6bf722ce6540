/*
 * Turns the text of a request's head into method, path, query, parameters and version. Parse
 * splits off the first line and gives it to ParseRequestLine, whose result decides whether fields
 * may follow; these go to the parser of the base class. Parameters are split in the raw text and
 * decoded piece by piece, so an encoded separator stays part of its name or value.
 */
#include "tarvex/http/server/request_head.h"

#include <algorithm>
#include <iterator>

#include "tarvex/core/logger.h"
#include "tarvex/http/message/exceptions.h"
#include "tarvex/http/message/uri.h"

namespace Tarvex::Http {

namespace {

std::string Decode(std::string_view text) {
   std::string out;
   URLDecode(text.data(), static_cast<int>(text.size()), out);
   return out;
}

HttpMethod ParseMethod(std::string_view name) {
   // The position of the name becomes the value of the enum, so httpMethodNames must have the
   // order of HttpMethod.
   const auto* const found =
         std::find(std::begin(httpMethodNames), std::end(httpMethodNames), name);
   if (found == std::end(httpMethodNames)) {
      throw NotSupportedException();
   }
   return static_cast<HttpMethod>(found - std::begin(httpMethodNames));
}

void SkipSpaces(std::string_view& text) {
   // With nothing but spaces left, npos is cut down to the size and the text becomes empty.
   text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
}

}  // namespace

void RequestHeader::Parse(std::string_view head) {
   const size_t end = head.find("\r\n");
   if (end == head.npos) {
      throw MalformedHeaderException("First CRLF not found");
   }
   const bool hasFields = ParseRequestLine(head.substr(0, end));
   const std::string_view rest = head.substr(end + 2);
   if (hasFields) {
      ParseRequestFields(rest.data(), static_cast<int32_t>(rest.size()));
   } else if (rest == "\r\n") {
      Clear();
   } else {
      throw MalformedHeaderException("Simple requests don't have headers");
   }
}

bool RequestHeader::ParseRequestLine(std::string_view line) {
   const size_t methodEnd = line.find(' ');
   if (methodEnd == line.npos) {
      throw MalformedHeaderException("First SP not found");
   }
   _method = ParseMethod(line.substr(0, methodEnd));
   line.remove_prefix(methodEnd);
   SkipSpaces(line);
   if (line.empty()) {
      throw MalformedHeaderException("Request-URI not found");
   }
   const std::string_view uri = line.substr(0, line.find(' '));
   // What ends lines elsewhere, or texts, must not get to whoever logs or forwards the target.
   if (std::any_of(uri.begin(), uri.end(),
                   [](char c) { return static_cast<unsigned char>(c) < ' ' || c == 127; })) {
      throw MalformedHeaderException("URI cannot contain whitespace");
   }
   _rawUri = uri;
   const size_t question = uri.find('?');
   _path = DecodePath(uri.substr(0, question));
   if (question != uri.npos) {
      const std::string_view query = uri.substr(question + 1);
      _query = Decode(query);
      ParseParameters(query.substr(0, query.find('#')));
   }
   line.remove_prefix(uri.size());
   if (line.empty()) {
      // "GET /a" without a version passes. "GET /a " does not get here, since the space left over
      // calls for a version.
      if (_method != HTTP_METHOD_GET) {
         throw MalformedHeaderException("Second SP not found");
      }
      return false;
   }
   SkipSpaces(line);
   if (line.size() != 8) {
      throw MalformedHeaderException("HTTP-Version not found");
   }
   if (line != "HTTP/1.1" && line != "HTTP/1.0") {
      throw NotSupportedException();
   }
   _version = line.back() == '1' ? 0x110 : 0x100;
   return true;
}

void RequestHeader::ParseParameters(std::string_view text) {
   // For "a=1&=5&b" the pieces are "a=1", "=5" and "b", and only the first is kept: the others
   // lack a name or an equals sign. The last piece has no & behind it and ends the loop.
   for (bool more = true; more;) {
      const size_t end = text.find('&');
      const std::string_view piece = text.substr(0, end);
      const size_t equals = piece.find('=');
      if (equals == piece.npos || equals == 0) {
         Service::LogDefault(Service::Logger::kTrivia,
                             "Skipping Query parameter '%1' in RequestHeader <%2>",
                             std::string(piece), static_cast<const void*>(this));
      } else {
         // A name that comes again keeps its first value. "a=1%262" gives a the value "1&2".
         _parameters.try_emplace(Decode(piece.substr(0, equals)), Decode(piece.substr(equals + 1)));
      }
      more = end != text.npos;
      text.remove_prefix(more ? end + 1 : text.size());
   }
}

}  // namespace Tarvex::Http
