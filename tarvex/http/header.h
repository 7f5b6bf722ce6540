#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "tarvex/core/string_util.h"
#include "tarvex/http/cookie.h"
#include "tarvex/http/response_code.h"

namespace Tarvex::Http {

// Names are compared without regard to case; a name keeps the spelling in which it came first.
struct FieldNameLess {
   using is_transparent = void;
   bool operator()(std::string_view first, std::string_view second) const {
      return StringUtil::CompareIgnoringCase(first, second) < 0;
   }
};
using FieldMap = std::map<std::string, std::string, FieldNameLess>;

// The fields of a message's head. Belongs to its message; one thread at a time.
class TARVEX_API Header {
public:
   void Clear();

   // -1 when there is none.
   int64_t GetContentLength() const;
   bool TryGetContentLength(int64_t& out) const;
   bool GetContentType(std::string& out) const;
   bool GetField(std::string_view name, std::string& out) const;
   void GetFields(FieldMap& out) const;
   void SetField(const std::string& name, const std::string& value);
   size_t RemoveField(const std::string& name);
   // Ignores null.
   void AddCookie(Cookie* cookie);

   // False only when the field "Connection" is exactly "close".
   bool IsConnectionKeepAlive() const;
   // Whether a field "Transfer-Encoding" names anything but "identity".
   bool IsChunked() const;

   // Read the fields of a received head, from behind its first line up to and with the blank line.
   // Throw MalformedHeaderException. Requests are read strictly, since whoever forwarded them may
   // have read them otherwise; responses leniently.
   void ParseRequestFields(const char* text, int32_t length);
   void ParseResponseFields(const char* text, int32_t length);

protected:
   int64_t _contentLength = 0;
   std::optional<std::string> _contentType;
   FieldMap _fields;
   std::vector<Ref<Cookie>> _cookies;
};

// The head of a received response.
class TARVEX_API ResponseHeader : public Header {
public:
   // The whole head, up to and with the blank line. Throws MalformedHeaderException, and
   // NotFoundException for a status code that is none.
   void Parse(const char* head, int32_t length);
   // The first line without its end.
   void ParseStatusLine(const char* line, int32_t length);

   const ResponseCode::Info& GetStatus() const { return _status; }

private:
   ResponseCode::Info _status{0, ""};
};

}  // namespace Tarvex::Http
