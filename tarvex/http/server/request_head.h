#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "tarvex/http/message/header.h"
#include "tarvex/http/message/method.h"

namespace Tarvex::Http {

// The head of a received request.
class RequestHeader : public Header {
public:
   // The whole head, up to and with the empty line. Throws MalformedHeaderException, and
   // NotSupportedException for a method or version that is unknown.
   void Parse(std::string_view head);
   // The first line without its end. False for a line without a version, behind which no fields may
   // stand.
   bool ParseRequestLine(std::string_view line);

   const std::string& GetRawURI() const { return _rawUri; }
   const std::string& GetPath() const { return _path; }
   const std::string& GetQuery() const { return _query; }
   const FieldMap& GetParameters() const { return _parameters; }
   HttpMethod GetMethod() const { return _method; }
   int32_t GetVersion() const { return _version; }

private:
   void ParseParameters(std::string_view text);

   std::string _rawUri;
   std::string _path;   // decoded
   std::string _query;  // decoded
   HttpMethod _method = HTTP_METHOD_GET;
   int32_t _version = 0x100;
   FieldMap _parameters;
};

}  // namespace Tarvex::Http
